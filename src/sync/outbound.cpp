#include "sync/outbound.h"

#include "base/lists.h"
#include "base/text.h"
#include "records/record.h"
#include "storage/erasure/erasure.h"
#include "storage/meetings/meetings.h"
#include "storage/storage.h"
#include "storage/sync/sync_state.h"
#include "storage/sync/tombstones.h"
#include "sync/engine.h"
#include "sync/kept_here.h"

#include <fmt/format.h>
#include <set>

namespace vembra::sync {

using namespace records;
using storage::ChangeCursor;
using storage::ColumnCipher;
using storage::Connection;
using storage::Row;
using storage::Storage;

namespace {

constexpr size_t PAGE = 500;

// A stamp ends with the first characters of its device's identifier.
constexpr std::string_view NODE_AT = "19";
// What they have written is theirs to send, as long as their files lie in the store.
constexpr std::string_view HEARD_FROM =
    "SELECT substr(peer_device_id, 5, 8) FROM sync_cursors WHERE vault_id = ?1 AND updated_at_ms >= 0";

// The members of a team get what one of them keeps there on purpose. Nothing that was noticed by itself, fetched from a
// service, asked or said goes to them.
struct GivenToTeams {
    std::string_view table;
    std::string_view condition;
};
constexpr GivenToTeams GIVEN_TO_TEAMS[] = {
    // What the program itself writes of somebody's work isn't kept by anybody.
    {"document_artifacts", " AND app_name IS NULL AND file_path_or_url NOT LIKE 'vembra://%'"},
    {"document_chunks_v2",
        " AND artifact_id NOT IN (SELECT artifact_id FROM document_artifacts WHERE app_name IS NOT NULL "
        "OR file_path_or_url LIKE 'vembra://%')"},
    // Those that a meeting came to begin with "dec_". What was copied names the window that it comes from.
    {"decisions_and_notes",
        " AND id NOT LIKE 'dec\\_%' ESCAPE '\\' AND category NOT IN ('ocr_snip', 'smart_clipboard')"},
};
std::string_view others_may_get(VaultId const& vault, std::string_view table)
{
    if (!vault.is_space())
        return "";
    auto const given = std::ranges::find(GIVEN_TO_TEAMS, table, &GivenToTeams::table);
    return given == std::end(GIVEN_TO_TEAMS) ? " AND FALSE" : given->condition;
}

// "WHERE …" for the vault ?1, the number ?2 of rows, and the cursor ?3 and ?4.
std::string own_changes_after(VaultId const& vault, RecordTable const& table, ChangeCursor const& cursor)
{
    std::string_view left_out;
    if (table.table == MeetingRecord::record().table)
        left_out = "AND deleted_at_ms IS NULL";
    if (table.table == DocumentArtifact::record().table) // what stands for a document that hasn't come yet
        left_out = "AND hlc_timestamp <> '' AND origin_device_id IS NOT 'remote_sync'";
    std::string const own = fmt::format("AND substr(COALESCE({}, ''), {}) NOT IN ({}) {}{}", table.stamp->column,
        NODE_AT, HEARD_FROM, left_out, others_may_get(vault, table.table));
    return storage::changes_after(table, cursor, own);
}

Result<ChangeCursor> cursor_of_kind(Connection& db, VaultId const& vault, std::string_view kind)
{
    return TRY(storage::sync::load_outbound_cursor(db, vault, kind)).value_or(ChangeCursor());
}

constexpr std::string_view TOMBSTONES = "sync_tombstones";

class Reader {
public:
    Reader(Connection& db, ColumnCipher const& cipher, size_t most_bytes)
        : m_db(db)
        , m_cipher(cipher)
        , m_most_bytes(most_bytes)
    {
    }
    Result<OutboundChanges> read();

private:
    bool is_full() const { return m_size >= m_most_bytes; }
    template <typename T> void keep(std::vector<T>& list, T record);
    // Goes through the changes of one kind until the file is full. `page(cursor)` keeps the next ones, moves the cursor
    // behind them and gives their number.
    template <typename Page> Result<void> go_through(std::string_view kind, Page const&);
    template <typename T, typename Take> Result<void> add(Take const&);
    template <typename T> Result<void> add(std::vector<T> VbzPayload::*list);
    Result<void> add_tombstones();
    Result<void> hide_places();

