#include "sync/outdated.h"

#include "base/lists.h"
#include "records/record.h"
#include "storage/storage.h"
#include "storage/sync/merge.h"
#include "sync/kept_here.h"

#include <fmt/format.h>
#include <map>
#include <set>

namespace vembra::sync {

namespace crdt = storage::sync::crdt;
using namespace records;
using storage::Connection;
using storage::Row;

namespace {

struct Told {
    std::string id;
    std::string stamp;
    std::vector<std::string> parents = {};
};
using Stamps = std::map<std::string, std::string>; // by identifier

class Comparing {
public:
    Comparing(Connection& db, VaultId const& vault, KeptHere const& kept_here, int64_t now_ms)
        : m_db(db)
        , m_vault(vault)
        , m_kept_here(kept_here)
        , m_now_ms(now_ms)
    {
    }
    Result<bool> run(VbzPayload&);

private:
    template <typename T> Result<std::set<std::string>> compare(std::vector<T>& records); // gives what is gone
    Result<void> compare_decisions(std::vector<DecisionOrNote>&);
    Result<std::set<std::string>> outdated(RecordTable const&, std::vector<Told> const&);
    Result<Stamps> stored(RecordTable const&, std::vector<Told> const&);
    Result<Stamps> deletions(std::vector<Told> const&);

    Connection& m_db;
    VaultId const& m_vault;
    KeptHere const& m_kept_here;
    int64_t const m_now_ms;
    bool m_has_outdated = false;
};

Result<Stamps> Comparing::stored(RecordTable const& table, std::vector<Told> const& told)
{
    std::string const stamp = table.table == KgEntity::record().table // travels without one
        ? "printf('%012x:0000:', updated_at_ms)"
        : fmt::format("COALESCE({}, '')", table.stamp->column);
    std::string const sql = fmt::format(
        "SELECT {0} FROM {1} WHERE {2} = ?1 AND +vault_id = ?2", stamp, table.table, table.fields[0].column);
    Stamps stamps;
    for (Told const& record : told) {
        if (auto known = TRY(m_db.first<std::string>(sql, record.id, m_vault.text())))
            stamps.emplace(record.id, std::move(*known));
    }
    return stamps;
}

Result<Stamps> Comparing::deletions(std::vector<Told> const& told)
{
    std::set<std::string> ids;
    for (Told const& record : told) {
        ids.insert(record.id);
        ids.insert(record.parents.begin(), record.parents.end());
    }
    Stamps stamps;
    for (SyncTombstoneRecord const& tombstone :
        TRY(storage::sync::load_tombstones_by_entity_ids(m_db, m_vault, {ids.begin(), ids.end()}))) {
        if (m_kept_here.has(tombstone.hlc_timestamp))
            continue;
        std::string& last = stamps[tombstone.entity_id];
        if (!protocol::is_far_future(tombstone.hlc_timestamp, m_now_ms))
            last = std::max(last, tombstone.hlc_timestamp);
    }
    return stamps;
}

Result<std::set<std::string>> Comparing::outdated(RecordTable const& table, std::vector<Told> const& told)
{
    Stamps const here = TRY(stored(table, told));
    Stamps const deleted = TRY(deletions(told));
    std::set<std::string> found;
    for (Told const& record : told) {
        auto const covers = [&](std::string const& id) {
            auto const deletion = deleted.find(id);
            return deletion != deleted.end() && !deletion->second.empty() && deletion->second >= record.stamp;
        };
        auto const known = here.find(record.id);
        bool const is_here = known != here.end() && known->second == record.stamp;
        bool const is_deleted = covers(record.id) || std::ranges::any_of(record.parents, covers);
        // What is neither here nor was deleted is lost here, and the others may still need it.
        bool const is_replaced = known != here.end() && known->second > record.stamp && !m_kept_here.has(known->second);
        if (!is_here && (is_deleted || is_replaced))
            found.insert(record.id);
    }
    m_has_outdated |= !found.empty();
    return found;
}

template <typename T> Result<std::set<std::string>> Comparing::compare(std::vector<T>& records)
{
    std::vector<Told> told;
    for (T const& record : records) {
        crdt::Version const version = crdt::version_of(record);
        told.push_back({version.id, version.stamp.value_or(""), crdt::parents_of(record)});
    }
    std::set<std::string> gone = TRY(outdated(T::record(), told));
    std::erase_if(records, [&](T const& record) { return gone.contains(crdt::version_of(record).id); });
    return gone;
}

// Other records travel among them, under their own identifiers behind a colon.
Result<void> Comparing::compare_decisions(std::vector<DecisionOrNote>& decisions)
{
    struct Kind {
        std::string_view category;
        RecordTable const& table;
    };
    Kind const kinds[] = {{CARRIED_FACT, SemanticFactRecord::record()},
        {CARRIED_PLAYBOOK, ProceduralMemoryRecord::record()}, {CARRIED_MEETING, MeetingRecord::record()},
        {"", DecisionOrNote::record()}};
    auto const kind_of = [&](DecisionOrNote const& decision) {
        auto const* const found = std::ranges::find(kinds, decision.category, &Kind::category);
        return found == std::end(kinds) ? std::end(kinds) - 1 : found;
    };
    for (Kind const& kind : kinds) {
        auto const id_of = [&](DecisionOrNote const& decision) {
            return kind.category.empty() ? decision.id : decision.id.substr(decision.id.find(':') + 1);
        };
        std::vector<Told> told;
        for (DecisionOrNote const& decision : decisions) {
            if (kind_of(decision) == &kind)
                told.push_back({id_of(decision), decision.updated_at_hlc.value_or("")});
        }
        auto const gone = TRY(outdated(kind.table, told));
        std::erase_if(decisions, [&](DecisionOrNote const& decision) {
            return kind_of(decision) == &kind && gone.contains(id_of(decision));
        });
    }
    return {};
}

Result<bool> Comparing::run(VbzPayload& payload)
{
    auto sessions = TRY(decode_columnar_sessions(payload.sessions, payload.dictionary, m_vault.text()));
    TRY(compare(sessions));
    SessionDictionary dictionary;
    payload.sessions = encode_columnar_sessions(sessions, dictionary);
    payload.dictionary = dictionary.texts();
    TRY(compare(payload.focus_blocks));
    TRY(compare(payload.document_artifacts));
    TRY(compare(payload.work_actions));
    TRY(compare(payload.chat_threads));
    TRY(compare(payload.chat_messages));
    TRY(compare(payload.kg_entities));
    // Who hasn't read the file yet may have an earlier version from elsewhere, which this one has replaced.
    std::set<std::string> const relations = TRY(compare(payload.kg_relations));
    for (SyncTombstoneRecord& tombstone :
        TRY(storage::sync::load_tombstones_by_entity_ids(m_db, m_vault, {relations.begin(), relations.end()})))
        payload.tombstones.push_back(std::move(tombstone));
    m_has_outdated |= storage::sync::take_names_out(payload.tombstones); // also those of earlier versions
    TRY(compare_decisions(payload.decisions_and_notes));
    TRY(compare(payload.document_chunks));
    return m_has_outdated;
}

} // namespace

Result<bool> leave_out_outdated(storage::Storage& storage, VaultId const& vault, VbzPayload& payload)
{
    return storage.read(vault, [&](Connection& db) -> Result<bool> {
        KeptHere const kept_here = TRY(KeptHere::load(db, vault));
        return Comparing(db, vault, kept_here, storage.clock().now_ms()).run(payload);
    });
}

} // namespace vembra::sync
