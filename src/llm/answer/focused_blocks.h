#pragma once

#include "llm/answer/citation_classes.h"
#include "llm/answer/key_sentence.h"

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
std::string show_summary(
    KeySentences const& sentences, Citations const& documents, std::vector<std::string> const& excluded);

} // namespace vembra::llm
