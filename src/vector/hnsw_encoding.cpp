// A graph as bytes: "VBHNSW01", the header, the nodes one after the other, and the digest of all that. Numbers are
// little-endian.
#include "crypto/hash.h"
#include "vector/hnsw_snapshot.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <fmt/format.h>
#include <optional>

static_assert(std::endian::native == std::endian::little, "numbers are copied as they stand in memory");

namespace vembra::vector {

static constexpr std::string_view MAGIC = "VBHNSW01";
static constexpr uint64_t NO_ENTRY_POINT = UINT64_MAX;
static constexpr size_t MAX_DIMS = 4096;
static constexpr size_t MAX_NODES = 2'000'000;
static constexpr size_t MAX_LEVEL = 32;
static constexpr size_t MAX_ROW = 4096;

static constexpr std::array<uint32_t, 4> PARAMETERS = {
    HnswGraph::MOST_NEIGHBOURS, HnswGraph::MOST_NEIGHBOURS_BELOW, HnswGraph::EF_CONSTRUCTION, HnswGraph::EF_SEARCH};

template <typename Number> static void append(Bytes& bytes, Number number)
{
    auto const* start = reinterpret_cast<uint8_t const*>(&number);
    bytes.insert(bytes.end(), start, start + sizeof(number));
}

static void append(Bytes& bytes, std::optional<std::string_view> text)
{
    append(bytes, uint32_t(text ? text->size() + 1 : 0));
    if (text)
        bytes.insert(bytes.end(), text->begin(), text->end());
}

// Nothing for a row that is gone, or so large that it is better read from its table.
static Bytes encode_row(SessionEmbeddingRow const* row)
{
    Bytes bytes;
    if (!row)
        return bytes;
    for (int64_t number : {row->row_id, row->created_at_ms, row->start_time})
        append(bytes, number);
    append(bytes, uint32_t(row->target_kind));
    append(bytes, uint32_t(row->app_category));
    append(bytes, std::optional<std::string_view>(row->target_id));
    append(bytes, std::optional<std::string_view>(row->app_name));
    append(bytes, std::optional<std::string_view>(row->project_name));
    append(bytes, std::optional<std::string_view>(row->git_branch));
    return bytes.size() <= MAX_ROW ? bytes : Bytes();
}

Bytes encode_graph(LinkedRows const& linked)
{
    HnswGraph const& graph = *linked.graph;
    VectorTable const& vectors = graph.vectors();
    Bytes bytes(MAGIC.begin(), MAGIC.end());
    bytes.reserve(graph.node_count() * (vectors.dims() + 200));
    append(bytes, uint32_t(vectors.dims()));
    for (uint32_t parameter : PARAMETERS)
        append(bytes, parameter);
    append(bytes, uint64_t(graph.node_count()));
    append(bytes, uint32_t(graph.max_level()));
    append(bytes, graph.node_count() ? uint64_t(graph.entry_point()) : NO_ENTRY_POINT);

    for (uint32_t node = 0; node < graph.node_count(); ++node) {
        Bytes const row = encode_row(linked.rows[node].get());
        append(bytes, uint32_t(row.size()));
        bytes.insert(bytes.end(), row.begin(), row.end());
        append(bytes, uint32_t(graph.level(node)));
        std::ranges::copy(vectors[node], std::back_inserter(bytes));
        for (size_t layer = 0; layer <= graph.level(node); ++layer) {
            append(bytes, uint32_t(graph.neighbours(node, layer).size()));
            for (uint32_t neighbour : graph.neighbours(node, layer))
                append(bytes, neighbour);
        }
    }
    crypto::Digest const digest = crypto::blake3(bytes);
    bytes.insert(bytes.end(), digest.begin(), digest.end());
    return bytes;
}

namespace {

class Reader {
public:
    explicit Reader(ByteView bytes)
        : m_rest(bytes)
    {
    }
    size_t left() const { return m_rest.size(); }
    Result<ByteView> bytes(size_t count, std::string_view what)
    {
        if (count > m_rest.size())
            return fail(ErrorCode::Unreadable, fmt::format("Unexpected EOF reading {}", what));
        ByteView const taken = m_rest.first(count);
        m_rest = m_rest.subspan(count);
        return taken;
    }
    template <typename Number> Result<Number> number()
    {
        ByteView const taken = TRY(bytes(sizeof(Number), sizeof(Number) == 4 ? "u32" : "u64"));
        Number value;
        std::memcpy(&value, taken.data(), sizeof(value));
        return value;
    }
    // A damaged number must neither ask for all memory nor point outside.
    template <typename Number> Result<size_t> limited(size_t most, std::string_view what)
    {
        Number const value = TRY(number<Number>());
        if (value > most)
            return fail(ErrorCode::Unreadable, fmt::format("HNSW snapshot {} ({}) exceeds {}", what, value, most));
        return size_t(value);
    }
    Result<std::optional<std::string>> text()
    {
        auto const size = TRY(number<uint32_t>());
        if (size == 0)
            return std::nullopt;
        return std::string(text_of(TRY(bytes(size - 1, "text"))));
    }

private:
    ByteView m_rest;
};

Result<RowPointer> decode_row(Reader reader)
{
    if (reader.left() == 0)
        return RowPointer();
    auto row = std::make_shared<SessionEmbeddingRow>();
    for (int64_t* number : {&row->row_id, &row->created_at_ms, &row->start_time})
        *number = TRY(reader.number<int64_t>());
    row->target_kind = records::EmbeddingTargetKind(
        TRY(reader.limited<uint32_t>(size_t(records::EmbeddingTargetKind::Meeting), "target_kind")));
    row->app_category =
        records::AppCategory(TRY(reader.limited<uint32_t>(size_t(records::AppCategory::General), "app_category")));
    row->target_id = TRY(reader.text()).value_or("");
    row->app_name = TRY(reader.text()).value_or("");
    row->project_name = TRY(reader.text());
    row->git_branch = TRY(reader.text());
    return row;
}

} // namespace

Result<LinkedRows> decode_graph(ByteView bytes)
{
    if (bytes.size() < MAGIC.size() + sizeof(crypto::Digest))
        return fail(ErrorCode::Unreadable, "HNSW snapshot truncated");
    ByteView const content = bytes.first(bytes.size() - sizeof(crypto::Digest));
    if (!std::ranges::equal(crypto::blake3(content), bytes.last(sizeof(crypto::Digest))))
        return fail(ErrorCode::Unreadable, "HNSW snapshot BLAKE3 checksum mismatch");
    Reader reader(content);
    if (text_of(TRY(reader.bytes(MAGIC.size(), "magic"))) != MAGIC)
        return fail(ErrorCode::Unreadable, "Invalid HNSW magic header");

    size_t const dims = TRY(reader.limited<uint32_t>(MAX_DIMS, "dims"));
    for (uint32_t parameter : PARAMETERS) {
        if (TRY(reader.number<uint32_t>()) != parameter)
            return fail(ErrorCode::Unreadable, "HNSW snapshot was made with other parameters");
    }
    size_t const node_count = TRY(reader.limited<uint64_t>(MAX_NODES, "node_count"));
    size_t const max_level = TRY(reader.limited<uint32_t>(MAX_LEVEL, "max_level"));
    auto const entry_point = TRY(reader.number<uint64_t>());
    if (dims == 0 || (node_count ? entry_point >= node_count : entry_point != NO_ENTRY_POINT))
        return fail(ErrorCode::Unreadable, "HNSW snapshot invalid dims or entry point");
    if (reader.left() < node_count * (dims + 12))
        return fail(ErrorCode::Unreadable, "HNSW snapshot truncated");

    auto graph = std::make_shared<HnswGraph>(dims);
    graph->reserve(node_count);
    LinkedRows linked {.from_disk = true};
    linked.rows.reserve(node_count);
    std::vector<Near> neighbours;
    for (uint32_t node = 0; node < node_count; ++node) {
        size_t const row_size = TRY(reader.limited<uint32_t>(MAX_ROW, "external_id length"));
        linked.rows.push_back(TRY(decode_row(Reader(TRY(reader.bytes(row_size, "external_id"))))));
        linked.gone += !linked.rows.back();
        size_t const level = TRY(reader.limited<uint32_t>(max_level, "node level"));
        ByteView const vector = TRY(reader.bytes(dims, "Int8 vector"));
        graph->add({reinterpret_cast<int8_t const*>(vector.data()), dims}, level);
        for (size_t layer = 0; layer <= level; ++layer) {
            neighbours.resize(TRY(reader.limited<uint32_t>(HnswGraph::most_neighbours(layer), "neighbor list length")));
            for (Near& neighbour : neighbours)
                neighbour.node = uint32_t(TRY(reader.limited<uint32_t>(node_count - 1, "neighbor index")));
            graph->set_neighbours(node, layer, neighbours);
        }
    }
    graph->m_max_level = max_level;
    graph->m_entry_point = node_count ? uint32_t(entry_point) : 0;
    linked.graph = std::move(graph);
    return linked;
}

} // namespace vembra::vector
