#pragma once

#include "base/result.h"

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// The one notion of "this text has that word", for finding passages, ranking them, judging them and cutting what is
// shown of them.
namespace vembra::storage {
class Connection;
}

namespace vembra::storage {

// A word of a question that tells one subject from another.
struct QuestionWord {
    std::vector<std::string> tokens; // folded; several for a name like "notes-2.md"
    bool has_forms = false; // the last token is what all forms of the word begin with
    std::string written = {}; // folded
    size_t slips = 0; // between the word as it was written and the one that the passages hold
    int64_t passages = 0; // that hold it
    double weight = 1; // the fewer passages hold it, the more it says

    std::string term() const; // for MATCH; quoted, so that nothing in a question is ever read as an operator
    bool operator==(QuestionWord const& other) const { return tokens == other.tokens; }
};
using QuestionWords = std::vector<QuestionWord>;

// The words of a question without those that only hold its sentences together, unless nothing is left then. A pasted
// log is a question too, so there is a limit to them.
QuestionWords question_words(std::string_view question);

// Whether any of its words does more than that: "summarize this" has nothing to look for.
bool has_subject(std::string_view question);

// Words that must stand as they do here, one behind the other.
QuestionWord phrase_word(std::string_view phrase);

// What they weigh among a vault's passages, which are counted for words without a number of them. A word that no
// passage holds becomes the one that was probably meant.
Result<void> weigh(Connection&, QuestionWords&);

// Matches what holds any of the words, and every phrase as it stands. Empty when there is nothing to look for.
std::string any_word_expression(std::span<QuestionWord const>, std::span<std::string const> phrases = {});
std::string all_words_expression(std::span<QuestionWord const>, std::span<std::string const> phrases = {});

struct WordPlace {
    size_t at;
    size_t length;
    size_t word; // its index among those looked for
};
std::vector<WordPlace> find_words(std::span<QuestionWord const>, std::string_view text);

} // namespace vembra::storage
