#include "ingestor/extractors/binary_strings.h"

#include "base/text.h"
#include "rules/text_quality.h"

#include <algorithm>
#include <fmt/format.h>

namespace vembra::ingestor::extractors {

// Compressed data looks like noise, in which every other byte is above ASCII and readable runs arise by chance.
static bool is_noise(std::string_view bytes)
{
    return size_t(std::ranges::count_if(bytes, [](char c) { return uint8_t(c) >= 0x80; })) * 5 > bytes.size() * 2;
}

// A text that somebody put there is long, or a field of the header with a zero at its end.
static bool stands_out(std::string_view bytes, size_t start, std::string_view run)
{
    constexpr size_t LONGER_THAN_CHANCE = 16;
    constexpr size_t HEADER_SIZE = 1024;
    bool const is_field =
        start > 0 && start < HEADER_SIZE && uint8_t(bytes[start - 1]) < 0x20 && bytes[start + run.size()] == 0;
    return (is_field || run.size() >= LONGER_THAN_CHANCE) && rules::score_text_quality(run) >= 0.45f;
}

Sections binary_strings(ByteView file)
{
    constexpr size_t SCANNED_BYTES = 65'536;
    constexpr size_t SHORTEST_RUN = 6;
    constexpr ptrdiff_t FEWEST_LETTERS = 3;
    constexpr size_t MOST_RUNS = 30;
    constexpr size_t MOST_CHARS = 1000;

    std::string_view const scanned(reinterpret_cast<char const*>(file.data()), std::min(file.size(), SCANNED_BYTES));
    bool const noisy = is_noise(scanned);
    std::vector<std::string_view> runs;
    size_t start = 0;
    for (size_t i = 0; i < scanned.size() && runs.size() < MOST_RUNS; ++i) {
        if (scanned[i] >= 0x20 && scanned[i] <= 0x7e)
            continue;
        std::string_view const run = scanned.substr(start, i - start);
        if (run.size() >= SHORTEST_RUN && std::ranges::count_if(run, text::is_ascii_letter) >= FEWEST_LETTERS
            && std::ranges::find(runs, run) == runs.end() && (!noisy || stands_out(scanned, start, run)))
            runs.push_back(run);
        start = i + 1;
    }
    if (runs.empty())
        return {};
    std::string const text =
        fmt::format("Binary container ({} bytes)\nExtracted Header Strings: {}", file.size(), text::join(runs, " | "));
    return {{"Binary File Metadata", std::string(text::first_chars(text, MOST_CHARS))}};
}

} // namespace vembra::ingestor::extractors
