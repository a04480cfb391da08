#include "generated_documents.h"
#include "places.h"
#include "storage/sync/sync_state.h"
#include "support/server_process.h"
#include "support/temporary_storage.h"

#include <benchmark/benchmark.h>

using namespace vembra;

// A memory as it is after a few years. There is one that only grows, because filling it takes long.
static storage::Storage& memory(int64_t passages)
{
    constexpr int IN_A_DOCUMENT = 20;
    static test::TemporaryStorage storage;
    static std::mt19937 random(1);
    static int documents = 0;
    for (; documents < passages / IN_A_DOCUMENT; ++documents)
        bench::store_document(*storage, random, documents, IN_A_DOCUMENT);
    return *storage;
}

static void wait_for_first_answer(benchmark::State& state, std::string const& request)
{
    std::string const database = memory(state.range(0)).database_path();
    for (auto _ : state) {
        test::ServerProcess server(VEMBRA_BIN_DIR "/vembra-mcp", {"--db", database});
        server.send(request);
        benchmark::DoNotOptimize(server.line().value());
    }
}

// What an assistant waits for before it can ask anything.
static void server_start_to_answer_to_initialize(benchmark::State& state)
{
    wait_for_first_answer(state, test::request(1, "initialize", R"({"protocolVersion":"2025-11-25"})"));
}

// And for the answer to a question that comes with the start.
static void server_start_to_first_answer(benchmark::State& state)
{
    wait_for_first_answer(
        state, test::request(1, "tools/call", R"({"name":"ask_memory","arguments":{"query":"where is the ferry"}})"));
}

static void greatest_stamp(benchmark::State& state)
{
    storage::Storage& storage = memory(state.range(0));
    for (auto _ : state)
        benchmark::DoNotOptimize(storage.read(VaultId(), storage::sync::max_local_hlc).value());
}

#define MEASURE(what, passages) BENCHMARK(what)->Arg(passages)->Unit(benchmark::kMillisecond)->UseRealTime()
MEASURE(server_start_to_answer_to_initialize, 0);
MEASURE(server_start_to_first_answer, 0);
MEASURE(server_start_to_answer_to_initialize, 100'000);
MEASURE(server_start_to_first_answer, 100'000);
MEASURE(greatest_stamp, 100'000);

BENCHMARK_MAIN();