    Connection& m_db;
    ColumnCipher const& m_cipher;
    size_t const m_most_bytes;
    size_t m_size = 0;
    OutboundChanges m_changes;
    storage::sync::HlcRange m_range;
    KeptHere m_kept_here;
    std::vector<ActivitySession> m_sessions;
};

template <typename T> void Reader::keep(std::vector<T>& list, T record)
{
    m_size += records::serialize(record).size();
    ++m_changes.records;
    list.push_back(std::move(record));
}

template <typename Page> Result<void> Reader::go_through(std::string_view kind, Page const& page)
{
    ChangeCursor const from = TRY(cursor_of_kind(m_db, m_cipher.vault(), kind));
    ChangeCursor cursor = from;
    while (!is_full() && TRY(page(cursor)) == PAGE) { }
    if (cursor.stamp != from.stamp || cursor.id != from.id)
        m_changes.positions.push_back({kind, cursor});
    return {};
}

template <typename T, typename Take> Result<void> Reader::add(Take const& take)
{
    RecordTable const& table = T::record();
    return go_through(table.table, [&](ChangeCursor& cursor) -> Result<size_t> {
        ChangeCursor const after = cursor;
        size_t rows = 0;
        TRY(m_db.each(
            fmt::format(
                "SELECT {} FROM {} {}", table.columns, table.table, own_changes_after(m_cipher.vault(), table, after)),
            [&](Row const& row) -> Result<void> {
                ++rows;
                // What can't be opened any more is lost here, and must not keep the others from leaving.
                auto record = storage::read_record<T>(row, &m_cipher);
                cursor = storage::cursor_of(record ? *record : TRY(storage::read_record<T>(row)));
                if (m_kept_here.has(cursor.stamp))
                    return {};
                m_range.widen(cursor.stamp);
                return record ? take(std::move(*record)) : Result<void>();
            },
            m_cipher.vault().text(), PAGE, after.stamp, after.id));
        return rows;
    });
}

template <typename T> Result<void> Reader::add(std::vector<T> VbzPayload::*list)
{
    return add<T>([&](T record) -> Result<void> {
        keep(m_changes.payload.*list, std::move(record));
        return {};
    });
}

Result<void> Reader::add_tombstones()
{
    std::set<std::string, std::less<>> heard_from;
    TRY(m_db.each(
        HEARD_FROM, [&](Row const& row) { heard_from.emplace(row.text(0)); }, m_cipher.vault().text()));
    return go_through(TOMBSTONES, [&](ChangeCursor& cursor) -> Result<size_t> {
        auto const page = TRY(storage::sync::load_tombstones_after(m_db, m_cipher.vault(), cursor, PAGE));
        for (SyncTombstoneRecord const& tombstone : page) {
            cursor = {tombstone.hlc_timestamp, tombstone.tombstone_id};
            auto const stamp = protocol::parse_hlc(tombstone.hlc_timestamp);
            if ((stamp && heard_from.contains(stamp->node)) || m_kept_here.has(cursor.stamp))
                continue;
            // The identifiers of a graph tell what it is about, and no team gets one.
            auto const kind = storage::record_kind_named(tombstone.entity_type);
            if (m_cipher.vault().is_space()
                && (kind == storage::RecordKind::KgEntity || kind == storage::RecordKind::KgRelation))
                continue;
            m_range.widen(cursor.stamp);
            keep(m_changes.payload.tombstones, tombstone);
        }
        return page.size();
    });
}

// Where a file lies tells more of its owner than he gave.
Result<void> Reader::hide_places()
{
    auto const name_of = [](std::string_view place) {
        return place.starts_with("http") ? place : text::file_name(place);
    };
    for (DocumentArtifact& document : m_changes.payload.document_artifacts) {
        document.file_path_or_url = std::string(name_of(document.file_path_or_url));
        document.source_path.reset();
    }
    for (DecisionOrNote& note : m_changes.payload.decisions_and_notes)
        note.context_json = "{}";
    for (DocumentChunkV2& passage : m_changes.payload.document_chunks) {
        auto const place = TRY(m_db.first<std::string>(
            "SELECT file_path_or_url FROM document_artifacts WHERE artifact_id = ?1", passage.artifact_id));
        if (place && !place->empty())
            passage.contextual_text = text::replace_all(passage.contextual_text, *place, name_of(*place));
        passage.source_path.reset();
    }
    return {};
}

Result<OutboundChanges> Reader::read()
{
    m_kept_here = TRY(KeptHere::load(m_db, m_cipher.vault()));
    auto const carry = [&](std::vector<DecisionOrNote> carriers) -> Result<void> {
        keep(m_changes.payload.decisions_and_notes, std::move(carriers.front()));
        return {};
    };
    // What others refer to goes first.
    TRY(add<ActivitySession>([&](ActivitySession session) -> Result<void> {
        keep(m_sessions, std::move(session));
        return {};
    }));
    TRY(add(&VbzPayload::focus_blocks));
    TRY(add_tombstones());
    TRY(add(&VbzPayload::document_artifacts));
    TRY(add(&VbzPayload::work_actions));
    TRY(add(&VbzPayload::chat_threads));
    TRY(add(&VbzPayload::chat_messages));
    TRY(add(&VbzPayload::kg_entities));
    TRY(add(&VbzPayload::kg_relations));
    TRY(add(&VbzPayload::decisions_and_notes));
    TRY(add<SemanticFactRecord>(
        [&](SemanticFactRecord fact) { return carry(pack_memory_carriers({}, {std::move(fact)}, {})); }));
    TRY(add<ProceduralMemoryRecord>(
        [&](ProceduralMemoryRecord playbook) { return carry(pack_memory_carriers({}, {}, {std::move(playbook)})); }));
    TRY(add<MeetingRecord>([&](MeetingRecord meeting) -> Result<void> {
        return carry({meeting_carrier(TRY(storage::with_details(m_db, m_cipher, std::move(meeting))))});
    }));
    TRY(add(&VbzPayload::document_chunks));
    if (m_cipher.vault().is_space())
        TRY(hide_places());

    VbzPayload& payload = m_changes.payload;
    SessionDictionary dictionary;
    m_changes.session_count = m_sessions.size();
    payload.sessions = encode_columnar_sessions(m_sessions, dictionary);
    payload.dictionary = dictionary.texts();
    payload.vault_id = m_cipher.vault().text();
    payload.start_hlc = m_range.first.value_or("");
    payload.end_hlc = m_range.last.value_or("");
    m_changes.is_last = !is_full();
    return std::move(m_changes);
}

std::vector<RecordTable const*> const& kinds()
{
    static std::vector<RecordTable const*> const kinds {&ActivitySession::record(), &FocusBlock::record(),
        &DocumentArtifact::record(), &WorkAction::record(), &ChatThread::record(), &ChatMessage::record(),
        &KgEntity::record(), &KgRelation::record(), &DecisionOrNote::record(), &SemanticFactRecord::record(),
        &ProceduralMemoryRecord::record(), &MeetingRecord::record(), &DocumentChunkV2::record()};
    return kinds;
}

} // namespace

Result<uint64_t> count_unsent_changes(Storage& storage, VaultId const& vault)
{
    return storage.read(vault, [&](Connection& db) -> Result<uint64_t> {
        constexpr int64_t ALL = INT64_MAX;
        uint64_t count = 0;
        for (RecordTable const* const table : kinds()) {
            ChangeCursor const cursor = TRY(cursor_of_kind(db, vault, table->table));
            count += TRY(db.one<uint64_t>(fmt::format("SELECT COUNT(*) FROM (SELECT 1 FROM {} {})", table->table,
                                              own_changes_after(vault, *table, cursor)),
                vault.text(), ALL, cursor.stamp, cursor.id));
        }
        return count
            + TRY(storage::sync::load_tombstones_after(db, vault, TRY(cursor_of_kind(db, vault, TOMBSTONES)), ALL))
                  .size();
    });
}

Result<OutboundChanges> read_outbound_changes(
    Storage& storage, VaultId const& vault, std::string_view device_id, size_t most_bytes)
{
    OutboundChanges changes = TRY(storage.read(
        vault, [&](Connection& db, ColumnCipher const& cipher) { return Reader(db, cipher, most_bytes).read(); }));
    changes.payload.vault_id = vault.text();
    changes.payload.origin_device_id = device_id;
    changes.payload.created_at_ms = storage.clock().now_ms();
    return changes;
}

void leave_what_teams_get(VbzPayload& payload)
{
    using storage::RecordKind;
    payload.sessions = {};
    payload.focus_blocks.clear();
    payload.work_actions.clear();
    payload.chat_threads.clear();
    payload.chat_messages.clear();
    payload.kg_entities.clear();
    payload.kg_relations.clear();
    std::erase_if(payload.decisions_and_notes, [](DecisionOrNote const& note) {
        return is_one_of(note.category, {CARRIED_FACT, CARRIED_PLAYBOOK, CARRIED_MEETING});
    });
    std::erase_if(payload.tombstones, [](SyncTombstoneRecord const& tombstone) {
        auto const kind = storage::record_kind_named(tombstone.entity_type);
        return kind != RecordKind::Decision && kind != RecordKind::Document && kind != RecordKind::Passage;
    });
}

Result<void> note_as_sent(Storage& storage, VaultId const& vault, std::vector<ReadPosition> const& positions)
{
    return storage.write(vault, [&](Connection& db) -> Result<void> {
        for (ReadPosition const& position : positions)
            TRY(storage::sync::upsert_outbound_cursor(
                db, vault, position.kind, position.last, storage.clock().now_ms()));
        return {};
    });
}

Result<void> read_again_from(Storage& storage, VaultId const& vault, std::string_view stamp)
{
    return storage.write(vault, [&](Connection& db) -> Result<void> {
        TRY(db.run("UPDATE sync_outbound_cursors SET last_exported_hlc = ?2, last_exported_row_id = '' "
                   "WHERE vault_id = ?1 AND last_exported_hlc >= ?2",
            vault.text(), stamp));
        return {};
    });
}

} // namespace vembra::sync
