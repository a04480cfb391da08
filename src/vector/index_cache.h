#pragma once

#include "base/background_job.h"
#include "base/lru_cache.h"
#include "base/secret_bytes.h"
#include "records/vault_id.h"
#include "vector/hnsw_index.h"

#include <atomic>
#include <compare>
#include <filesystem>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>

namespace vembra::vector {

struct SnapshotPlace;

// Vectors of different models or lengths can't be compared, so each has an index of its own.
struct IndexKey {
    VaultId vault;
    std::string model;
    size_t dims;

    auto operator<=>(IndexKey const&) const = default;
};

// What the table looked like when an index was made. While a connection's data version stays the same, nobody has
// written to the database; otherwise the rows that differ tell what to read again.
struct TableState {
    uint64_t connection = 0;
    int64_t data_version = 0;
    int64_t schema_version = 0; // a compacted database counts its rows anew and tells so by this

    struct RowStamp {
        int64_t created_at_ms;
        int64_t row_id;
        auto operator<=>(RowStamp const&) const = default;
    };
    std::vector<RowStamp> rows; // in order
};

struct CachedIndex {
    std::shared_ptr<TableState const> state;
    std::shared_ptr<HnswIndex const> index;
};

} // namespace vembra::vector

template <> struct std::hash<vembra::vector::IndexKey> {
    size_t operator()(vembra::vector::IndexKey const& key) const
    {
        return std::hash<std::string>()(key.vault.text() + '|' + key.model) + key.dims;
    }
};

namespace vembra::vector {

// The indexes that searches have needed, the least recently used forgotten first. Graphs are made on a thread of their
// own, while searches go on without them, and kept on disk for the next start.
class HnswIndexCache {
public:
    // Without a cache folder nothing is kept on disk.
    HnswIndexCache(std::optional<std::filesystem::path> cache_folder, std::filesystem::path vaults_folder);

    std::optional<CachedIndex> find(IndexKey const&);
    // What the last run of a program has left on disk, as the table was then; an empty index when that is of no use.
    CachedIndex load(IndexKey const&, int64_t schema_version, SecretBytes const* vault_key) const;
    // Keeps nothing when a vault has been invalidated since invalidations() gave this number: it may be the index's
    // own.
    void put(IndexKey const&, CachedIndex, uint64_t invalidations);
    // Also ends the making of a graph for this vault, so that nothing of it is written afterwards.
    void invalidate_vault_indexes(VaultId const&);
    void remove_vault_index_snapshots(VaultId const&); // the same, and nothing stays on disk
    uint64_t invalidations() const { return m_invalidations; }

    // Starts to make the graph of a cached index if that pays and no other graph is being made. The key seals what is
    // kept on disk; without a key nothing is.
    void improve(IndexKey const&, SecretBytes const* vault_key);
    void wait_until_idle() { m_linking.wait(); }

private:
    void link(IndexKey const&, SecretBytes const* vault_key, std::stop_token);
    void use_graph(IndexKey const&, LinkedRows const&);
    std::optional<SnapshotPlace> place_of(IndexKey const&, int64_t schema_version) const;

    std::optional<std::filesystem::path> const m_cache_folder;
    std::filesystem::path const m_vaults_folder;

    std::mutex m_mutex;
    LruCache<IndexKey, CachedIndex> m_indexes;
    std::atomic<uint64_t> m_invalidations = 0;
    VaultId m_linked_vault; // the last one whose graph was made or is being made
    int64_t m_next_clearance_ns = 0; // when a graph is made anew only because rows were deleted
    BackgroundJob m_linking;
};

} // namespace vembra::vector
