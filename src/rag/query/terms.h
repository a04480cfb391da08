#pragma once

#include <string>
#include <string_view>
#include <unordered_set>
#include <vector>

// Whether a piece of evidence speaks of what the question asks about.
namespace vembra::rag {

using TokenSet = std::unordered_set<std::string>;

// The words of a lower-cased question that carry its meaning, each once.
std::vector<std::string> query_content_terms(std::string_view lowered);
// Those that tell one subject from another.
std::vector<std::string> specific_terms(std::vector<std::string> const& terms);

// Names like "ABC-1234", in lower case, with the parts that hold digits and those that hold letters.
struct HyphenatedIdentifier {
    std::string token;
    std::vector<std::string> digit_parts;
    std::vector<std::string> letter_parts;

    bool operator==(HyphenatedIdentifier const&) const = default;
};
std::vector<HyphenatedIdentifier> hyphenated_identifiers(std::string_view question);

TokenSet evidence_token_set(std::string_view evidence);
std::string_view light_stem(std::string_view word);
TokenSet stems_of(TokenSet const& tokens);

// In any number and form of the word; the second also when mistyped.
bool term_present(std::string_view term, TokenSet const& tokens, TokenSet const& stems);
bool term_covered(std::string_view term, TokenSet const& tokens, TokenSet const& stems);
bool fuzzy_term_equal(std::string_view a, std::string_view b);

// Whether the texts are at most so many insertions, deletions, replacements and swaps of neighbours apart. Unequal
// texts of more than 64 characters never are.
bool within_edit_distance(std::string_view a, std::string_view b, size_t bound);

} // namespace vembra::rag
