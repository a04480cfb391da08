#include "vector/hnsw_index.h"

#include "vector/hnsw_builder.h"

#include <algorithm>
#include <tuple>
#include <unordered_set>

namespace vembra::vector {

HnswIndex::HnswIndex(size_t dims)
    : m_linked(std::make_shared<LinkedRows>())
    , m_loose(dims)
{
}

HnswIndex::HnswIndex(LinkedRows linked)
    : m_linked(std::make_shared<LinkedRows>(std::move(linked)))
    , m_loose(m_linked->graph->vectors().dims())
{
}

size_t HnswIndex::size() const
{
    return m_linked->rows.size() - m_linked->gone + m_loose_rows.size();
}

static bool takes(HnswIndex::Accept const& accept, RowPointer const& row)
{
    return row && (!accept || accept(*row));
}

std::vector<HnswIndex::Hit> HnswIndex::search(Int8View query, size_t count, Accept const& accept) const
{
    if (query.size() != dims() || count == 0)
        return {};
    std::vector<Found> found = search_graph(query, count, accept);
    VectorTable const wanted(query.size(), query);
    for (size_t i = 0; i < m_loose_rows.size(); ++i) {
        if (takes(accept, m_loose_rows[i]))
            found.push_back({m_loose.score(i, wanted, 0), &m_loose_rows[i]});
    }

    count = std::min(count, found.size());
    auto const before = [](Found const& a, Found const& b) {
        if (a.score != b.score)
            return a.score > b.score;
        return std::tie((*b.row)->start_time, (*a.row)->target_id)
            < std::tie((*a.row)->start_time, (*b.row)->target_id);
    };
    std::ranges::partial_sort(found, found.begin() + ptrdiff_t(count), before);
    std::vector<Hit> hits;
    for (size_t i = 0; i < count; ++i)
        hits.push_back({*found[i].row, found[i].score});
    return hits;
}

// Rows that aren't accepted still lead the way, so a filter needs more candidates; where even many of them hold too few
// rows, all are compared.
std::vector<HnswIndex::Found> HnswIndex::search_graph(Int8View values, size_t count, Accept const& accept) const
{
    if (!has_graph())
        return {};
    HnswGraph const& graph = *m_linked->graph;
    std::vector<RowPointer> const& rows = m_linked->rows;
    HnswGraph::Query const query(values);
    std::vector<Near> const starts = graph.descend(query);
    size_t const candidates = std::max(HnswGraph::EF_SEARCH, (accept ? 4 : 2) * count);

    std::vector<Found> found;
    for (size_t ef : {candidates, 8 * candidates}) {
        found.clear();
        for (Near const& near : graph.search_layer(query, starts, ef, 0)) {
            if (found.size() < count && takes(accept, rows[near.node]))
                found.push_back({near.score, &rows[near.node]});
        }
        if (found.size() == count)
            return found;
    }
    found.clear();
    for (uint32_t node = 0; node < rows.size(); ++node) {
        if (takes(accept, rows[node]))
            found.push_back({graph.score(query, node), &rows[node]});
    }
    return found;
}

HnswIndex HnswIndex::with_changes(std::vector<int64_t> gone_row_ids, std::vector<NewRow> const& added) const
{
    std::ranges::sort(gone_row_ids);
    auto const is_gone = [&](RowPointer const& row) { return std::ranges::binary_search(gone_row_ids, row->row_id); };
    HnswIndex result(dims());

    result.m_linked = m_linked;
    if (!gone_row_ids.empty()) {
        auto linked = std::make_shared<LinkedRows>(*m_linked);
        for (RowPointer& row : linked->rows) {
            if (row && is_gone(row)) {
                row.reset();
                ++linked->gone;
            }
        }
        result.m_linked = std::move(linked);
    }

    result.m_loose.reserve(m_loose.size() + added.size());
    auto const add = [&](RowPointer const& row, Int8View vector) {
        result.m_loose.add(vector);
        result.m_loose_rows.push_back(row);
    };
    for (size_t i = 0; i < m_loose_rows.size(); ++i) {
        if (!is_gone(m_loose_rows[i]))
            add(m_loose_rows[i], m_loose[i]);
    }
    for (NewRow const& row : added)
        add(row.row, row.vector);
    return result;
}

bool HnswIndex::wants_linking(size_t fewest) const
{
    constexpr size_t FEWEST_LOOSE = 64;
    size_t const nodes = m_linked->rows.size();
    return m_loose_rows.size() >= (nodes ? std::max(FEWEST_LOOSE, nodes / 16) : fewest);
}

std::optional<LinkedRows> HnswIndex::link(std::stop_token stop) const
{
    // Where many nodes have lost their row, a new graph is better than one with so many gaps to close.
    std::vector<RowPointer> const& rows = m_linked->rows;
    bool const extend = has_graph() && m_linked->gone <= rows.size() / 4;
    HnswBuilder builder(extend ? *m_linked->graph : HnswGraph(dims()), size());
    LinkedRows made;
    if (extend) {
        std::vector<bool> gone;
        for (RowPointer const& row : rows) {
            gone.push_back(!row);
            if (row)
                made.rows.push_back(row);
        }
        if (m_linked->gone)
            builder.remove(gone);
    }
    auto const insert = [&](RowPointer const& row, Int8View vector) {
        if (row && !stop.stop_requested()) {
            builder.insert(vector);
            made.rows.push_back(row);
        }
    };
    for (uint32_t node = 0; node < rows.size() && !extend; ++node)
        insert(rows[node], m_linked->graph->vectors()[node]);
    for (size_t i = 0; i < m_loose_rows.size(); ++i)
        insert(m_loose_rows[i], m_loose[i]);
    if (stop.stop_requested())
        return std::nullopt;
    made.graph = std::make_shared<HnswGraph>(std::move(builder).finish());
    return made;
}

HnswIndex HnswIndex::linked_by(LinkedRows made) const
{
    std::unordered_set<RowPointer> left(m_loose_rows.begin(), m_loose_rows.end());
    left.insert(m_linked->rows.begin(), m_linked->rows.end());
    for (RowPointer& row : made.rows) {
        if (row && !left.erase(row)) {
            row.reset();
            ++made.gone;
        }
    }
    HnswIndex result(std::move(made));
    auto const keep_loose = [&](RowPointer const& row, Int8View vector) {
        if (row && left.contains(row)) {
            result.m_loose.add(vector);
            result.m_loose_rows.push_back(row);
        }
    };
    for (uint32_t node = 0; node < m_linked->rows.size(); ++node)
        keep_loose(m_linked->rows[node], m_linked->graph->vectors()[node]);
    for (size_t i = 0; i < m_loose_rows.size(); ++i)
        keep_loose(m_loose_rows[i], m_loose[i]);
    return result;
}

} // namespace vembra::vector
