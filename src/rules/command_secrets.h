#pragma once

#include "rules/cuts.h"

#include <span>
#include <string_view>

namespace vembra::rules {

// Passwords that are typed as options or words of programs. A line is read as a shell does; a table tells which option
// or place of which program takes one.
std::span<std::string_view const> names_of_programs();

class CommandSecrets {
public:
    CommandSecrets(std::string_view text, std::vector<Cut>& cuts)
        : m_text(text)
        , m_cuts(cuts)
    {
    }
    void read(size_t begin, size_t end, size_t program); // an index of names_of_programs()

private:
    std::string_view m_text;
    std::vector<Cut>& m_cuts;
    size_t m_done = 0;
};

} // namespace vembra::rules
