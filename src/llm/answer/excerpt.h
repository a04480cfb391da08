#pragma once

#include "llm/answer/wanted_words.h"

// What an answer shows of one passage.
namespace vembra::llm {

// The part that speaks most of what is wanted, cut at the end of a sentence where that loses little. Lists and tables
// keep their lines.
std::string passage_excerpt(records::ChatCitation const&, size_t most_characters, WantedWords const& wanted = {});
std::string truncate_at_sentence(std::string_view text, size_t most_characters);

// The lines of source code and of rows of values mean something, and those of other text were only wrapped.
enum class Layout { Prose, Code, Rows };
Layout layout_of(records::ChatCitation const&);

} // namespace vembra::llm
