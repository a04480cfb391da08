#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace vembra::llm {

// What an answer from passages should begin with, by the words of the lower-cased question.
struct QuestionFlags {
    bool author;
    bool summary;
    bool project;
    bool location;
    bool resume;

    explicit QuestionFlags(std::string_view lowered_question);
};

bool names_resume(std::string_view lowered); // a question or the name of a document

// "papers by jane roe"
std::optional<std::string> author_named_in(std::string_view lowered_question);

} // namespace vembra::llm
