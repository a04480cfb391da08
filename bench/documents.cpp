#include "storage/documents.h"
#include "storage/chunk_search.h"
#include "support/documents.h"
#include "support/temporary_storage.h"

#include <benchmark/benchmark.h>
#include <cmath>
#include <random>

using namespace vembra;
using namespace vembra::storage;

// Words are as common as in real text: the tenth is ten times rarer than the first.
static std::string word(std::mt19937& random, double most_common)
{
    constexpr double WORDS = 50'000;
    auto const rank =
        uint32_t(most_common * std::pow(WORDS / most_common, std::uniform_real_distribution<>(0, 1)(random)));
    std::string result;
    for (uint32_t rest = rank * 2654435761U % 11'881'376; result.size() < 5; rest /= 26)
        result += char('a' + rest % 26);
    return result;
}

static std::string text(std::mt19937& random, int words, double most_common = 1)
{
    std::string result;
    for (int i = 0; i < words; ++i)
        result.append(word(random, most_common)).append(i % 12 == 11 ? ".\n" : " ");
    return result;
}

static void store_document(Storage& storage, std::mt19937& random, int number, uint32_t passages)
{
    DocumentArtifact document = test::artifact("doc_" + std::to_string(number), text(random, 4));
    document.file_path_or_url = "/home/ann/documents/" + std::to_string(number) + ".txt";
    std::vector<DocumentChunkV2> chunks;
    for (uint32_t i = 0; i < passages; ++i)
        chunks.push_back(test::chunk(document.artifact_id, i, text(random, 150)));
    if (!save_document(storage, document, chunks))
        std::abort();
}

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
        benchmark::DoNotOptimize(documents::search_chunks_fts(*storage, {}, question, 24).value());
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
