#pragma once

#include "storage/storage.h"

#include <span>

namespace vembra::storage::documents {

// A word of a question that tells one subject from another.
struct QuestionWord {
    std::string beginning; // of all its forms, in lower case: "databas" of databases
    int64_t passages = 0; // that hold it
    double weight = 0; // the fewer passages hold it, the more it says

    // Whether a folded text begins with one of its forms.
    bool is_form(std::string_view text) const;
};

// The words of a question with what they weigh in a vault's database. A question that is all in quotation marks has
// none: it is looked for as it stands.
Result<std::vector<QuestionWord>> weigh_question_words(Connection&, std::string_view question);

struct WordPlace {
    size_t at;
    size_t word; // its index among those looked for
};
std::vector<WordPlace> find_words(std::span<QuestionWord const>, std::string_view text);

// Matches passages that hold any of the words. Words that stand nearly everywhere are left out beside rarer ones: to
// rank all passages that hold them takes long and changes little.
std::string any_word_expression(std::span<QuestionWord const>);

} // namespace vembra::storage::documents
