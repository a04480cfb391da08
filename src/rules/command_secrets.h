#pragma once

#include "rules/cuts.h"

#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

namespace vembra::rules {

// Passwords that are typed as options or words of programs. A line is read as a shell does; a table tells which option
// or place of which program takes one.
std::span<std::string_view const> names_of_programs();

enum class PlaceOfSecret : uint8_t;

class CommandSecrets {
public:
    CommandSecrets(std::string_view text, std::vector<Cut>& cuts)
        : m_text(text)
        , m_cuts(cuts)
    {
    }
    void read(size_t begin, size_t end, size_t program); // an index of names_of_programs()

private:
    struct Word;
    std::vector<Word> words_at(size_t begin, size_t program);
    void read_echo(std::span<Word const>);
    void read_word(std::span<Word const>, size_t number, bool is_behind_slash);
    void read_option(std::span<Word const>, std::string_view option, PlaceOfSecret);
    void cut(size_t begin, size_t end);
    void cut_rest(Word const&, size_t from);

    std::string_view m_text;
    std::vector<Cut>& m_cuts;
    size_t m_done = 0;
};

} // namespace vembra::rules
