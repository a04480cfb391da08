#pragma once

#include "llm/answer/citation_classes.h"

#include <string>
#include <string_view>
#include <vector>

namespace vembra::llm {

// The words of a question, weighed by the passages found: where all of them speak of git, "git" tells little.
class WantedWords {
public:
    WantedWords() = default; // wants nothing
    WantedWords(std::string_view question, Citations const& passages);

    struct Match {
        size_t words = 0; // that a text has, in any form
        double share = 0; // of the weight of all
    };
    Match in(std::string_view text) const;

private:
    struct Word {
        std::string text;
        double weight;
    };
    std::vector<Word> m_words;
    double m_weight = 0;
};

} // namespace vembra::llm
