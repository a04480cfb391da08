#include "storage/databases/schema.h"

#include "base/text.h"
#include "base/time.h"
#include "platform/secret_protector.h"
#include "protocol/hlc.h"
#include "storage/databases/connection.h"
#include "storage/databases/upgrades/earlier_schemas.h"

#include <fmt/format.h>
#include <unordered_set>

namespace vembra::storage {

static constexpr int BUSY_TIMEOUT_MS = 5000;
static constexpr char SCHEMA_DESCRIPTION[] =
    "Schema v12: Physical vault split, contentful FTS5, keyed BLAKE3 audit MAC "
    "& HMAC lookups, RBAC anti-rollback & legal holds";

// A small, private footprint: nothing deleted stays readable, nothing temporary reaches the disk.
static constexpr char CONNECTION_SETTINGS[] = R"(
    PRAGMA synchronous = NORMAL;
    PRAGMA foreign_keys = ON;
    PRAGMA secure_delete = ON;
    PRAGMA temp_store = MEMORY;
    PRAGMA mmap_size = 0;
    PRAGMA cache_size = -16384;
)";

Result<void> apply_connection_settings(Connection& db)
{
    db.set_busy_timeout(BUSY_TIMEOUT_MS);
    return db.execute(CONNECTION_SETTINGS);
}

Result<void> add_column_if_missing(
    Connection& db, std::string_view table, std::string_view column, std::string_view declaration)
{
    bool exists = false;
    bool has_column = false;
    TRY(db.each(
        "SELECT name FROM pragma_table_info(?1)",
        [&](Row const& row) {
            exists = true;
            has_column |= text::equals_ignoring_ascii_case(row.text(0), column);
        },
        table));
    if (!exists || has_column)
        return {};
    return db.execute(fmt::format("ALTER TABLE {} ADD COLUMN {} {}", table, column, declaration));
}

// Profiles of early versions hold their key in clear: exactly 64 hexadecimal digits.
static Result<void> seal_raw_vault_keys(Connection& db, platform::SecretProtector& protector)
{
    std::vector<std::pair<std::string, SecretBytes>> raw_keys;
    TRY(db.each("SELECT vault_id, dek_wrapped_hex FROM vault_profiles WHERE dek_wrapped_hex != 'PASSPHRASE_LOCKED'",
        [&](Row const& row) {
            if (std::optional<Bytes> key = hex_decode(row.text(1))) {
                if (key->size() == 32)
                    raw_keys.emplace_back(row.text(0), SecretBytes(ByteView(*key)));
                wipe(*key);
            }
        }));
    for (auto const& [vault, key] : raw_keys) {
        if (auto sealed = protector.protect(key.view()))
            TRY(db.run(
                "UPDATE vault_profiles SET dek_wrapped_hex = ?2 WHERE vault_id = ?1", vault, hex_encode(*sealed)));
    }
    return {};
}

static Result<void> seed_device_id(Connection& db, int64_t now)
{
    if (TRY(db.one<bool>("SELECT EXISTS(SELECT 1 FROM daemon_kv_settings WHERE setting_key = 'device_id')")))
        return {};
    std::string const device = protocol::generate_device_id();
    TRY(db.run(
        "INSERT INTO daemon_kv_settings (setting_key, setting_value, updated_at_ms) VALUES ('device_id', ?1, ?2)",
        device, now));
    return {};
}

static Result<void> seed_personal_vault(Connection& db, platform::SecretProtector& protector, int64_t now)
{
    if (TRY(db.one<bool>("SELECT EXISTS(SELECT 1 FROM vault_profiles WHERE vault_id = 'personal')")))
        return {};
    auto sealed = protector.protect(SecretBytes::random(32).view());
    if (!sealed)
        return fail(sealed.error().prefixed("Hardware keychain DPAPI protection failed for initial vault DEK: "));
    TRY(db.run(R"(INSERT INTO vault_profiles (vault_id, display_name, vault_kind, compliance_mode, retention_days,
            allow_cloud_llm, sync_provider, key_generation, dek_wrapped_hex, created_at_ms, updated_at_ms)
        VALUES ('personal', 'Personal Peravinth Vault', 'personal', 'standard', 0, 1, 'local', 1, ?1, ?2, ?2))",
        hex_encode(*sealed), now));
    return {};
}

// Every "CREATE ... IF NOT EXISTS name" of the script.
static std::vector<std::string_view> schema_object_names()
{
    constexpr std::string_view BEFORE_NAME = "IF NOT EXISTS ";
    std::string_view const script = SCHEMA_SCRIPT;
    std::vector<std::string_view> names;
    for (size_t at = script.find(BEFORE_NAME); at != script.npos; at = script.find(BEFORE_NAME, at)) {
        at += BEFORE_NAME.size();
        names.push_back(script.substr(at, script.find_first_of(" (\n", at) - at));
    }
    return names;
}

