#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

// How a question in a person's own words becomes search terms. Words may hold "#", "+", "-", "." and "_", because much
// of what people look for is named so.
namespace vembra::storage::documents {

// At most 12 words that carry the meaning, in lower case. When there are none and `fallback` is set, the first 8 of the
// others.
std::vector<std::string> query_keywords(std::string_view text, bool fallback = true);

// A pasted log is a question too. What it names beyond this many phrases, and as many other names, takes no part.
inline constexpr size_t MOST_NAMES = 32;

// Terms for MATCH, each quoted, so that nothing in a question is ever read as an operator.
std::vector<std::string> fts_query_terms(std::string_view question);
std::vector<std::string> keyword_fts_terms(std::vector<std::string> const& keywords);
std::optional<std::string> code_token_fts_term(std::string_view token);
std::string fts_prefix_term(std::string_view word);

// Expressions from strict to loose.
std::optional<std::string> fts_and_expression(std::string_view question);
std::optional<std::string> fts_or_expression(std::string_view question);
std::vector<std::string> fts_word_terms(std::string_view question, size_t fewest, size_t most); // stemmed

// Terms for a search without the index, and the pattern that finds one as it stands.
std::vector<std::string> like_search_terms(std::string_view question);
std::string like_pattern(std::string_view term);
std::string stem_word(std::string_view);

// Whether the needle stands in the text with no word going on at either side. Case counts.
bool contains_whole_word(std::string_view haystack, std::string_view needle);

} // namespace vembra::storage::documents
