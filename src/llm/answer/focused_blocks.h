#pragma once

#include "llm/answer/citation_classes.h"
#include "storage/search/question_words.h"

#include <span>
#include <string>
#include <string_view>

// The block that an answer opens with, when the question asks for one thing. Each is empty when the passages don't hold
// it.
namespace vembra::llm {

// The sentence that holds most of what the question's words weigh together; empty when that is less than a share.
std::string best_sentence(
    std::span<storage::documents::QuestionWord const> words, Citations const& documents, double least_share);

std::string show_locations(Citations const& citations);
std::string show_workspace_overview(Citations const& documents);
std::string show_authors(Citations const& documents);
std::string show_works_of(std::string_view lowered_author, Citations const& documents);
std::string say_no_works_of(std::string_view author);
std::string show_summary(std::span<storage::documents::QuestionWord const> words, Citations const& documents,
    std::vector<std::string> const& excluded);
std::string show_key_sentence(std::span<storage::documents::QuestionWord const> words, Citations const& documents,
    std::vector<std::string> const& excluded);

} // namespace vembra::llm
