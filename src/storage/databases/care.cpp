#include "storage/databases/care.h"

#include "base/identifiers.h"
#include "base/log.h"
#include "platform/run_afterwards.h"
#include "storage/databases/database_key.h"
#include "storage/databases/full_text.h"
#include "storage/databases/kept_copy.h"
#include "storage/databases/mending.h"
#include "storage/databases/schema.h"
#include "storage/databases/vault_files.h"
#include "storage/program/settings.h"
#include "storage/storage.h"
#include "storage/vaults/isolated_vaults.h"
#include "vector/index_cache.h"

namespace fs = std::filesystem;

namespace vembra::storage {

namespace {
struct File {
    fs::path path;
    SecretBytes key;
    std::optional<VaultId> vault; // none for the system database
};

Result<File> system_file(Storage& storage)
{
    fs::path const& path = storage.database_path();
    return File {path, TRY(load_or_protect_sqlcipher_key(path, storage.protector())), std::nullopt};
}

Result<File> file_of(Storage& storage, VaultId const& vault)
{
    fs::path const vaults = vaults_folder(storage.database_path());
    if (vault.is_isolated())
        return File {vaults / *isolated_vault_file_name(vault), TRY(storage.isolated_vaults().key_of(vault)), vault};
    fs::path const path = vaults / "personal.db";
    return File {path, TRY(load_or_protect_sqlcipher_key(path, storage.protector())), VaultId::personal()};
}

template <typename Function> void for_each_file(Storage& storage, Function&& fn)
{
    if (auto const system = system_file(storage))
        fn(*system);
    for (VaultId const& vault : storage.list_vault_ids().value_or(std::vector<VaultId>())) {
        if (auto const file = file_of(storage, vault); file && has_content(file->path))
            fn(*file);
    }
}

bool is_written_since(fs::path const& file, int64_t time_ms)
{
    std::error_code error;
    auto const written = fs::last_write_time(file, error);
    return !error
        && std::chrono::file_clock::to_sys(written) >= std::chrono::sys_time(std::chrono::milliseconds(time_ms));
}

Result<void> check(File const& file)
{
    auto const db = TRY(Connection::open_keyed(file.path.string(), file.key, Connection::Mode::ReadWrite));
    TRY(apply_connection_settings(*db));
    return check_soundness(*db);
}

// Whoever writes next finds that the file is to be mended first. Here that is at once, while no program can open it.
Result<void> mend(Storage& storage, File const& file, Error const& damage)
{
    log::warn("vembra_storage", "{} is about to be mended: {}", file.path.string(), damage.message);
    {
        auto const opening = TRY(lock_opening(with_suffix(storage.database_path(), ".lock")));
        auto const mending = order_mending(file.path);
        auto const nothing = [](Connection&) { return Result<void>(); };
        auto const written = file.vault ? storage.write(*file.vault, nothing) : storage.write_system(nothing);
        TRY(mending->result);
        TRY(written);
    }
    storage.do_upkeep(); // fills the full-text indexes
    return {};
}

// The passages' index of earlier versions holds a second copy of their texts. Making it anew takes some seconds, in
// which nobody else can write; so very large ones stay as they are.
Result<void> take_texts_out_of_index(Connection& db)
{
    constexpr int MOST_PASSAGES = 200'000;
    bool const has_texts =
        TRY(db.one<bool>("SELECT EXISTS(SELECT 1 FROM sqlite_master WHERE "
                         "name = 'document_chunks_fts_v2' AND sql NOT LIKE '%contentless_delete%')"));
    if (!has_texts || TRY(db.one<int64_t>("SELECT COUNT(*) FROM document_chunks_fts_v2")) > MOST_PASSAGES)
        return {};
    TRY(db.execute("DROP TRIGGER IF EXISTS document_artifacts_renamed; "
                   "ALTER TABLE document_chunks_fts_v2 RENAME TO old_document_chunks_fts_v2"));
    TRY(db.execute(SCHEMA_SCRIPT));
    return db.execute("INSERT INTO document_chunks_fts_v2 (rowid, title, path, section_heading, raw_text) "
                      "SELECT rowid, title, path, section_heading, raw_text FROM old_document_chunks_fts_v2; "
                      "DROP TABLE old_document_chunks_fts_v2");
}
} // namespace

static constexpr std::string_view TRACES = "traces_of_erased";

Result<void> note_traces(Connection& db)
{
    return set_setting(db, TRACES, random_uuid());
}

Result<void> wipe_noted_traces(Storage& storage, VaultId const& vault)
{
    std::string const noted =
        TRY(storage.read(vault, [](Connection& db) { return get_setting(db, TRACES); })).value_or("");
    if (noted.empty())
        return {};
    storage.vector_indexes().remove_vault_index_snapshots(vault);
    TRY(merge_full_text(storage, vault));
    TRY(storage.write(vault, [&](Connection& db) { // others may have noted new ones meanwhile
        return db.run("UPDATE daemon_kv_settings SET setting_value = '' WHERE setting_key = ?1 AND setting_value = ?2",
            TRACES, noted);
    }));
    return storage.truncate_log(vault);
}

void look_after_databases(Storage& storage, std::stop_token stop)
{
    if (auto const taken_out =
            storage.write_each_vault([](VaultId const&, Connection& db) { return take_texts_out_of_index(db); });
        !taken_out && taken_out.error().code != ErrorCode::Locked)
        log::warn("vembra_storage", "An index keeps its texts for now: {}", taken_out.error().message);
    for_each_file(storage, [&](File const& file) {
        if (stop.stop_requested() || (!is_copy_due(file.path) && !take_met_damage(file.path)))
            return;
        if (auto const wiped = file.vault ? wipe_noted_traces(storage, *file.vault) : Result<void>(); !wiped)
            log::warn("vembra_storage", "Traces of erased records may stay in vault '{}' for a while: {}",
                file.vault->text(), wiped.error().message);
        auto done = renew_kept_copy(file.path, file.key, stop);
        if (!done && done.error().code == ErrorCode::Unreadable) {
            done = mend(storage, file, done.error());
            if (!done) {
                note_met_damage(file.path); // it is tried again
                log::error(
                    "vembra_storage", "{} can't be mended for now: {}", file.path.string(), done.error().message);
            }
        } else if (!done && done.error().code != ErrorCode::Cancelled && done.error().code != ErrorCode::Busy) {
            log::warn("vembra_storage", "{} isn't copied for now: {}", file.path.string(), done.error().message);
        }
    });
}

void look_after_databases_afterwards(fs::path const& system_database)
{
    platform::run_afterwards([system_database] {
        if (!is_copy_due(system_database) && !is_copy_due(vaults_folder(system_database) / "personal.db"))
            return;
        if (auto const storage = Storage::open({.database = system_database, .upkeep = {}}))
            look_after_databases(**storage);
    });
}

Result<void> mend_databases(Storage& storage)
{
    Result<void> done;
    for_each_file(storage, [&](File const& file) {
        auto const sound = check(file);
        auto mended = sound || sound.error().code != ErrorCode::Unreadable ? sound : mend(storage, file, sound.error());
        if (!mended && done)
            done = std::move(mended);
    });
    return done;
}

void erase_from_copies(Storage& storage, VaultId const& vault)
{
    if (auto const file = file_of(storage, vault))
        erase_from_copies(file->path, file->key);
}

void erase_from_copies_since(Storage& storage, VaultId const& vault, int64_t since_ms)
{
    auto const file = file_of(storage, vault);
    if (file
        && (is_written_since(kept_copy_of(file->path), since_ms)
            || is_written_since(damaged_file_of(file->path), since_ms)))
        erase_from_copies(file->path, file->key);
}

void erase_from_system_copies(Storage& storage)
{
    if (auto const file = system_file(storage))
        erase_from_copies(file->path, file->key);
}

} // namespace vembra::storage
