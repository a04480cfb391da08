#pragma once

#include "records/activity.h"
#include "records/chat.h"
#include "records/documents.h"
#include "records/graph.h"
#include "records/record.h"
#include "storage/databases/record_rows.h"
#include "storage/sync/tombstones.h"

#include <algorithm>
#include <map>

// Which of two copies of a record stays when another device or an archive brings one. The later write wins; clocks that
// are far ahead don't.
namespace vembra::storage::sync::crdt {

struct Version {
    std::string id;
    std::optional<std::string> stamp;
    std::optional<std::string> device; // decides between equal stamps, where a record names it
};
Version version_of(records::RecordTable const&, void const* record);
template <typename T> Version version_of(T const& record)
{
    return version_of(T::record(), &record);
}
// Entities travel without a stamp, so the time of their last change stands for it. Equal times are settled by the
// content, on every device alike.
template <> Version version_of(records::KgEntity const&);

bool local_wins(Version const& local, Version const& remote, int64_t now_ms);

template <typename T> struct MergePlan {
    std::vector<T> upserts;
    std::vector<std::string> deletions;
    std::vector<Version> refused; // they were deleted since
};

// With which of them a record goes, although no tombstone names it.
inline std::vector<std::string> parents_of(records::DocumentChunkV2 const& chunk)
{
    return {chunk.artifact_id};
}
inline std::vector<std::string> parents_of(records::ChatMessage const& message)
{
    return {message.thread_id};
}
inline std::vector<std::string> parents_of(records::WorkAction const& action)
{
    return {action.session_id.value_or("")};
}
inline std::vector<std::string> parents_of(records::KgRelation const& relation)
{
    return {relation.source_id, relation.target_id, relation.origin_artifact_id.value_or("")};
}
// What stands in the graph for a decision or a meeting has its name: "decision:3fa9".
inline std::vector<std::string> parents_of(records::KgEntity const& entity)
{
    return {entity.entity_id.substr(entity.entity_id.find(':') + 1)};
}
template <typename T> std::vector<std::string> parents_of(T const&)
{
    return {};
}

// `local` are the stored records of the same identifiers.
template <typename T>
MergePlan<T> merge_records(std::vector<T> const& local, std::vector<T> const& remote,
    std::span<SyncTombstoneRecord const> tombstones, int64_t now_ms)
{
    std::map<std::string, T const*> stored;
    for (T const& record : local)
        stored.insert_or_assign(version_of(record).id, &record);

    MergePlan<T> plan;
    auto const is_deleted = [&](T const& record, Version const& version) {
        auto const covers = [&](std::string const& id) {
            return apply_inbound_tombstone(id, version.stamp, tombstones, now_ms);
        };
        return covers(version.id) || std::ranges::any_of(parents_of(record), covers);
    };
    for (T const& record : remote) {
        Version const version = version_of(record);
        auto const known = stored.find(version.id);
        if (is_deleted(record, version)) {
            plan.refused.push_back(version);
            // What was stored again since its deletion stays. An earlier version that nobody deleted doesn't: where
            // this one came in time it took that one's place, and went.
            if (known != stored.end()) {
                Version const here = version_of(*known->second);
                if (is_deleted(*known->second, here) || (here.stamp && version.stamp && *here.stamp < *version.stamp))
                    plan.deletions.push_back(version.id);
            }
            continue;
        }
        if (known == stored.end()
            || (*known->second != record && !local_wins(version_of(*known->second), version, now_ms)))
            plan.upserts.push_back(record);
    }
    return plan;
}

// Gives the stored row all that the record says. Where records are written otherwise, some columns keep what they had.
Result<void> overwrite(Connection&, records::RecordTable const&, RecordRow const&);

} // namespace vembra::storage::sync::crdt
