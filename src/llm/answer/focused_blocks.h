#pragma once

#include "llm/answer/wanted_words.h"

#include <string>
#include <string_view>

// The block that an answer opens with, when the question asks for one thing. Each is empty when the passages don't hold
// it.
namespace vembra::llm {

std::string show_locations(Citations const& citations);
std::string show_workspace_overview(Citations const& documents);
std::string show_authors(Citations const& documents);
std::string show_works_of(std::string_view lowered_author, Citations const& documents);
std::string say_no_works_of(std::string_view author);

// The summary that a document has of itself, when the question asks for one, or the sentence that says most of what is
// wanted.
struct Quote {
    std::string block;
    records::ChatCitation const* source = nullptr;
};
Quote show_quote(WantedWords const& wanted, bool asks_for_summary, Citations const& documents,
    std::vector<std::string> const& excluded);

} // namespace vembra::llm
