#pragma once

#include "vector/tokenizer.h"

#include <string>
#include <unordered_map>

namespace vembra::vector {

// The way of BERT and its descendants: words are cut at white space and punctuation, and a word that isn't known as a
// whole becomes its longest known beginning and the longest known continuations, which are marked by a prefix.
class WordPieces : public Vocabulary {
public:
    struct TextHash : std::hash<std::string_view> {
        using is_transparent = void;
    };
    using Ids = std::unordered_map<std::string, int64_t, TextHash, std::equal_to<>>;

    WordPieces(Ids, int64_t unknown, std::string continuation_prefix, bool lower_case);

    std::vector<int64_t> pieces(std::string_view text, size_t most) const override;

private:
    void append_word(std::string const& word, std::vector<int64_t>& result) const;

    Ids m_ids;
    int64_t m_unknown;
    std::string m_continuation_prefix;
    bool m_lower_case;
};

} // namespace vembra::vector
