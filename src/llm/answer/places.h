#pragma once

#include "base/time.h"
#include "records/chat.h"

#include <span>
#include <string>
#include <string_view>
#include <vector>

// What was found, as it stands in its sources.
namespace vembra::llm {

// The part of a passage that holds most of the question's words, cut at sentences: what a person reads first. The words
// stand between <b> and </b>. Empty for what has no text of its own, such as the time that a window was open.
std::string nearest_part(std::string_view question, records::ChatCitation const&);

// The first three with their nearest parts, or all where none has a text.
std::vector<records::ChatCitation> nearest_places(std::string_view question, std::span<records::ChatCitation const>);

// Numbered, each with its date, its path and the words themselves.
std::string write_passages(std::span<records::ChatCitation const>, TimeZone const&);

// "2027-02-03", and for what has no text of its own also the minute.
std::string date_of(records::ChatCitation const&, TimeZone const&);

bool has_text(records::ChatCitation const&);

std::string bold_in_markdown(std::string_view text); // <b> and </b>

} // namespace vembra::llm
