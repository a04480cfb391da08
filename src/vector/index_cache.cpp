#include "vector/index_cache.h"

#include "base/time.h"
#include "vector/hnsw_snapshot.h"

#include <algorithm>

namespace vembra::vector {

constexpr size_t MOST_INDEXES = 32;
constexpr int64_t DELETED_ROWS_STAY_NS = 10 * MINUTE_MS * 1'000'000;

// Below this, comparing all vectors is quicker than loading a graph. Team spaces keep theirs in any case.
static size_t fewest_linked_rows(VaultId const& vault)
{
    return vault.is_space() ? 1 : 64;
}

HnswIndexCache::HnswIndexCache(std::optional<std::filesystem::path> cache_folder, std::filesystem::path vaults_folder)
    : m_cache_folder(std::move(cache_folder))
    , m_vaults_folder(std::move(vaults_folder))
    , m_indexes(MOST_INDEXES)
{
}

std::optional<CachedIndex> HnswIndexCache::find(IndexKey const& key)
{
    std::lock_guard const lock(m_mutex);
    CachedIndex const* found = m_indexes.get(key);
    return found ? std::optional(*found) : std::nullopt;
}

void HnswIndexCache::put(IndexKey const& key, CachedIndex index, uint64_t invalidations)
{
    std::lock_guard const lock(m_mutex);
    if (invalidations == m_invalidations)
        m_indexes.put(key, std::move(index));
}

void HnswIndexCache::invalidate_vault_indexes(VaultId const& vault)
{
    std::unique_lock lock(m_mutex);
    ++m_invalidations;
    m_indexes.remove_if([&](IndexKey const& key) { return key.vault == vault; });
    bool const may_be_linking = m_linked_vault == vault;
    lock.unlock();
    if (may_be_linking)
        m_linking.stop();
}

void HnswIndexCache::remove_vault_index_snapshots(VaultId const& vault)
{
    invalidate_vault_indexes(vault);
    if (m_cache_folder)
        remove_snapshots(vault, *m_cache_folder, m_vaults_folder);
}

void HnswIndexCache::improve(IndexKey const& key, SecretBytes const* vault_key)
{
    std::lock_guard const lock(m_mutex);
    CachedIndex const* cached = m_indexes.get(key);
    if (!cached)
        return;
    // What the user has deleted shall not stay on the disk, but not every edited document is worth writing it all.
    int64_t const now_ns = system_clock().monotonic_ns();
    bool const is_overdue = cached->index->holds_deleted_rows() && now_ns >= m_next_clearance_ns;
    if (!is_overdue && !cached->index->wants_linking(fewest_linked_rows(key.vault)))
        return;
    auto const own_key = vault_key ? std::make_shared<SecretBytes>(vault_key->copy()) : nullptr;
    if (m_linking.start([this, key, own_key](std::stop_token stop) { link(key, own_key.get(), stop); })) {
        m_linked_vault = key.vault;
        m_next_clearance_ns = now_ns + DELETED_ROWS_STAY_NS;
    }
}

std::optional<SnapshotPlace> HnswIndexCache::place_of(IndexKey const& key, int64_t schema_version) const
{
    if (!m_cache_folder)
        return std::nullopt;
    return SnapshotPlace(key.vault, key.dims, key.model, schema_version, *m_cache_folder, m_vaults_folder);
}

CachedIndex HnswIndexCache::load(IndexKey const& key, int64_t schema_version, SecretBytes const* vault_key) const
{
    TableState state;
    std::optional<SnapshotPlace> const place = vault_key ? place_of(key, schema_version) : std::nullopt;
    std::optional<LinkedRows> linked = place ? load_snapshot(*place, *vault_key) : std::nullopt;
    if (!linked)
        return {std::make_shared<TableState>(), std::make_shared<HnswIndex>(key.dims)};
    for (RowPointer const& row : linked->rows) {
        if (row)
            state.rows.push_back({row->created_at_ms, row->row_id});
    }
    std::ranges::sort(state.rows);
    return {std::make_shared<TableState>(std::move(state)), std::make_shared<HnswIndex>(std::move(*linked))};
}

void HnswIndexCache::link(IndexKey const& key, SecretBytes const* vault_key, std::stop_token stop)
{
    std::optional<CachedIndex> const cached = find(key);
    std::optional<LinkedRows> const made = cached ? cached->index->link(stop) : std::nullopt;
    if (!made)
        return;
    use_graph(key, *made);
    std::optional<SnapshotPlace> const place = vault_key ? place_of(key, cached->state->schema_version) : std::nullopt;
    // A graph that can't be kept is made again by the next start.
    if (place && !stop.stop_requested())
        (void)save_snapshot(*place, *made, *vault_key);
}

// Rows may have come and gone while the graph was made.
void HnswIndexCache::use_graph(IndexKey const& key, LinkedRows const& made)
{
    while (std::optional<CachedIndex> const cached = find(key)) {
        auto linked = std::make_shared<HnswIndex const>(cached->index->linked_by(made));
        std::lock_guard const lock(m_mutex);
        CachedIndex* const now = m_indexes.get(key);
        if (now && now->index == cached->index) {
            now->index = std::move(linked);
            return;
        }
    }
}

} // namespace vembra::vector
