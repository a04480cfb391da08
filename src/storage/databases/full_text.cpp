#include "storage/databases/full_text.h"

#include "base/pause.h"
#include "storage/activity/sessions.h"
#include "storage/databases/record_rows.h"
#include "storage/meetings/meetings.h"
#include "storage/storage.h"

#include <fmt/format.h>

namespace vembra::storage {

static std::string opened(ColumnCipher const* cipher, std::string_view row_id, std::string_view stored)
{
    if (!ColumnCipher::is_sealed(stored))
        return std::string(stored);
    return cipher ? cipher->open(row_id, stored).value_or("") : std::string();
}

static ColumnCipher const* cipher_of(ColumnCiphers const& ciphers, std::string_view vault)
{
    auto const found = ciphers.find(VaultId(vault).text());
    return found == ciphers.end() ? nullptr : &found->second;
}

static Result<void> fill_sessions(Connection& db, ColumnCiphers const& ciphers)
{
    return db.each("SELECT rowid, " + ActivitySession::record().columns + " FROM activity_sessions",
        [&](Row const& row) -> Result<void> {
            ActivitySession session = TRY(read_record<ActivitySession>(row, nullptr, 1));
            ColumnCipher const* const cipher = cipher_of(ciphers, session.vault_id);
            session.window_title = opened(cipher, session.id, session.window_title);
            for (std::optional<std::string>* text : {&session.file_path, &session.browser_url}) {
                if (*text)
                    *text = opened(cipher, session.id, **text);
            }
            return write_session_text(db, row.integer(0), session);
        });
}

static Result<void> fill_passages(Connection& db, ColumnCiphers const& ciphers)
{
    return db.each("SELECT c.rowid, c.chunk_id, c.vault_id, c.raw_text, c.section_heading, a.title, a.file_path_or_url "
                   "FROM document_chunks_v2 c JOIN document_artifacts a ON a.artifact_id = c.artifact_id",
        [&](Row const& row) -> Result<void> {
            TRY(db.run("INSERT INTO document_chunks_fts_v2 (rowid, raw_text, section_heading, title, path) "
                       "VALUES (?1, ?2, ?3, ?4, ?5)",
                row.integer(0), opened(cipher_of(ciphers, row.text(2)), row.text(1), row.text(3)),
                row.get<std::optional<std::string>>(4), row.text(5), row.text(6)));
            return {};
        });
}

static Result<void> fill_utterances(Connection& db, ColumnCiphers const& ciphers)
{
    return db.each("SELECT " + MeetingUtteranceRecord::record().columns + " FROM meeting_utterances",
        [&](Row const& row) -> Result<void> {
            auto said = TRY(read_record<MeetingUtteranceRecord>(row));
            said.text = opened(cipher_of(ciphers, said.vault_id), said.id, said.text);
            return write_utterance_text(db, VaultId(said.vault_id), said);
        });
}

static Result<void> fill_meeting_notes(Connection& db, ColumnCiphers const& ciphers)
{
    return db.each("SELECT " + MeetingRecord::record().columns + " FROM meetings", [&](Row const& row) -> Result<void> {
        auto meeting = TRY(read_record<MeetingRecord>(row));
        for (std::string* text : {&meeting.title, &meeting.user_bullets_md})
            *text = opened(cipher_of(ciphers, meeting.vault_id), meeting.id, *text);
        return write_notes_text(db, VaultId(meeting.vault_id), meeting);
    });
}

namespace {
struct FullText {
    std::string_view rows;
    std::string_view index;
    Result<void> (*fill)(Connection&, ColumnCiphers const&);

