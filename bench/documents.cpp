#include "generated_documents.h"
#include "storage/search/chunk_search.h"
#include "support/temporary_storage.h"

#include <benchmark/benchmark.h>

using namespace vembra;
using namespace vembra::storage;
using namespace vembra::bench;

static void store_a_document_of_20_passages(benchmark::State& state)
{
    test::TemporaryStorage storage;
    std::mt19937 random(1);
    int number = 0;
    for (auto _ : state)
        store_document(*storage, random, number++, 20);
}
BENCHMARK(store_a_document_of_20_passages)->Unit(benchmark::kMillisecond);

static void ask_a_question(benchmark::State& state)
{
    static test::TemporaryStorage storage;
    static int stored = 0;
    std::mt19937 random(2);
    for (; stored < state.range(0) / 20; ++stored)
        store_document(*storage, random, stored, 20);
    for (auto _ : state) {
        std::string question = "what is the " + text(random, int(state.range(1)), 100);
        benchmark::DoNotOptimize(storage::search_chunks_fts(*storage, {}, question, 24).value());
    }
}
BENCHMARK(ask_a_question)
    ->ArgNames({"passages", "words"})
    ->Args({10'000, 3})
    ->Args({100'000, 1})
    ->Args({100'000, 3})
    ->Args({100'000, 6})
    ->Unit(benchmark::kMillisecond);

BENCHMARK_MAIN();
