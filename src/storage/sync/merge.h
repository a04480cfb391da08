#pragma once

#include "records/chat.h"
#include "records/documents.h"
#include "records/graph.h"
#include "records/record.h"
#include "storage/sync/tombstones.h"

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
};

// What goes when this one does, although no tombstone names it.
inline std::string const* parent_of(records::DocumentChunkV2 const& chunk)
{
    return &chunk.artifact_id;
}
inline std::string const* parent_of(records::ChatMessage const& message)
{
    return &message.thread_id;
}
template <typename T> std::string const* parent_of(T const&)
{
    return nullptr;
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
        std::string const* const parent = parent_of(record);
        return apply_inbound_tombstone(version.id, version.stamp, tombstones, now_ms)
            || (parent && apply_inbound_tombstone(*parent, version.stamp, tombstones, now_ms));
    };
    for (T const& record : remote) {
        Version const version = version_of(record);
        auto const known = stored.find(version.id);
        if (is_deleted(record, version)) {
            // What was stored again since its deletion stays.
            if (known != stored.end() && is_deleted(*known->second, version_of(*known->second)))
                plan.deletions.push_back(version.id);
            continue;
        }
        if (known == stored.end()
            || (*known->second != record && !local_wins(version_of(*known->second), version, now_ms)))
            plan.upserts.push_back(record);
    }
    return plan;
}

} // namespace vembra::storage::sync::crdt