    Result<bool> is_missing(Connection& db) const
    {
        return db.one<bool>(
            fmt::format("SELECT EXISTS(SELECT 1 FROM {}) AND NOT EXISTS(SELECT 1 FROM {})", rows, index));
    }
};
constexpr FullText FULL_TEXTS[] = {
    {"activity_sessions", "session_fts", fill_sessions},
    {"document_chunks_v2", "document_chunks_fts_v2", fill_passages},
    {"meeting_utterances", "meeting_utterances_fts", fill_utterances},
    {"meetings", "meeting_notes_fts", fill_meeting_notes},
};
} // namespace

Result<void> fill_full_text(Storage& storage, VaultId const& vault)
{
    bool const is_complete = TRY(storage.read(vault, [&](Connection& db) -> Result<bool> {
        for (FullText const& text : FULL_TEXTS) {
            if (TRY(text.is_missing(db)))
                return false;
        }
        return true;
    }));
    if (is_complete)
        return {};
    if (auto const cipher = storage.cipher(vault); !cipher && cipher.error().code == ErrorCode::Locked)
        return {}; // the texts can be read once it is unlocked
    ColumnCiphers const ciphers = TRY(ciphers_of_rows(storage, vault));
    return storage.write(vault, [&](Connection& db) -> Result<void> {
        for (FullText const& text : FULL_TEXTS) {
            if (TRY(text.is_missing(db)))
                TRY(text.fill(db, ciphers));
        }
        return {};
    });
}

// A negative number of pages begins a merge of everything, which positive ones go on with. False when there was nothing
// left to do.
static Result<bool> merge_a_little(Connection& db, std::string_view table, int pages)
{
    int64_t const before = TRY(db.one<int64_t>("SELECT total_changes()"));
    TRY(db.run(fmt::format("INSERT INTO {0} ({0}, rank) VALUES ('merge', ?1)", table), pages));
    return TRY(db.one<int64_t>("SELECT total_changes()")) - before >= 2;
}

// The engine leaves deleted words out only where it merges into the last level. After a write that was larger than all
// the rest it keeps levels behind that one, which end its description of the index with zeros. So such an index is
// small enough to be made anew at once. One without texts of its own never keeps them.
static Result<void> make_anew_if_deleted_words_stay(Connection& db, std::string_view table)
{
    bool const may_stay = TRY(
        db.one<bool>(fmt::format("SELECT EXISTS(SELECT 1 FROM {0}_data WHERE id = 10 AND substr(block, -2) = x'0000') "
                                 "AND EXISTS(SELECT 1 FROM {0}_data WHERE id > 10) "
                                 "AND EXISTS(SELECT 1 FROM sqlite_master WHERE name = '{0}' "
                                 "AND sql NOT LIKE '%contentless_delete%')",
            table)));
    return may_stay ? db.execute(fmt::format("INSERT INTO {0} ({0}) VALUES ('rebuild')", table)) : Result<void>();
}

Result<void> merge_full_text(Storage& storage, VaultId const& vault)
{
    constexpr int PAGES = 500;
    for (std::string_view const table : FULL_TEXT_TABLES) {
        for (int pages = -PAGES;; pages = PAGES) {
            if (!TRY(storage.write(vault, [&](Connection& db) { return merge_a_little(db, table, pages); })))
                break;
        }
        TRY(storage.write(vault, [&](Connection& db) { return make_anew_if_deleted_words_stay(db, table); }));
    }
    return {};
}

// Otherwise each write does a part of it. So many writes that nobody has merged are merged by the next one all the
// same.
static Result<void> leave_merging_to_others(Connection& db, std::string_view table)
{
    constexpr int MOST_WRITES = 1000;
    if (TRY(db.one<bool>(fmt::format("SELECT EXISTS(SELECT 1 FROM {}_config WHERE k = 'automerge' AND v = 0)", table))))
        return {};
    TRY(db.run(fmt::format("INSERT INTO {0} ({0}, rank) VALUES ('crisismerge', ?1)", table), MOST_WRITES));
    TRY(db.run(fmt::format("INSERT INTO {0} ({0}, rank) VALUES ('automerge', 0)", table)));
    return {};
}

Result<void> merge_new_full_text(Storage& storage, std::stop_token const& stop)
{
    constexpr int PAGES = 100;
    constexpr std::chrono::milliseconds FOR_OTHERS(20); // also for other programs that want the processor
    for (VaultId const& vault : TRY(storage.list_vault_ids())) {
        for (std::string_view const table : FULL_TEXT_TABLES) {
            bool goes_on = true;
            while (goes_on) {
                goes_on = TRY(storage.write(vault, [&](Connection& db) -> Result<bool> {
                    TRY(leave_merging_to_others(db, table));
                    return merge_a_little(db, table, PAGES);
                }));
                if (goes_on && !pause(stop, FOR_OTHERS))
                    return {};
            }
        }
    }
    return {};
}

// A new number changes the greatest one: rows are numbered anew from 1 in their order, if at all.
static Result<std::vector<int64_t>> greatest_numbers(Connection& db)
{
    std::vector<int64_t> numbers;
    for (char const* sql : {"SELECT max(rowid) FROM activity_sessions", "SELECT max(rowid) FROM document_chunks_v2",
             "SELECT max(rowid) FROM document_chunks"})
        numbers.push_back(TRY(db.one<int64_t>(sql)));
    return numbers;
}

Result<bool> compact_database(Connection& db)
{
    if (db.in_transaction())
        return fail(ErrorCode::Database, "A vault can't be compacted while it is written");
    if (!db.is_on_disk())
        return false;
    std::vector<int64_t> const before = TRY(greatest_numbers(db));
    // The engine builds the new file beside the old one, encrypted as that is. In memory it could be too large.
    TRY(db.run("PRAGMA temp_store = FILE"));
    auto const rebuilt = db.run("VACUUM");
    TRY(db.run("PRAGMA temp_store = MEMORY"));
    bool const moved = TRY(greatest_numbers(db)) != before;
    if (moved) {
        Transaction transaction = TRY(db.transaction());
        TRY(db.execute("DELETE FROM session_fts; DELETE FROM document_chunks_fts_v2; "
                       "INSERT INTO document_chunks_fts (document_chunks_fts) VALUES ('rebuild')"));
        TRY(transaction.commit());
    }
    // A program that still reads an older state keeps its log; the next one to end clears it.
    TRY(db.run("PRAGMA wal_checkpoint(TRUNCATE)"));
    TRY(rebuilt); // on a full disk the file keeps its size, but what was deleted is wiped in it
    return moved;
}

} // namespace vembra::storage
