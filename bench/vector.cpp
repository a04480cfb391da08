// The search by meaning: the graph beside Debian's hnswlib on the same vectors, and what a question costs in a store.
#include "storage/documents/embeddings.h"
#include "storage/search/vector_search.h"
#include "support/temporary_storage.h"
#include "vector/hnsw_index.h"

#include <benchmark/benchmark.h>
#include <hnswlib/hnswlib.h>
#include <random>
#include <set>

using namespace vembra;
using namespace vembra::vector;

namespace {

constexpr size_t VECTORS = 100'000;
constexpr size_t DIMS = 384;
constexpr size_t CLUSTERS = 1000;
constexpr size_t QUESTIONS = 500;
constexpr size_t WANTED = 10;

// Passages on one subject lie close together.
std::vector<Int8Embedding> clustered(size_t count, unsigned seed)
{
    std::normal_distribution<float> normal;
    std::mt19937 random(1);
    std::vector<std::vector<float>> centres(CLUSTERS, std::vector<float>(DIMS));
    for (std::vector<float>& centre : centres)
        std::ranges::generate(centre, [&] { return normal(random); });
    random.seed(seed);
    std::vector<Int8Embedding> result;
    for (size_t i = 0; i < count; ++i) {
        std::vector<float> vector = centres[random() % CLUSTERS];
        for (float& x : vector)
            x += 0.5f * normal(random);
        result.push_back(quantize_int8(vector).value());
    }
    return result;
}

struct Trial {
    std::vector<Int8Embedding> vectors = clustered(VECTORS, 2);
    std::vector<Int8Embedding> questions = clustered(QUESTIONS, 3);
    HnswIndex unlinked = [this] {
        std::vector<HnswIndex::NewRow> rows;
        for (size_t i = 0; i < VECTORS; ++i)
            rows.push_back({std::make_shared<SessionEmbeddingRow const>(
                                SessionEmbeddingRow {.row_id = int64_t(i), .target_id = std::to_string(i)}),
                vectors[i].values});
        return HnswIndex(DIMS).with_changes({}, rows);
    }();
    std::vector<std::set<int64_t>> nearest = [this] { // without a graph, all are compared
        std::vector<std::set<int64_t>> result;
        for (Int8Embedding const& question : questions) {
            std::set<int64_t>& ids = result.emplace_back();
            for (HnswIndex::Hit const& hit : unlinked.search(question.values, WANTED))
                ids.insert(hit.row->row_id);
        }
        return result;
    }();

    static Trial& get()
    {
        static Trial trial;
        return trial;
    }

