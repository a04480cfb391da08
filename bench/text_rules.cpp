// How fast the rules are that every stored passage goes through, on this program's own sources; those for secrets also
// on texts that speak of them.
#include "places.h"
#include "rules/directives.h"
#include "rules/personal_data.h"
#include "rules/secrets.h"
#include "rules/text_quality.h"

#include <benchmark/benchmark.h>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <vector>

using namespace vembra::rules;

static std::vector<std::string> const& passages()
{
    static std::vector<std::string> const all = [] {
        std::vector<std::string> result;
        for (auto const& entry : std::filesystem::recursive_directory_iterator(VEMBRA_SOURCE_DIR "/src")) {
            if (!entry.is_regular_file())
                continue;
            std::ifstream file(entry.path(), std::ios::binary);
            std::string const text(std::istreambuf_iterator<char>(file), {});
            for (size_t at = 0; at < text.size(); at += 1200)
                result.push_back(text.substr(at, 1200));
        }
        return result;
    }();
    return all;
}

template <typename Rule> static void measure(benchmark::State& state, Rule const& rule)
{
    size_t bytes = 0;
    for (std::string const& passage : passages())
        bytes += passage.size();
    for (auto _ : state) {
        for (std::string const& passage : passages())
            benchmark::DoNotOptimize(rule(passage));
    }
    state.SetBytesProcessed(int64_t(state.iterations() * bytes));
}

// Lines like these, a megabyte of them in pieces of a passage's length.
static void measure_secrets(benchmark::State& state, std::vector<std::string> const& lines)
{
    constexpr size_t PASSAGE = 1200;
    constexpr size_t ALL = 1'000'000;
    std::vector<std::string> passages(1);
    for (size_t i = 0, size = 0; size < ALL; ++i) {
        passages.back() += std::to_string(i) + " " + lines[i % lines.size()] + "\n";
        size += lines[i % lines.size()].size() + 5;
        if (passages.back().size() > PASSAGE)
            passages.emplace_back();
    }
    size_t bytes = 0;
    for (std::string const& passage : passages)
        bytes += passage.size();
    for (auto _ : state) {
        for (std::string const& passage : passages)
            benchmark::DoNotOptimize(redact_secrets(passage));
    }
    state.SetBytesProcessed(int64_t(state.iterations() * bytes));
}

BENCHMARK_CAPTURE(measure_secrets, notes,
    {"The heron waits at the pier, and seven egrets pass before the tide turns again.",
        "Ben asked for the wifi password, which is on the fridge beside the shopping list.",
        "We met on Monday about the harbour lamps and who mends them when the kiln is cold.",
        "The new login for the printer works, its password is Lantern-88 and the code of the gate 4711."});
BENCHMARK_CAPTURE(measure_secrets, logs,
    {"Jan 1 12:00:07 web01 sshd[4711]: Failed password for invalid user admin from 10.0.3.7 port 40122 ssh2",
        "INFO [worker-3] request id=7f9c24e53f1b4c589a375d2e8b1f6c04 GET /api/v1/projects/17/members 200 12ms"});
BENCHMARK_CAPTURE(measure, secrets, [](auto const& text) { return redact_secrets(text); });
BENCHMARK_CAPTURE(measure, personal_data, [](auto const& text) { return redact_phi(text, false); });
BENCHMARK_CAPTURE(measure, personal_data_strict, [](auto const& text) { return redact_phi(text, true); });
BENCHMARK_CAPTURE(measure, directives, [](auto const& text) { return scrub_untrusted_directives(text); });
BENCHMARK_CAPTURE(measure, text_quality, [](auto const& text) { return text_quality_score(text); });
BENCHMARK_MAIN();
