#pragma once

#include "llm/answer/citation_classes.h"
#include "storage/search/question_words.h"

#include <string>
#include <string_view>

// The one sentence that a person reads first.
namespace vembra::llm {

// Finds the sentence that answers a question: by what the question's words weigh together, and by what it asks for. A
// price is told with an amount, and "when" with a time.
class KeySentences {
public:
    KeySentences(std::string_view question, storage::QuestionWords words);

    // The sentence that answers by itself; empty when none does.
    std::string answer_in(Citations const& documents) const;

    // The one that comes nearest, whether it answers or not.
    std::string nearest_in(Citations const& documents) const { return best_of(documents, 0); }

    bool asks_for_list() const { return m_lists; }

    // "Where is the birthday party" asks for no file, unless one is called so.
    bool asks_for_file(Citations const& documents) const;

    // Whether a document's name holds the whole question: "summarise the roof offer".
    bool name(records::ChatCitation const& document) const;

    // How much of the question a document holds, from 0 to 1.
    double share_of(records::ChatCitation const& document) const;

private:
    struct Asked; // an amount, a time, a number

    std::string best_of(Citations const& documents, double least_share) const;
    double share_in(std::string_view text) const;
    double rate(std::string_view sentence, std::vector<double> const& held_around) const;
    bool says_more_than_question(std::string_view sentence) const;

    storage::QuestionWords m_words;
    Asked const* m_asked = nullptr;
    std::vector<bool> m_is_told; // the words that what is asked for stands for: "cost" by "389 euros"
    double m_weight = 0; // of all words
    bool m_lists = false;
    bool m_asks_for_file = false;
    bool m_needs_more = false; // than one sentence
    bool m_asks_for_person = false;
};

} // namespace vembra::llm
