#pragma once

#include "rag/query/terms.h"
#include "records/chat.h"

#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace vembra::rag {

// What one passage says, with its title and place, in lower case.
struct PassageEvidence {
    std::string text;
    TokenSet tokens;
    TokenSet stems;

    explicit PassageEvidence(records::ChatCitation const&);
};

// What the best passages say, one by one and together.
struct Evidence {
    std::vector<PassageEvidence> passages;
    TokenSet tokens;
    TokenSet stems;

    explicit Evidence(std::span<records::ChatCitation const>);
    bool covers(std::string_view term) const { return term_covered(term, tokens, stems); }
    bool contains(std::string_view lowered) const; // as a plain part of a text
};

// Whether the question names a detail that an answer must show, and no passage does: a ticket number, a date, an
// identifier of code, the code name of a project, a year.
bool misses_a_named_detail(std::string_view question, std::span<records::ChatCitation const> citations,
    Evidence const& evidence, int current_year);

} // namespace vembra::rag