    // Asks one question after the other; `search` gives the numbers of what it found.
    void measure_search(benchmark::State& state, auto const& search)
    {
        size_t asked = 0;
        size_t found = 0;
        for (auto _ : state) {
            size_t const question = asked++ % QUESTIONS;
            for (int64_t id : search(questions[question]))
                found += nearest[question].contains(id);
        }
        state.counters["recall"] = double(found) / double(asked * WANTED);
    }
};

std::optional<HnswIndex> ours;
std::unique_ptr<hnswlib::HierarchicalNSW<float>> theirs;
hnswlib::InnerProductSpace space(DIMS);

std::vector<float> unit_vector(Int8Embedding const& embedding)
{
    std::vector<float> result = dequantize_int8(embedding);
    float const norm = norm_i8(embedding.values) * embedding.scale;
    for (float& x : result)
        x /= norm;
    return result;
}

void build_graph(benchmark::State& state)
{
    Trial& trial = Trial::get();
    for (auto _ : state)
        ours = trial.unlinked.linked_by(*trial.unlinked.link({}));
}
BENCHMARK(build_graph)->Iterations(1)->Unit(benchmark::kSecond);

void build_hnswlib(benchmark::State& state)
{
    Trial& trial = Trial::get();
    for (auto _ : state) {
        theirs = std::make_unique<hnswlib::HierarchicalNSW<float>>(
            &space, VECTORS, HnswGraph::MOST_NEIGHBOURS, HnswGraph::EF_CONSTRUCTION);
        for (size_t i = 0; i < VECTORS; ++i)
            theirs->addPoint(unit_vector(trial.vectors[i]).data(), i);
    }
}
BENCHMARK(build_hnswlib)->Iterations(1)->Unit(benchmark::kSecond);

void search_graph(benchmark::State& state)
{
    Trial::get().measure_search(state, [](Int8Embedding const& question) {
        std::vector<int64_t> ids;
        for (HnswIndex::Hit const& hit : ours->search(question.values, WANTED))
            ids.push_back(hit.row->row_id);
        return ids;
    });
}
BENCHMARK(search_graph)->Iterations(5000)->Unit(benchmark::kMicrosecond);

void search_hnswlib(benchmark::State& state)
{
    theirs->setEf(HnswGraph::EF_SEARCH);
    Trial::get().measure_search(state, [](Int8Embedding const& question) {
        std::vector<int64_t> ids;
        for (auto found = theirs->searchKnn(unit_vector(question).data(), WANTED); !found.empty(); found.pop())
            ids.push_back(int64_t(found.top().second));
        return ids;
    });
}
BENCHMARK(search_hnswlib)->Iterations(5000)->Unit(benchmark::kMicrosecond);

void compare_all_vectors(benchmark::State& state)
{
    Trial::get().measure_search(state, [](Int8Embedding const& question) {
        std::vector<int64_t> ids;
        for (HnswIndex::Hit const& hit : Trial::get().unlinked.search(question.values, WANTED))
            ids.push_back(hit.row->row_id);
        return ids;
    });
}
BENCHMARK(compare_all_vectors)->Unit(benchmark::kMicrosecond);

// A store whose vault holds all these vectors, with the text of a usual passage each.
struct FilledStore {
    FilledStore()
    {
        for (size_t at = 0; at < VECTORS; at += 1000)
            write(at, 1000);
    }
    void write(size_t first, size_t count)
    {
        std::vector<std::string> ids;
        std::vector<storage::Int8EmbeddingRow> rows;
        std::string const text(700, 'x');
        for (size_t i = 0; i < count; ++i)
            ids.push_back(std::to_string(first + i));
        for (size_t i = 0; i < count; ++i)
            rows.push_back({.target_id = ids[i],
                .target_kind = records::EmbeddingTargetKind::DocumentChunk,
                .vault = {},
                .model_name = "model",
                .embedding = Trial::get().vectors[(first + i) % VECTORS],
                .summary_text = text,
                .app_name = "Title"});
        if (!storage::upsert_int8_embeddings(*store, rows))
            std::abort();
    }
    void ask()
    {
        Int8Embedding const& question = Trial::get().questions[asked++ % QUESTIONS];
        if (storage::search_vectors_int8(*store, {}, "model", question.values, WANTED)->size() != WANTED)
            std::abort();
    }
    static FilledStore& get()
    {
        static FilledStore filled;
        return filled;
    }

    test::TemporaryStorage store;
    size_t asked = 0;
};

void first_question_after_a_start(benchmark::State& state)
{
    FilledStore& filled = FilledStore::get();
    filled.ask();
    filled.store->vector_indexes().wait_until_idle(); // until the graph is made and kept
    for (auto _ : state) {
        state.PauseTiming();
        filled.store.reopen();
        state.ResumeTiming();
        filled.ask();
    }
}
BENCHMARK(first_question_after_a_start)->Iterations(3)->Unit(benchmark::kMillisecond);

void next_question(benchmark::State& state)
{
    for (auto _ : state)
        FilledStore::get().ask();
}
BENCHMARK(next_question)->Unit(benchmark::kMillisecond);

void first_question_after_one_row_was_written(benchmark::State& state)
{
    for (size_t number = VECTORS; auto _ : state) {
        state.PauseTiming();
        FilledStore::get().write(number++, 1);
        state.ResumeTiming();
        FilledStore::get().ask();
    }
}
BENCHMARK(first_question_after_one_row_was_written)->Iterations(50)->Unit(benchmark::kMillisecond);

} // namespace

BENCHMARK_MAIN();
