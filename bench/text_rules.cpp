// How fast the rules are that every stored passage goes through, on this program's own sources.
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

BENCHMARK_CAPTURE(measure, secrets, [](auto const& text) { return redact_secrets(text); });
BENCHMARK_CAPTURE(measure, personal_data, [](auto const& text) { return redact_phi(text, false); });
BENCHMARK_CAPTURE(measure, personal_data_strict, [](auto const& text) { return redact_phi(text, true); });
BENCHMARK_CAPTURE(measure, directives, [](auto const& text) { return scrub_untrusted_directives(text); });
BENCHMARK_CAPTURE(measure, text_quality, [](auto const& text) { return text_quality_score(text); });
BENCHMARK_MAIN();
