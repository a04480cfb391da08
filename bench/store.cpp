#include "daemon/care/backup.h"
#include "daemon/runtime/runtime_state.h"
#include "large_memory.h"
#include "storage/activity/projects.h"
#include "storage/activity/timeline.h"
#include "storage/program/audit_log.h"
#include "storage/search/chunk_search.h"
#include "storage/vaults/archive_keys.h"
#include "support/temporary_storage.h"

#include <benchmark/benchmark.h>

using namespace vembra;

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
        storage::append_audit_event(*storage, VaultId(), "MCP_TOOL_INVOKED", "tool=search").value();
}
BENCHMARK(append_an_audit_event)->Unit(benchmark::kMicrosecond);

static std::unique_ptr<bench::LargeMemory> s_memory;
static bench::LargeMemory& memory(int64_t passages)
{
    if (!s_memory || s_memory->passages() != passages) {
        s_memory.reset();
        s_memory = std::make_unique<bench::LargeMemory>(passages);
    }
    return *s_memory;
}

// What both programs wait for at every start.
static void start(benchmark::State& state)
{
    bench::LargeMemory& opened = memory(state.range(0));
    for (auto _ : state)
        opened.reopen();
}

template <auto LIST> static void newest_fifty(benchmark::State& state)
{
    storage::Storage& storage = *memory(state.range(0));
    for (auto _ : state) {
        auto const listed = LIST(storage);
        if (listed.value().empty())
            std::abort();
    }
}

static constexpr size_t FIFTY = 50;
static auto documents(storage::Storage& storage)
{
    return storage::list_document_artifacts(storage, {}, FIFTY);
}
static auto actions(storage::Storage& storage)
{
    return storage::list_work_actions(storage, {}, {}, FIFTY);
}
static auto sessions(storage::Storage& storage)
{
    return storage::list_sessions_overlapping(storage, {}, 0, now_ms(), FIFTY);
}
static auto decisions(storage::Storage& storage)
{
    return storage::list_decisions(storage, {}, {}, FIFTY);
}
static auto conversations(storage::Storage& storage)
{
    return storage.read({}, [](storage::Connection& db) { return storage::list_chat_threads(db, {}, FIFTY); });
}

static auto time_line(storage::Storage& storage)
{
    return storage.read({}, [](storage::Connection& db, storage::ColumnCipher const& cipher) {
        return storage::build_recent_activity_timeline(db, cipher, FIFTY);
    });
}
static auto projects(storage::Storage& storage)
{
    return storage.read({}, storage::list_projects);
}

// Each is undone, so that the memory stays as large as it says.
template <auto WRITE> static void write(benchmark::State& state)
{
    storage::Storage& storage = *memory(state.range(0));
    std::mt19937 random(2);
    int64_t number = 0;
    for (auto _ : state) {
        auto const undone = storage.write({}, [&](storage::Connection&, storage::ColumnCipher const&) -> Result<void> {
            TRY(WRITE(storage, random, ++number));
            return fail("undone");
        });
        if (undone.error().message != "undone")
            std::abort();
    }
}

static Result<void> session(storage::Storage& storage, std::mt19937& random, int64_t number)
{
    return storage::save_activity_session(
        storage, bench::LargeMemory::session(random, 1'000'000'000 + number, now_ms()));
}
static Result<void> document(storage::Storage& storage, std::mt19937& random, int64_t number)
{
    bench::store_document(storage, random, int(1'000'000'000 + number), 1, 40);
    return {};
}

// How many passages there are, and those that hold a rare word.
static std::pair<int64_t, std::vector<std::string>> contents(storage::Storage& storage)
{
    auto const count = storage.read(
        {}, [](storage::Connection& db) { return db.one<int64_t>("SELECT COUNT(*) FROM document_chunks_v2"); });
    std::mt19937 random(3);
    std::vector<std::string> found;
    for (auto const& hit : storage::search_chunks_fts(storage, {}, bench::word(random, 30'000), FIFTY).value())
        found.push_back(hit.chunk_id);
    std::ranges::sort(found);
    return {count.value(), std::move(found)};
}

// The whole memory goes into a backup, and comes back on a computer that has nothing but that and the passphrase.
static void move_to_another_computer(benchmark::State& state)
{
    constexpr std::string_view PASSPHRASE = "four ferries at the pier";
    storage::Storage& storage = *memory(state.range(0));
    std::string const path = storage.database_path().parent_path() / "backup" / "memory.vbz";
    auto const expected = contents(storage);
    if (!storage::put_archive_key_under_passphrase(storage, {}, PASSPHRASE))
        std::abort();
    for (auto _ : state) {
        {
            auto const daemon = daemon::DaemonRuntimeState::open({.database = storage.database_path()}).value();
            int64_t const began_ns = daemon->clock().monotonic_ns();
            auto const made = daemon::sync::export_vbz_backup(*daemon, path).value();
            state.counters["export_s"] = double(daemon->clock().monotonic_ns() - began_ns) / 1e9;
            state.counters["MB"] = double(made.file_size_bytes) / 1e6;
        }
        test::TemporaryHome const other;
        auto const daemon = daemon::DaemonRuntimeState::open({.database = other.path() / "data" / "vembra.db"}).value();
        daemon::sync::import_vbz_backup(*daemon, path, PASSPHRASE).value();
        if (contents(daemon->storage()) != expected)
            std::abort();
    }
}
BENCHMARK(move_to_another_computer)->Arg(100'000)->Unit(benchmark::kSecond)->UseRealTime()->Iterations(1);

static void at_a_tenth_and_full_size(benchmark::internal::Benchmark* measured)
{
    measured->Arg(100'000)->Arg(1'000'000)->Unit(benchmark::kMicrosecond)->UseRealTime();
}
#define MEASURE(what) BENCHMARK(what)->Apply(at_a_tenth_and_full_size)
MEASURE(start);
MEASURE(newest_fifty<documents>);
MEASURE(newest_fifty<actions>);
MEASURE(newest_fifty<sessions>);
MEASURE(newest_fifty<decisions>);
MEASURE(newest_fifty<conversations>);
MEASURE(newest_fifty<time_line>);
MEASURE(newest_fifty<projects>);
MEASURE(write<session>);
MEASURE(write<document>);

int main(int count, char** arguments)
{
    benchmark::Initialize(&count, arguments);
    benchmark::RunSpecifiedBenchmarks();
    s_memory.reset(); // while everything that it needs is still there
}
