#include "storage/databases/mending.h"

#include "base/lists.h"
#include "base/log.h"
#include "base/text.h"
#include "base/time.h"
#include "platform/placed_file.h"
#include "records/documents.h"
#include "storage/databases/kept_copy.h"
#include "storage/databases/schema.h"
#include "storage/databases/upgrades/plaintext_conversion.h"
#include "storage/databases/vault_files.h"
#include "storage/documents/documents.h"
#include "storage/erasure/erasure.h"
#include "storage/program/settings.h"

#include <fmt/format.h>
#include <limits>
#include <map>
#include <mutex>
#include <set>

namespace fs = std::filesystem;

namespace vembra::storage {

static constexpr std::string_view ORIGIN_NOTE = "origin_of_file";
static constexpr std::string_view MENDING_NOTE = "mended_at_ms";

namespace {

// Names come from the database's own list of tables.
std::string sql_name(std::string_view name)
{
    return '"' + text::replace_all(std::string(name), "\"", "\"\"") + '"';
}

struct Table {
    std::string name;
    std::vector<std::string> columns = {};
    bool has_row_numbers = true;

    std::string column_list() const
    {
        std::vector<std::string> names;
        for (std::string const& column : columns)
            names.push_back(sql_name(column));
        return text::join(names, ", ");
    }
};

struct SchemaEntry {
    std::string type;
    std::string name;
    std::string sql;
};

// One file that rows are taken from. Its connection is made anew when a damaged page has broken it.
class Source {
public:
    Source(fs::path file, SecretBytes const& key)
        : m_file(std::move(file))
        , m_key(key)
    {
    }

    Result<Connection*> connection()
    {
        if (!m_connection || m_connection->is_broken()) {
            m_connection = TRY(Connection::open_keyed(m_file.string(), m_key, Connection::Mode::ReadWrite));
            TRY(apply_connection_settings(*m_connection));
            TRY(m_connection->execute("PRAGMA writable_schema = ON")); // one bad entry doesn't hide the others
        }
        return m_connection.get();
    }

    Result<std::vector<SchemaEntry>> schema()
    {
        std::vector<SchemaEntry> entries;
        TRY(TRY(connection())
                ->each("SELECT type, name, sql FROM sqlite_master WHERE sql IS NOT NULL ORDER BY rowid",
                    [&](Row const& row) {
                        entries.push_back({row.get<std::string>(0), row.get<std::string>(1), row.get<std::string>(2)});
                    }));
        return entries;
    }

    Result<int64_t> header(std::string_view name)
    {
        return TRY(connection())->one<int64_t>(fmt::format("PRAGMA {}", name));
    }

    // Gives all rows that can be read to `take`, and whether these are all.
    template <typename Take> Result<bool> read(Table const&, Take&& take);

private:
    template <typename Take> Result<void> scan(std::string const& sql, int64_t from, int64_t to, Take&& take)
    {
        return TRY(connection())->each(sql, take, from, to);
    }
    std::optional<int64_t> next_readable(Table const&, int64_t after);

