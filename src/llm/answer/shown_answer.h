#pragma once

#include "records/chat.h"

#include <span>
#include <string>
#include <string_view>
#include <vector>

// What a reader sees of an answer. One without a model also tells how it was put together, and names the sources that
// the window lists anyway. All that knows how stored answers are laid out is here.
namespace vembra::llm {

enum class AnswerLayout {
    Text, // Markdown, and behind it whole passages
    Sentence, // the one that answers
    List, // a line of each source
    Times, // when something was done: the sources tell it
    Nothing, // of what is kept answers the question
};
records::EnumTexts const& texts_of(AnswerLayout);

struct Quote {
    uint64_t citation_index = 0;
    std::string text;

    static records::RecordTable const& record();
};

struct ShownAnswer {
    AnswerLayout layout = AnswerLayout::Text;
    std::string text;
    std::vector<Quote> quotes;
    bool lacks_model = false; // one may know more

    static records::RecordTable const& record();
};

ShownAnswer show_answer(std::string_view answer, std::span<records::ChatCitation const>);

// The source of a sentence; null when none has it.
records::ChatCitation const* source_of(std::string_view sentence, std::span<records::ChatCitation const>);

} // namespace vembra::llm
