#pragma once

#include "records/chat.h"

#include <optional>
#include <span>
#include <string>
#include <string_view>

// Readable text out of single passages, for answers that no model writes.
namespace vembra::llm {

// What a passage says, without the trail of headings that it is stored with: that is there to be searched. Headings
// that name the passage in every answer aren't repeated.
std::string spoken_text_of(records::ChatCitation const&);
// Its place in the document, where that says more than the title.
std::optional<std::string> telling_place_of(records::ChatCitation const&);

std::string_view heading_of(records::ChatCitation const&); // the same place, without its version

std::string_view strip_document_header(std::string_view text); // "[Document: …]"
// One line without invisible characters. Blanks are not guessed: what needed that got it when it was stored.
std::string one_line(std::string_view text);
std::string strip_bold(std::string_view text); // the marks of found words

// Leaves out the sentences that speak of something the user doesn't want to hear of, or else the parts of sentences.
std::string remove_excluded_sentences(std::string_view text, std::span<std::string const> excluded);
bool mentions_any_term(std::span<std::string const> terms, std::string_view text, std::string_view second = {});

bool is_browser_name(std::string_view program_or_window);

// What the document calls itself, or else its title without decoration, or its file name.
std::string document_title_of(records::ChatCitation const&);

} // namespace vembra::llm