    fs::path m_file;
    SecretBytes const& m_key;
    std::unique_ptr<Connection> m_connection;
};

template <typename Take> Result<bool> Source::read(Table const& table, Take&& take)
{
    constexpr int64_t LAST = std::numeric_limits<int64_t>::max();
    std::string const rows = fmt::format("SELECT {}, {} FROM {} NOT INDEXED", table.has_row_numbers ? "rowid" : "0",
        table.column_list(), sql_name(table.name));
    std::string const forward =
        table.has_row_numbers ? " WHERE rowid BETWEEN ?1 AND ?2 ORDER BY rowid" : " WHERE ?1 <= ?2";
    std::string const back = " WHERE rowid BETWEEN ?1 AND ?2 ORDER BY rowid DESC";
    std::optional<Error> refused; // by who takes the rows
    auto const take_one = [&](Row const& row) -> Result<void> {
        auto const taken = take(row);
        if (!taken)
            refused = taken.error();
        return taken;
    };

    bool is_whole = true;
    int64_t next = std::numeric_limits<int64_t>::min();
    while (true) {
        auto const read = scan(rows + forward, next, LAST, [&](Row const& row) -> Result<void> {
            TRY(take_one(row));
            next = row.integer(0) + 1;
            return {};
        });
        if (refused)
            return fail(*refused);
        if (read)
            break;
        is_whole = false;
        if (!table.has_row_numbers)
            break;
        std::optional<int64_t> const beyond = next_readable(table, next);
        (void)scan(rows + back, next, beyond ? *beyond - 1 : LAST, take_one); // a gap is read from both ends
        if (refused)
            return fail(*refused);
        if (!beyond)
            break;
        next = *beyond;
    }
    auto const found =
        TRY(connection())->one<std::string>(fmt::format("PRAGMA integrity_check({})", sql_name(table.name)));
    return is_whole && found && *found == "ok";
}

// The first row behind a gap that another look can start from.
std::optional<int64_t> Source::next_readable(Table const& table, int64_t after)
{
    std::string const sql =
        fmt::format("SELECT rowid FROM {} NOT INDEXED WHERE rowid >= ?1 ORDER BY rowid LIMIT 1", sql_name(table.name));
    int64_t const start = std::max<int64_t>(after, 0);
    for (int64_t step = 1; step < int64_t(1) << 40; step *= 2) {
        auto const db = connection();
        auto const found = db ? (*db)->first<int64_t>(sql, start + step) : fail(db.error());
        if (found)
            return *found;
    }
    return std::nullopt;
}

// Passages whose document can't be read are still found. A document that lacks some has no content that a file could
// equal, so that it is stored anew when its file is added again.
Result<void> mend_documents(Connection& db)
{
    constexpr std::string_view LOST = "artifact_id NOT IN (SELECT artifact_id FROM document_artifacts)";
    TRY(db.run(fmt::format("DELETE FROM document_chunks_v2 WHERE {} "
                           "AND id_in_tombstone('', artifact_id) IN (SELECT entity_id FROM sync_tombstones)",
        LOST)));
    std::map<VaultId, std::vector<DocumentChunkV2>> lost;
    TRY(db.each(fmt::format("SELECT artifact_id, source_path, created_at_ms, hlc_timestamp, app_name, vault_id "
                            "FROM document_chunks_v2 WHERE {} GROUP BY artifact_id",
                    LOST),
        [&](Row const& row) {
            lost[VaultId(row.text(5))].push_back({.artifact_id = row.get<std::string>(0),
                .created_at_ms = row.integer(2),
                .hlc_timestamp = row.get<std::string>(3),
                .app_name = row.get<std::optional<std::string>>(4),
                .source_path = row.get<std::optional<std::string>>(1)});
        }));
    for (auto const& [vault, passages] : lost)
        TRY(insert_placeholder_artifacts(db, passages, vault));
    TRY(db.execute("UPDATE document_artifacts SET content_blake3 = '' WHERE chunk_count > MAX("
                   "(SELECT COUNT(*) FROM document_chunks_v2 c WHERE c.artifact_id = document_artifacts.artifact_id), "
                   "(SELECT COUNT(*) FROM document_chunks c WHERE c.artifact_id = document_artifacts.artifact_id))"));
    return {};
}

// What refers to a lost row does as when that is deleted.
Result<void> mend_references(Connection& db)
{
    struct Broken {
        std::string table;
        std::optional<int64_t> row;
        int64_t key;
    };
    constexpr int MOST_ROUNDS = 10; // what goes may leave others behind
    for (int round = 0; round < MOST_ROUNDS; ++round) {
        std::vector<Broken> all;
        TRY(db.each("SELECT \"table\", rowid, fkid FROM pragma_foreign_key_check", [&](Row const& row) {
            all.push_back({row.get<std::string>(0), row.get<std::optional<int64_t>>(1), row.integer(2)});
        }));
        if (all.empty())
            break;
        for (Broken const& one : all) {
            if (!one.row) { // of a table without row numbers
                TRY(db.run("DELETE FROM document_places WHERE artifact_id NOT IN (SELECT artifact_id FROM "
                           "document_artifacts)"));
                continue;
            }
            std::string column;
            bool is_kept = false;
            TRY(db.each(
                "SELECT \"from\", on_delete = 'SET NULL' FROM pragma_foreign_key_list(?1) WHERE id = ?2",
                [&](Row const& row) { column = row.text(0), is_kept = row.get<bool>(1); }, one.table, one.key));
            TRY(db.run(is_kept
                    ? fmt::format("UPDATE {} SET {} = NULL WHERE rowid = ?1", sql_name(one.table), sql_name(column))
                    : fmt::format("DELETE FROM {} WHERE rowid = ?1", sql_name(one.table)),
                *one.row));
        }
    }
    return {};
}

// Of a file whose parts are of different moments.
Result<void> mend_relations(Connection& db)
{
    TRY(mend_documents(db));
    return mend_references(db);
}

class Mending {
public:
    Mending(fs::path const& database, SecretBytes const& key, Connection& target)
        : m_key(key)
        , m_target(target)
        , m_damaged(database, key)
        , m_copy_path(kept_copy_of(database))
        , m_copy(m_copy_path, key)
    {
    }
    Result<void> run();

private:
    Result<void> make_tables();
    Result<std::vector<Table>> tables();
    Result<void> fill(Table const&);
    Result<void> fill_from_copy(Table const&);
    Result<void> keep_counting();

