#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

namespace vembra::rag {

// Heads the overviews that the program writes about documents.
inline constexpr std::string_view WRITTEN_OVERVIEW_TITLE = "Vivade Duvavada Daviverovode Overview";

// A passage of a document, as far as its place tells what it is for.
struct PassagePlace {
    uint64_t chunk_index = 0;
    std::optional<uint64_t> page_number;
    std::string_view heading; // or another label of the place
    std::string_view text;
};

// Whether the passage opens its document or sums it up.
bool is_overview_passage(PassagePlace const&);

// For sorting the passages of one document, the most useful for a summary first.
struct PassageClass {
    uint8_t rank = 3; // 0 opens the document, 1 sums it up, 2 speaks of the question, 3 does neither
    size_t matched = 0; // words of the question
    uint64_t chunk_index = 0;

    bool operator<(PassageClass const&) const;
    bool operator==(PassageClass const&) const = default;
};
PassageClass classify_passage(std::span<std::string const> lowered_terms, PassagePlace const&);

} // namespace vembra::rag
