#pragma once

#include "base/time.h"
#include "rag/result.h"
#include "records/chat.h"
#include "storage/search/question_words.h"

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace vembra::llm {

// What was found, for an assistant that pays for each byte that it reads: one text for each passage, numbered, with its
// date and path, and what it takes to read on there. The nearest passages come whole, and of the others a stretch each.
// What only has a word in common with the question is left out, unless its meaning or a model spoke for it. A window
// that was open several times stands where it is found first.
std::vector<std::string> write_for_assistants(rag::RetrievalResult const&, TimeZone const&);
// The same for passages that were found by words and cut already.
std::vector<std::string> write_cut_passages(
    std::span<storage::QuestionWord const>, std::span<records::ChatCitation const>, TimeZone const&);

// Stands before the name of a file that lies where the one before it does.
inline constexpr std::string_view SAME_FOLDER = ".../";

// Where a passage stands in its document; nothing where it stands under no heading, whatever its label says.
std::string_view told_place(std::optional<std::string> const& locator_label);

} // namespace vembra::llm
