#include "storage/sync_state.h"
#include "support/server_process.h"
#include "support/temporary_storage.h"

#include <benchmark/benchmark.h>
#include <fmt/format.h>
#include <stdexcept>

using namespace vembra;

// A store as it is after a few years: many passages of ordinary length.
static void fill(storage::Storage& storage, int64_t passages)
{
    auto const added = storage.write(VaultId(), [&](storage::Connection& db) -> Result<void> {
        constexpr int64_t IN_A_DOCUMENT = 100;
        for (int64_t i = 0; i < passages; ++i) {
            int64_t const document = i / IN_A_DOCUMENT;
            std::string const stamp = fmt::format("{:012x}:0000:a1b2c3d4", 1'700'000'000'000 + i);
            if (i % IN_A_DOCUMENT == 0)
                TRY(db.run("INSERT INTO document_artifacts (artifact_id, source_kind, title, file_path_or_url, "
                           "content_blake3, byte_len, chunk_count, first_seen_ms, last_accessed_ms, hlc_timestamp, "
                           "origin_device_id) VALUES (?1, 'plainText', ?1, ?1, ?1, 0, 0, 0, 0, ?2, '')",
                    fmt::format("doc_{}", document), stamp));
            TRY(db.run("INSERT INTO document_chunks_v2 (chunk_id, artifact_id, chunk_index, raw_text, contextual_text, "
                       "byte_start, byte_end, embedding_int8, created_at_ms, hlc_timestamp) "
                       "VALUES (?1, ?2, ?3, hex(randomblob(600)), hex(randomblob(650)), 0, 0, x'', ?3, ?4)",
                fmt::format("doc_{}#{}", document, i), fmt::format("doc_{}", document), i, stamp));
        }
        return {};
    });
    if (!added)
        throw std::runtime_error(added.error().message);
}

// What an assistant waits for before it can ask anything.
static void server_start_to_answer_to_initialize(benchmark::State& state)
{
    test::TemporaryStorage storage;
    fill(*storage, state.range(0));
    for (auto _ : state) {
        test::ServerProcess server(VEMBRA_BIN_DIR "/vembra-mcp", {"--db", storage.database_path().string()});
        server.send(test::request(1, "initialize", R"({"protocolVersion":"2025-11-25"})"));
        benchmark::DoNotOptimize(server.line().value());
    }
}
BENCHMARK(server_start_to_answer_to_initialize)->Arg(0)->Arg(100'000)->Unit(benchmark::kMillisecond)->UseRealTime();

// And for the answer to a question that comes with the start.
static void server_start_to_first_answer(benchmark::State& state)
{
    test::TemporaryStorage storage;
    fill(*storage, state.range(0));
    for (auto _ : state) {
        test::ServerProcess server(VEMBRA_BIN_DIR "/vembra-mcp", {"--db", storage.database_path().string()});
        server.send(
            test::request(1, "tools/call", R"({"name":"ask_memory","arguments":{"query":"where is the ferry"}})"));
        benchmark::DoNotOptimize(server.line().value());
    }
}
BENCHMARK(server_start_to_first_answer)->Arg(0)->Arg(100'000)->Unit(benchmark::kMillisecond)->UseRealTime();

static void greatest_stamp(benchmark::State& state)
{
    test::TemporaryStorage storage;
    fill(*storage, state.range(0));
    for (auto _ : state)
        benchmark::DoNotOptimize(storage->read(VaultId(), storage::sync::max_local_hlc).value());
}
BENCHMARK(greatest_stamp)->Arg(100'000)->Unit(benchmark::kMillisecond);

BENCHMARK_MAIN();
