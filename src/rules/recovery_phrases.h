#pragma once

#include "rules/cuts.h"
#include "rules/recovery_words.h"

#include <span>
#include <string_view>
#include <vector>

namespace vembra::rules {

// The words that open a wallet again. They come from published lists and mostly end with a checksum, so they are known
// wherever they stand. Behind a word that tells of them ("seed") they may also be misspelt or from another program.
class RecoveryPhrases {
public:
    RecoveryPhrases(std::string_view text, std::vector<Cut>& cuts)
        : m_text(text)
        , m_cuts(cuts)
    {
    }
    void find_all();
    void read_behind(size_t at);

private:
    enum class Gap : uint8_t {
        Plain,
        List,
        Other
    }; // between two words: blanks and numbers, signs as in lists, or others
    struct Word {
        size_t begin;
        size_t end;
        WordLists lists = 0;
        Gap gap = Gap::Plain; // before it
        bool is_numbered = false; // "7. marble"
        bool is_set_off = false; // by more than a blank
    };
    std::string_view text_of(Word const& word) const { return m_text.substr(word.begin, word.end - word.begin); }
    Word word_behind(size_t at) const;
    Word word_before(size_t end, size_t least) const;
    size_t read_run(size_t begin);
    bool cut_from(std::span<Word const> run, bool is_told);
    bool may_belong(Word const&) const;
    bool is_phrase(std::span<Word const>, bool is_told, bool is_alone) const;
    bool has_checksum(std::span<Word const>, size_t list) const;
    bool is_of_electrum(std::span<Word const>) const;
    bool cut_joined(Word const&);

    std::string_view m_text;
    std::vector<Cut>& m_cuts;
    size_t m_done = 0;
};

} // namespace vembra::rules
