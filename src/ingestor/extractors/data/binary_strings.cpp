#include "ingestor/extractors/data/binary_strings.h"

#include "base/lists.h"
#include "base/text.h"

#include <algorithm>
#include <fmt/format.h>

namespace vembra::ingestor::extractors {

// Their readable runs arise by chance.
static bool is_compressed(std::string_view bytes)
{
    using namespace std::literals;
    constexpr std::string_view SIGNATURES[] = {"\x1f\x8b"sv, "BZh"sv, "\3757zXZ\0"sv, "\x28\xb5\x2f\xfd"sv,
        "7z\xbc\xaf\x27\x1c"sv, "\x04\x22\x4d\x18"sv}; // gzip, bzip2, xz, zstd, 7z, lz4
    return text::starts_with_any(bytes, SIGNATURES);
}

Sections binary_strings(ByteView file)
{
    constexpr size_t SCANNED_BYTES = 65'536;
    constexpr size_t SHORTEST_RUN = 6;
    constexpr ptrdiff_t FEWEST_LETTERS = 3;
    constexpr size_t MOST_RUNS = 30;
    constexpr size_t MOST_CHARS = 1000;

    std::string_view const scanned = text_of(file).substr(0, SCANNED_BYTES);
    if (is_compressed(scanned))
        return {};
    std::vector<std::string_view> runs;
    size_t start = 0;
    for (size_t i = 0; i < scanned.size() && runs.size() < MOST_RUNS; ++i) {
        if (scanned[i] >= 0x20 && scanned[i] <= 0x7e)
            continue;
        std::string_view const run = scanned.substr(start, i - start);
        start = i + 1;
        if (run.size() >= SHORTEST_RUN && std::ranges::count_if(run, text::is_ascii_letter) >= FEWEST_LETTERS
            && !is_one_of(run, runs))
            runs.push_back(run);
    }
    if (runs.empty())
        return {};
    std::string const text =
        fmt::format("Binary container ({} bytes)\nExtracted Header Strings: {}", file.size(), text::join(runs, " | "));
    return {{"Binary File Metadata", std::string(text::first_chars(text, MOST_CHARS))}};
}

} // namespace vembra::ingestor::extractors