    SecretBytes const& m_key;
    Connection& m_target;
    Source m_damaged;
    fs::path m_copy_path;
    Source m_copy;
    std::vector<SchemaEntry> m_schema;
    bool m_has_copy = false;
};

Result<void> Mending::run()
{
    m_has_copy = has_content(m_copy_path) && m_copy.schema();
    TRY(m_target.execute("PRAGMA journal_mode = MEMORY; PRAGMA synchronous = OFF; PRAGMA foreign_keys = OFF"));
    if (m_has_copy)
        TRY(m_target.run("ATTACH DATABASE ?1 AS kept KEY ?2", m_copy_path.string(), raw_key_text(m_key).text()));
    {
        Transaction transaction = TRY(m_target.transaction());
        TRY(make_tables());
        // Deletions come first, because they keep rows of the copy out.
        std::vector<Table> all = TRY(tables());
        std::ranges::stable_partition(all, [](Table const& table) { return table.name == "sync_tombstones"; });
        for (Table const& table : all)
            TRY(fill(table));
        TRY(keep_counting());
        TRY(mend_relations(m_target));
        for (SchemaEntry const& entry : m_schema) {
            if (entry.type == "trigger")
                TRY(m_target.execute(entry.sql));
            if (text::contains(entry.sql, "content='document_chunks'"))
                TRY(m_target.execute(fmt::format("INSERT INTO {0} ({0}) VALUES ('rebuild')", sql_name(entry.name))));
        }
        TRY(transaction.commit());
    }
    for (std::string_view number : {"user_version", "application_id"}) {
        auto value = m_damaged.header(number);
        if (!value && m_has_copy)
            value = m_copy.header(number);
        TRY(m_target.execute(fmt::format("PRAGMA {} = {}", number, TRY(value))));
    }
    // Indexes of vectors that are kept elsewhere see by this that the rows are counted anew.
    auto const version = TRY(m_target.one<int32_t>("SELECT abs(random() % 2147483646)"));
    TRY(m_target.execute(fmt::format("PRAGMA schema_version = {}", version)));
    return m_has_copy ? m_target.execute("DETACH DATABASE kept") : Result<void>();
}

// As they were, also those of a later version.
Result<void> Mending::make_tables()
{
    auto damaged = m_damaged.schema();
    if (!damaged && !m_has_copy)
        return fail(damaged.error());
    if (damaged)
        m_schema = std::move(*damaged);
    if (m_has_copy) {
        for (SchemaEntry& entry : TRY(m_copy.schema())) {
            if (std::ranges::find(m_schema, entry.name, &SchemaEntry::name) == m_schema.end())
                m_schema.push_back(std::move(entry));
        }
    }
    for (SchemaEntry const& entry : m_schema) {
        // The engine makes its own tables and those that belong to an index.
        bool const exists =
            TRY(m_target.one<bool>("SELECT EXISTS(SELECT 1 FROM sqlite_master WHERE name = ?1)", entry.name));
        if (entry.type != "trigger" && !exists && !entry.name.starts_with("sqlite_"))
            TRY(m_target.execute(entry.sql));
    }
    return {};
}

Result<std::vector<Table>> Mending::tables()
{
    std::vector<Table> tables;
    TRY(m_target.each("SELECT name, wr FROM pragma_table_list WHERE schema = 'main' AND type = 'table' "
                      "AND name NOT LIKE 'sqlite\\_%' ESCAPE '\\'",
        [&](Row const& row) {
            tables.push_back({.name = row.get<std::string>(0), .has_row_numbers = !row.get<bool>(1)});
        }));
    for (Table& table : tables)
        TRY(m_target.each(
            "SELECT name FROM pragma_table_info(?1)", [&](Row const& row) { table.columns.emplace_back(row.text(0)); },
            table.name));
    return tables;
}

Result<void> Mending::fill(Table const& table)
{
    std::string const insert = fmt::format("INSERT OR IGNORE INTO main.{} ({}) VALUES ({})", sql_name(table.name),
        table.column_list(), placeholders(1, table.columns.size()));
    std::vector<records::ColumnValue> values(table.columns.size());
    auto const is_whole = m_damaged.read(table, [&](Row const& row) -> Result<void> {
        for (size_t i = 0; i < values.size(); ++i)
            values[i] = row.value(int(i) + 1);
        TRY(m_target.run(insert, values));
        return {};
    });
    if (is_whole && *is_whole)
        return {};
    return m_has_copy ? fill_from_copy(table) : Result<void>();
}

// What was deleted since the copy was made stays away.
Result<void> Mending::fill_from_copy(Table const& table)
{
    std::string undeleted;
    auto const kind = record_kind_named(table.name);
    for (std::string_view stamp : {"hlc_timestamp", "updated_at_hlc"}) {
        if (table.name != "sync_tombstones" && is_one_of(stamp, table.columns))
            undeleted =
                fmt::format("WHERE NOT EXISTS (SELECT 1 FROM main.sync_tombstones t WHERE t.entity_id IN "
                            "(k.{0}, id_in_tombstone('{1}', k.{0})) AND t.hlc_timestamp >= COALESCE(k.{2}, ''))",
                    sql_name(table.columns[0]), kind ? name_of(*kind) : "", stamp);
    }
    auto const filled = m_target.run(fmt::format("INSERT OR IGNORE INTO main.{0} ({1}) SELECT {1} FROM kept.{0} k {2}",
        sql_name(table.name), table.column_list(), undeleted));
    if (!filled) // a table that is newer than the copy
        log::warn("vembra_storage", "Nothing of {} comes from the copy: {}", table.name, filled.error().message);
    return {};
}

// Numbers that were given once aren't given again.
Result<void> Mending::keep_counting()
{
    for (Source* const source : {&m_damaged, &m_copy}) {
        auto const db = source->connection();
        if (!db)
            continue;
        (void)(*db)->each("SELECT name, seq FROM sqlite_sequence", [&](Row const& row) -> Result<void> {
            TRY(m_target.run("INSERT INTO sqlite_sequence (name, seq) SELECT ?1, 0 WHERE NOT EXISTS "
                             "(SELECT 1 FROM sqlite_sequence WHERE name = ?1)",
                row.text(0)));
            TRY(m_target.run(
                "UPDATE sqlite_sequence SET seq = max(seq, ?2) WHERE name = ?1", row.text(0), row.integer(1)));
            return {};
        });
    }
    return {};
}

// Leaves the file itself complete, without a log that a new file in its place would take for its own.
Result<void> settle(fs::path const& database, SecretBytes const& key)
{
    auto const connection = TRY(Connection::open_keyed(database.string(), key, Connection::Mode::ReadWrite));
    auto const settled = connection->run("PRAGMA journal_mode = DELETE");
    if (!settled && settled.error().code == ErrorCode::Busy)
        return fail(ErrorCode::Busy,
            fmt::format("{} is damaged and can't be mended while another program uses it. Close the assistants that "
                        "use Vembra.",
                database.string()));
    return {};
}

} // namespace

Result<void> mend_database(fs::path const& database, SecretBytes const& key)
{
    bool const has_file = has_content(database);
    if (!has_file && !has_content(kept_copy_of(database)))
        return fail(ErrorCode::Unreadable, fmt::format("{} is missing, and there is no copy of it", database.string()));
    if (has_file)
        TRY(settle(database, key));
    fs::path const mended = with_suffix(database, ".mended");
    secure_delete_database_files(mended);
    {
        auto const target = TRY(Connection::open_keyed(mended.string(), key));
        TRY(Mending(database, key, *target).run());
        // Without them every sealed text would be lost for good.
        if (!TRY(target->one<bool>("SELECT EXISTS(SELECT 1 FROM vault_profiles WHERE vault_id = 'personal')")))
            return fail(ErrorCode::Unreadable, "Nothing is left of the vaults' keys");
        TRY(set_setting(*target, MENDING_NOTE, std::to_string(now_ms())));
        TRY(check_soundness(*target));
    }
    if (has_file) {
        std::error_code error;
        fs::path const damaged = damaged_file_of(database);
        fs::remove(damaged, error);
        fs::create_hard_link(database, damaged, error);
        if (error)
            fs::copy_file(database, damaged, error);
        if (error)
            return fail(storage_io_error(damaged, error));
        for (std::string_view suffix : {"-wal", "-shm", "-journal"})
            fs::remove(with_suffix(database, suffix), error);
    }
    TRY(platform::move_into_place(mended, database));
    log::warn("vembra_storage", "{} was {} and has been mended{}", database.string(), has_file ? "damaged" : "missing",
        has_file ? fmt::format("; what lay there is now {}", damaged_file_of(database).string()) : "");
    return {};
}

namespace {
std::mutex s_mutex; // of what follows
std::map<fs::path, std::shared_ptr<OrderedMending>> s_orders;
std::set<fs::path> s_damaged;
} // namespace

std::shared_ptr<OrderedMending> order_mending(fs::path const& database)
{
    std::scoped_lock const lock(s_mutex);
    return s_orders[database] = std::make_shared<OrderedMending>();
}

std::shared_ptr<OrderedMending> take_ordered_mending(fs::path const& database)
{
    std::scoped_lock const lock(s_mutex);
    auto const order = s_orders.extract(database);
    return order ? order.mapped() : nullptr;
}

void note_met_damage(fs::path const& database)
{
    std::scoped_lock const lock(s_mutex);
    s_damaged.insert(database);
}

bool take_met_damage(fs::path const& database)
{
    std::scoped_lock const lock(s_mutex);
    return s_damaged.erase(database) > 0;
}

Result<std::optional<int64_t>> last_mending(Connection& db)
{
    auto const note = TRY(get_setting(db, MENDING_NOTE));
    return note ? text::number<int64_t>(*note) : std::nullopt;
}

// Where a session or passage has no full text, though others have, all is to be filled anew.
static Result<void> empty_incomplete_full_text(Connection& db)
{
    for (auto const& [rows, index] :
        {std::pair("activity_sessions", "session_fts"), {"document_chunks_v2", "document_chunks_fts_v2"}}) {
        if (TRY(db.one<bool>(fmt::format("SELECT EXISTS(SELECT 1 FROM {} r WHERE NOT EXISTS "
                                         "(SELECT 1 FROM {}_docsize WHERE id = r.rowid))",
                rows, index))))
            TRY(db.run(fmt::format("DELETE FROM {}", index)));
    }
    return {};
}

// A file that lies elsewhere than at the last start was copied, and maybe while a program wrote it.
static Result<void> check_when_moved(Database& database, fs::path const& path)
{
    auto const origin = platform::origin_of_file(path);
    auto const noted = TRY(get_setting(*database.reader(), ORIGIN_NOTE));
    Database::Locked const db = database.writer();
    if (!origin || noted == origin || db->is_read_only())
        return {};
    if (noted) {
        TRY(check_soundness(*db));
        Transaction transaction = TRY(db->transaction());
        TRY(mend_relations(*db));
        TRY(empty_incomplete_full_text(*db));
        TRY(transaction.commit());
    }
    (void)set_setting(*db, ORIGIN_NOTE, *origin); // on a full disk it is checked again
    return {};
}

Result<std::shared_ptr<Database>> open_sound(
    fs::path const& path, SecretBytes const& key, platform::SecretProtector& protector, Database::Role role)
{
    auto const open = [&]() -> Result<std::shared_ptr<Database>> {
        auto database = TRY(open_or_convert(path, key, protector, role));
        TRY(check_when_moved(*database, path));
        return database;
    };
    bool const is_lost = !has_content(path) && has_content(kept_copy_of(path));
    auto database = is_lost ? fail(ErrorCode::Unreadable, "") : open();
    if (database || database.error().code != ErrorCode::Unreadable)
        return database;
    if (!is_lost)
        log::warn("vembra_storage", "{} is about to be mended: {}", path.string(), database.error().message);
    if (auto const mended = mend_database(path, key); !mended) {
        log::error("vembra_storage", "{} can't be mended: {}", path.string(), mended.error().message);
        return is_lost ? Result<std::shared_ptr<Database>>(fail(mended.error()))
                       : open_or_convert(path, key, protector, role);
    }
    return open();
}

} // namespace vembra::storage
