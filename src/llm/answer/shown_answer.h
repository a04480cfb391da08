#pragma once

#include "records/chat.h"

#include <span>
#include <string>
#include <string_view>
#include <vector>

// What a reader sees of a stored answer, at any time the same. All that knows how answers are laid out is here.
namespace vembra::llm {

enum class AnswerLayout {
    Text, // Markdown, of a model or of the program itself
    Places, // what was found, and nobody has read it
    Times, // when something was done: the sources tell it
    Nothing, // was found
};
records::EnumTexts const& texts_of(AnswerLayout);

struct Quote {
    uint64_t citation_index = 0;
    std::string text; // exactly as it stands there, the question's words between <b> and </b>

    static records::RecordTable const& record();
};

struct ShownAnswer {
    AnswerLayout layout = AnswerLayout::Text;
    std::string text;
    std::vector<Quote> quotes; // of all citations
    bool lacks_model = false; // one may know more

    static records::RecordTable const& record();
};

ShownAnswer show_answer(std::string_view answer, std::span<records::ChatCitation const> citations);

// Whether a reply only says that nothing was found, in the words of this or an earlier version.
bool says_that_nothing_was_found(std::string_view reply);

} // namespace vembra::llm
