#include "large_memory.h"
#include "storage/vaults/archive_keys.h"
#include "sync/engine.h"
#include "sync/stores/folder.h"

#include <benchmark/benchmark.h>

using namespace vembra;

static constexpr std::string_view PASSPHRASE = "seven ferries leave for Zanzibar";

static sync::SyncPorts ports(std::filesystem::path const& folder)
{
    return {.build_provider = [folder](VaultId const&) -> Result<std::shared_ptr<sync::SyncProvider>> {
        return std::make_shared<sync::LocalFileSystemSyncProvider>(folder);
    }};
}

static sync::SyncResultReport sync_now(sync::SyncEngine& engine)
{
    auto report = engine.sync_now({});
    if (!report)
        throw std::runtime_error(report.error().message);
    return std::move(*report);
}

// The greatest memory that this process had since the last call, in MB.
static double peak_memory()
{
    double peak = 0;
    std::ifstream status("/proc/self/status");
    for (std::string line; std::getline(status, line);) {
        if (line.starts_with("VmHWM:"))
            peak = std::stod(line.substr(6)) / 1024;
    }
    std::ofstream("/proc/self/clear_refs") << 5;
    return peak;
}

// Somebody's new computer gets the memory of the old one, in one round.
static void join(benchmark::State& state)
{
    bench::LargeMemory memory(state.range(0));
    std::filesystem::path const folder =
        std::filesystem::temp_directory_path() / ("bench-sync." + std::to_string(getpid()));
    if (!storage::put_archive_key_under_passphrase(*memory, {}, PASSPHRASE))
        std::abort();
    {
        sync::SyncEngine engine(*memory, ports(folder / "store"));
        (void)peak_memory();
        int64_t const begun = now_ms();
        auto const report = sync_now(engine);
        state.counters["send_s"] = double(now_ms() - begun) / 1000;
        state.counters["send_MB"] = peak_memory();
        state.counters["files"] = report.pushed_segments;
        state.counters["files_MB"] = double(report.bytes_uploaded) / 1024 / 1024;
    }
    int computers = 0;
    for (auto _ : state) {
        state.PauseTiming();
        auto const storage =
            storage::Storage::open({.database = folder / std::to_string(++computers) / "vembra.db"}).value();
        sync::SyncEngine engine(*storage, ports(folder / "store"));
        (void)peak_memory();
        state.ResumeTiming();
        if (!engine.join({}, PASSPHRASE))
            std::abort();
        (void)sync_now(engine);
        state.PauseTiming();
        state.counters["join_MB"] = peak_memory();
        state.counters["passages"] = double(
            storage
                ->read({},
                    [](storage::Connection& db) { return db.one<int64_t>("SELECT COUNT(*) FROM document_chunks_v2"); })
                .value());
        state.ResumeTiming();
    }
    std::filesystem::remove_all(folder);
}
BENCHMARK(join)->Arg(100'000)->Iterations(1)->Unit(benchmark::kSecond);

BENCHMARK_MAIN();
