#pragma once

#include "rules/cuts.h"

#include <span>
#include <string_view>

namespace vembra::rules {

// The words by which texts tell that a password, a code, a key or a login stands beside them, behind them, below them
// or in their column: in settings, source text, notes, sentences and tables alike.
std::span<std::string_view const> names_of_secrets();

// Reads the surroundings of these words, in their order, and cuts what looks like the secret. How much it must look
// like one depends on how clearly the text says so.
class NamedSecrets {
public:
    NamedSecrets(std::string_view text, std::vector<Cut>& cuts)
        : m_text(text)
        , m_cuts(cuts)
    {
    }
    void read(size_t begin, size_t end, size_t name); // an index of names_of_secrets()
    // A word with letters and digits next to each other.
    void read_mixed(size_t begin, size_t end);

private:
    struct Name;
    struct Value;
    struct Walk;
    bool look_behind(Name const&);
    bool look_before(Name const&);
    bool look_for_login(Name const&);
    bool take_option(Name const&);
    bool take_parameter(Name const&);
    bool take_codes(Name const&);
    bool judge(Name const&, Walk const&, Value const&);
    bool judge_key(Name const&, Walk const&, Value const&);
    bool judge_number(Name const&, Walk const&, Value const&);
    bool judge_phrase(Name const&, Walk const&, Value const&);
    bool cut(Value const&, std::string_view mark);

    Value value_at(size_t at, bool is_assigned) const;
    Value quoted_at(size_t quote) const;
    bool ends(size_t at) const;
    bool ends_line(size_t at) const;
    bool is_cell(size_t begin, size_t end) const;
    bool is_below_login(Name const&) const;
    bool is_last_argument(Value const&) const;
    bool is_source_text(size_t begin, size_t end) const;

    std::string_view m_text;
    std::vector<Cut>& m_cuts;
    size_t m_done = 0; // nothing before it is looked at again
    size_t m_table_end = 0; // of the last one with a column of passwords
};

} // namespace vembra::rules
