#include "storage/program/audit_log.h"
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

// What each row costs that holds text: chat, notes, passages.
static void seal_and_open_a_column(benchmark::State& state)
{
    test::TemporaryStorage storage;
    storage::ColumnCipher const cipher = storage->cipher(VaultId()).value();
    std::string const text(size_t(state.range(0)), 'a');
    for (auto _ : state)
        benchmark::DoNotOptimize(cipher.open("row", cipher.seal("row", text).value()).value());
}
BENCHMARK(seal_and_open_a_column)->Arg(100)->Arg(4000);

static void append_an_audit_event(benchmark::State& state)
{
    test::TemporaryStorage storage;
    for (auto _ : state)
        storage::compliance::append_audit_event(*storage, VaultId(), "MCP_TOOL_INVOKED", "tool=search").value();
}
BENCHMARK(append_an_audit_event)->Unit(benchmark::kMicrosecond);

BENCHMARK_MAIN();