// Earlier versions took the full stop behind a word and the hyphens in a name for parts of a word. Such an index is set
// aside and filled into one of the present form.
struct OldIndex {
    std::string_view name;
    std::string_view refill;
};
static constexpr OldIndex OLD_INDEXES[] = {
    {"document_chunks_fts_v2",
        "INSERT INTO document_chunks_fts_v2 (rowid, title, path, section_heading, raw_text) "
        "SELECT o.rowid, a.title, a.file_path_or_url, o.section_heading, o.raw_text "
        "FROM old_document_chunks_fts_v2 o JOIN document_chunks_v2 c ON c.rowid = o.rowid "
        "JOIN document_artifacts a ON a.artifact_id = c.artifact_id"},
    {"session_fts",
        "INSERT INTO session_fts (rowid, id, window_title, app_name, app_category, project_name, file_path, "
        "workspace_path, git_branch, staged_commit_message, programming_language, url_domain, browser_url) "
        "SELECT rowid, * FROM old_session_fts"},
};

static Result<bool> is_old(Connection& db, OldIndex const& index)
{
    return db.one<bool>(
        "SELECT EXISTS(SELECT 1 FROM sqlite_master WHERE name = ?1 AND sql LIKE '%tokenchars ''+#._-''%')", index.name);
}

static Result<std::vector<OldIndex>> set_old_indexes_aside(Connection& db)
{
    std::vector<OldIndex> old;
    for (OldIndex const& index : OLD_INDEXES) {
        if (!TRY(is_old(db, index)))
            continue;
        TRY(db.execute(fmt::format("ALTER TABLE {0} RENAME TO old_{0}", index.name)));
        old.push_back(index);
    }
    return old;
}

static Result<void> refill(Connection& db, std::vector<OldIndex> const& indexes)
{
    for (OldIndex const& index : indexes) {
        TRY(db.run(index.refill));
        TRY(db.execute(fmt::format("DROP TABLE old_{}", index.name)));
    }
    return {};
}

// Both programs start often, and nearly always on a file that is complete. Seeing that takes no write lock and leaves
// nothing to sync.
static Result<bool> is_current(Connection& db)
{
    std::unordered_set<std::string> present;
    TRY(db.each("SELECT name FROM sqlite_master", [&](Row const& row) { present.emplace(row.text(0)); }));
    static std::vector<std::string_view> const needed = schema_object_names();
    for (std::string_view name : needed) {
        if (!present.contains(std::string(name)))
            return false;
    }
    for (OldIndex const& index : OLD_INDEXES) {
        if (TRY(is_old(db, index)))
            return false;
    }
    if (lacks_later_columns(db))
        return false;
    return db.one<bool>(R"(SELECT EXISTS(SELECT 1 FROM schema_migrations WHERE version = ?1)
        AND EXISTS(SELECT 1 FROM daemon_kv_settings WHERE setting_key = 'device_id')
        AND EXISTS(SELECT 1 FROM vault_profiles WHERE vault_id = 'personal')
        AND NOT EXISTS(SELECT 1 FROM vault_profiles WHERE length(trim(dek_wrapped_hex)) = 64))",
        SCHEMA_VERSION);
}

Result<std::string> apply_schema_and_migrations(Connection& db, platform::SecretProtector& protector)
{
    std::string journal_mode = TRY(db.one<std::string>("PRAGMA journal_mode = WAL"));
    if (TRY(is_current(db)))
        return journal_mode;

    // One transaction, so that a start that is cut short leaves the file as it was.
    TRY(db.execute("PRAGMA foreign_keys = OFF"));
    Transaction transaction = TRY(db.transaction());
    std::optional<EarlierSchema> const earlier = TRY(EarlierSchema::of(db));
    TRY(add_later_columns(db));
    if (earlier)
        TRY(earlier->before_script(db));
    if (TRY(db.one<int>("PRAGMA user_version")) == 0)
        TRY(db.execute("PRAGMA user_version = 1"));
    std::vector<OldIndex> const old_indexes = TRY(set_old_indexes_aside(db));
    TRY(db.execute(SCHEMA_SCRIPT));
    TRY(refill(db, old_indexes));
    if (earlier)
        TRY(earlier->after_script(db));
    int64_t const now = now_ms();
    TRY(seed_device_id(db, now));
    TRY(seal_raw_vault_keys(db, protector));
    TRY(seed_personal_vault(db, protector, now));
    TRY(db.run("INSERT INTO schema_migrations (version, applied_at_ms, description) VALUES (?1, ?2, ?3) "
               "ON CONFLICT(version) DO NOTHING",
        SCHEMA_VERSION, now, SCHEMA_DESCRIPTION));
    TRY(transaction.commit());
    TRY(db.execute("PRAGMA foreign_keys = ON"));
    TRY(db.sync());
    return journal_mode;
}

} // namespace vembra::storage
