#include "storage/search/vector_search.h"

#include "base/log.h"
#include "base/time.h"

#include <algorithm>
#include <iterator>

namespace vembra::storage {

using vector::CachedIndex;
using vector::HnswIndex;
using vector::IndexKey;
using vector::TableState;

using RowStamps = std::vector<TableState::RowStamp>;

// An index of the table alone answers this, so that a look for changes doesn't read the rows.
static Result<RowStamps> read_row_stamps(Connection& db, VaultId const& vault)
{
    RowStamps stamps;
    TRY(db.each(
        "SELECT created_at_ms, rowid FROM session_embeddings_int8 WHERE vault_id = ?1 "
        "ORDER BY created_at_ms, rowid",
        [&](Row const& row) {
            stamps.push_back({row.integer(0), row.integer(1)});
        },
        vault.text()));
    return stamps;
}

static RowStamps difference(RowStamps const& from, RowStamps const& without)
{
    RowStamps result;
    std::ranges::set_difference(from, without, std::back_inserter(result));
    return result;
}

// Those of any length when the key names none.
static Result<std::vector<HnswIndex::NewRow>> read_rows(Connection& db, IndexKey const& key, RowStamps const& wanted)
{
    std::vector<HnswIndex::NewRow> rows;
    if (wanted.empty())
        return rows;
    TRY(db.each(
        "SELECT rowid, created_at_ms, target_id, target_kind, project_name, git_branch, app_name, app_category, "
        "start_time, vec_int8 FROM session_embeddings_int8 "
        "WHERE vault_id = ?1 AND created_at_ms >= ?2 AND model_name = ?3",
        [&](Row const& row) {
            ByteView const vector = row.blob(9);
            TableState::RowStamp const stamp {row.integer(1), row.integer(0)};
            if (vector.empty() || (key.dims && vector.size() != key.dims) || !std::ranges::binary_search(wanted, stamp))
                return;
            rows.push_back({std::make_shared<vector::SessionEmbeddingRow const>(vector::SessionEmbeddingRow {
                                .row_id = stamp.row_id,
                                .created_at_ms = stamp.created_at_ms,
                                .target_id = row.get<std::string>(2),
                                .target_kind = records::parse_embedding_target_kind(row.text(3)),
                                .project_name = row.get<std::optional<std::string>>(4),
                                .git_branch = row.get<std::optional<std::string>>(5),
                                .app_name = row.get<std::string>(6),
                                .app_category = records::parse_app_category(row.text(7)),
                                .start_time = row.integer(8),
                            }),
                {vector.begin(), vector.end()}});
        },
        key.vault.text(), wanted.front().created_at_ms, key.model));
    return rows;
}

// The index that the cache holds, brought up to date with what was written since.
static Result<std::shared_ptr<HnswIndex const>> current_index(Connection& db, vector::HnswIndexCache& cache,
    IndexKey const& key, SecretBytes const* vault_key, uint64_t invalidations)
{
    TableState state {.connection = db.number(), .data_version = TRY(db.one<int64_t>("PRAGMA data_version"))};
    std::optional<CachedIndex> cached = cache.find(key);
    bool const same_connection = cached && cached->state->connection == state.connection;
    if (same_connection && cached->state->data_version == state.data_version)
        return cached->index;

    state.schema_version = TRY(db.one<int64_t>("PRAGMA schema_version"));
    state.rows = TRY(read_row_stamps(db, key.vault));
    if (!same_connection || cached->state->schema_version != state.schema_version)
        cached = cache.load(key, state.schema_version, vault_key);

    std::vector<int64_t> gone;
    for (TableState::RowStamp const& stamp : difference(cached->state->rows, state.rows))
        gone.push_back(stamp.row_id);
    std::vector<HnswIndex::NewRow> const added = TRY(read_rows(db, key, difference(state.rows, cached->state->rows)));
    if (!gone.empty() || !added.empty())
        cached->index = std::make_shared<HnswIndex>(cached->index->with_changes(std::move(gone), added));
    cached->state = std::make_shared<TableState>(std::move(state));
    cache.put(key, *cached, invalidations);
    return cached->index;
}

// Nothing is near to an empty question, so the newest rows answer it.
static Result<std::vector<HnswIndex::Hit>> newest_rows(
    Connection& db, IndexKey const& key, size_t count, HnswIndex::Accept const& accept)
{
    std::vector<HnswIndex::Hit> hits;
    for (HnswIndex::NewRow const& read : TRY(read_rows(db, key, TRY(read_row_stamps(db, key.vault))))) {
        if (!accept || accept(*read.row))
            hits.push_back({read.row, 0});
    }
    std::ranges::stable_sort(hits, std::greater(), [](HnswIndex::Hit const& hit) { return hit.row->start_time; });
    hits.resize(std::min(count, hits.size()));
    return hits;
}

// What the user sees is read afresh, so that an index needn't hold all summaries. A row that has just gone is left out.
static Result<std::vector<SessionEmbeddingHit>> load_hits(
    Connection& db, ColumnCipher const& cipher, std::vector<HnswIndex::Hit> const& found)
{
    std::vector<SessionEmbeddingHit> hits;
    for (HnswIndex::Hit const& hit : found) {
        TRY(db.each(
            "SELECT summary_text, project_name, git_branch, app_name, app_category, start_time, duration_seconds, "
            "length(vec_int8) FROM session_embeddings_int8 WHERE target_id = ?1 AND target_kind = ?2 AND vault_id = ?3",
            [&](Row const& row) -> Result<void> {
                auto summary = cipher.open(hit.row->target_id, row.text(0));
                if (!summary && summary.error().code == ErrorCode::Unreadable)
                    return {}; // one damaged row must not keep all others from being found
                hits.push_back({
                    .target_id = hit.row->target_id,
                    .target_kind = hit.row->target_kind,
                    .score = hit.score,
                    .summary_text = TRY(std::move(summary)),
                    .project_name = row.get<std::optional<std::string>>(1),
                    .git_branch = row.get<std::optional<std::string>>(2),
                    .app_name = row.get<std::string>(3),
                    .app_category = records::parse_app_category(row.text(4)),
                    .start_time = row.integer(5),
                    .duration_seconds = row.integer(6),
                    .dims = size_t(row.integer(7)),
                });
                return {};
            },
            hit.row->target_id, name_of(hit.row->target_kind), cipher.vault().text()));
    }
    return hits;
}

Result<std::vector<SessionEmbeddingHit>> search_vectors_int8(Storage& storage, VaultId const& vault,
    std::string_view model_name, vector::Int8View query, size_t count, HnswIndex::Accept const& accept)
{
    constexpr size_t MOST_HITS = 100;
    constexpr std::string_view LOG_TARGET = "vembra_core::vector";
    count = std::min(count, MOST_HITS);
    if (count == 0)
        return {};
    vector::HnswIndexCache& cache = storage.vector_indexes();
    IndexKey const key {vault, std::string(model_name), query.size()};
    uint64_t const invalidations = cache.invalidations(); // before the vault is found open
    return storage.read(
        vault, [&](Connection& db, ColumnCipher const& cipher) -> Result<std::vector<SessionEmbeddingHit>> {
            if (query.empty())
                return load_hits(db, cipher, TRY(newest_rows(db, key, count, accept)));
            auto const now_us = [] { return system_clock().monotonic_ns() / 1000; };
            int64_t const start = now_us();
            // Nothing of a vault that lives in memory reaches the disk.
            SecretBytes const* const vault_key = db.is_on_disk() ? &cipher.key() : nullptr;
            std::shared_ptr<HnswIndex const> const index = TRY(current_index(db, cache, key, vault_key, invalidations));
            int64_t const searching = now_us();
            std::vector<HnswIndex::Hit> const found = index->search(query, count, accept);
            int64_t const decrypting = now_us();
            std::vector<SessionEmbeddingHit> hits = TRY(load_hits(db, cipher, found));
            log::debug(LOG_TARGET,
                "HNSW/Int8 vector index search vault_id={} dims={} entries={} uses_hnsw={} disk_cache_hit={} "
                "fingerprint_us={} hnsw_search_us={} decrypt_us={} total_us={}",
                vault.text(), query.size(), index->size(), index->has_graph(), index->is_from_disk(), searching - start,
                decrypting - searching, now_us() - decrypting, now_us() - start);
            cache.improve(key, vault_key);
            return hits;
        });
}

} // namespace vembra::storage
