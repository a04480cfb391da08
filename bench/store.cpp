#include "support/temporary_storage.h"

#include <benchmark/benchmark.h>

using namespace vembra;

// What both programs wait for at every start.
static void open_an_existing_store(benchmark::State& state)
{
    test::TemporaryStorage storage;
    for (auto _ : state)
        storage.reopen();
}
BENCHMARK(open_an_existing_store)->Unit(benchmark::kMillisecond);

BENCHMARK_MAIN();
