#pragma once

#include "llm/answer/lexical_similarity.h"

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

namespace vembra::llm {

struct ExactQuote {
    std::string text;
    size_t begin; // in the passage
    size_t end;
};

// The sentence of a passage that says what the tokens say: found by the longest phrase that both share. `lowered` is
// the passage in lower case. A very short passage gives none.
std::optional<ExactQuote> find_exact_quote(Tokens const& sentence, std::string_view passage, std::string_view lowered);

} // namespace vembra::llm
