#pragma once

#include "base/time.h"
#include "rag/candidate.h"
#include "records/chat.h"
#include "storage/search/question_words.h"

#include <span>
#include <string>
#include <string_view>
#include <vector>

// What was found, as it stands in its sources.
namespace vembra::llm {

// Passages with the part alone that says most about the question, cut at sentences: what a person reads first. The
// question's words stand between <b> and </b>. What has no text of its own, such as the time that a window was open,
// has no part.
std::vector<records::ChatCitation> nearest_parts(
    std::span<storage::QuestionWord const>, std::span<records::ChatCitation const>);

// Numbered, each with its date, its path and the words themselves.
std::string write_passages(std::span<records::ChatCitation const>, TimeZone const&);
// What stands there of each; nothing where the text wasn't written so.
std::vector<std::string> read_passages(std::string_view text, std::span<records::ChatCitation const>);

// "2027-02-03", and for what has no text of its own also the minute.
std::string date_of(records::ChatCitation const&, TimeZone const&);

using rag::has_text;
// Without the lines that tell where in its document a passage stands: nobody wrote those.
std::string without_trails(std::string_view);
// What a row of a table is about stands over its columns.
std::string under_columns(records::ChatCitation const&, std::string_view part);

std::string bold_in_markdown(std::string_view text); // <b> and </b>

} // namespace vembra::llm
