#pragma once

#include "base/time.h"
#include "storage/documents/documents.h"
#include "support/documents.h"

#include <cmath>
#include <random>

// Documents of made-up words, for memories of any size.
namespace vembra::bench {

// Words are as common as in real text: the tenth is ten times rarer than the first.
inline std::string word(std::mt19937& random, double most_common = 1)
{
    constexpr double WORDS = 50'000;
    auto const rank =
        uint32_t(most_common * std::pow(WORDS / most_common, std::uniform_real_distribution<>(0, 1)(random)));
    std::string result;
    for (uint32_t rest = rank * 2654435761U % 11'881'376; result.size() < 5; rest /= 26)
        result += char('a' + rest % 26);
    return result;
}

inline std::string text(std::mt19937& random, int words, double most_common = 1)
{
    std::string result;
    for (int i = 0; i < words; ++i)
        result.append(word(random, most_common)).append(i % 12 == 11 ? ".\n" : " ");
    return result;
}

inline void store_document(
    storage::Storage& storage, std::mt19937& random, int number, uint32_t passages, int words = 150)
{
    records::DocumentArtifact document = test::artifact("doc_" + std::to_string(number), text(random, 4));
    document.file_path_or_url = "/home/ann/documents/" + word(random) + "-" + word(random) + ".txt";
    document.last_accessed_ms = now_ms() - number * MINUTE_MS;
    document.hlc_timestamp = fmt::format("{:012x}:0000:a1b2c3d4", document.last_accessed_ms);
    std::vector<records::DocumentChunkV2> chunks;
    for (uint32_t i = 0; i < passages; ++i) {
        chunks.push_back(test::chunk(document.artifact_id, i, text(random, words)));
        chunks.back().created_at_ms = document.last_accessed_ms;
        chunks.back().hlc_timestamp = document.hlc_timestamp;
    }
    if (!storage::save_document(storage, document, chunks))
        std::abort();
}

} // namespace vembra::bench
