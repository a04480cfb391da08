#pragma once

#include "records/chat.h"

#include <span>
#include <string>
#include <string_view>
#include <vector>

// Readable text out of single passages, for answers that no model writes.
namespace vembra::llm {

// From where the text proper begins, cut at the end of a sentence where that loses little.
std::string passage_excerpt(std::string_view snippet, size_t most_characters);
std::string truncate_at_sentence(std::string_view text, size_t most_characters);
std::string_view strip_document_header(std::string_view text); // "[Document: …]"
// Without the lines that tell where in its document a passage stands: nobody wrote those.
std::string strip_trails(std::string_view text);
// One line without invisible characters. Blanks are not guessed: what needed that got it when it was stored.
std::string one_line(std::string_view text);
std::string strip_bold(std::string_view text); // the marks of found words
std::string bold_in_markdown(std::string_view text);

// Leaves out the sentences that speak of something the user doesn't want to hear of, or else the parts of sentences.
std::string remove_excluded_sentences(std::string_view text, std::span<std::string const> excluded);
bool mentions_any_term(std::span<std::string const> terms, std::string_view text, std::string_view second = {});

// In lower case, so that "project plan" is found in "Project_Plan.docx".
std::string without_separators(std::string_view name);

// What the document calls itself, or else its title without decoration, or its file name.
std::string document_title_of(records::ChatCitation const&);

} // namespace vembra::llm
