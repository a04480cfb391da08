#pragma once

#include "rules/cuts.h"
#include "rules/secret_names.h"
#include "rules/written_values.h"

#include <span>
#include <string_view>
#include <vector>

namespace vembra::rules {

// Reads the surroundings of each word that tells of a secret, and cuts what looks like the secret itself: beside the
// word, behind it, below it or in its column, in settings, source text, notes, sentences and tables alike. How much it
// must look like one depends on how clearly the text says so.
class NamedSecrets {
public:
    NamedSecrets(std::string_view text, std::vector<Cut>& cuts)
        : m_text(text)
        , m_cuts(cuts)
    {
    }
    void read(size_t begin, size_t end, SecretName const&); // in their order
    // A word with letters and digits. It may be a password although nothing says so.
    void read_mixed(size_t begin, size_t end);
    // Words that are called a password and look like any other: "the password is marzipan."
    std::span<Cut const> maybe() const { return m_maybe; }

private:
    // What names something, and the whole word that it's a part of.
    struct Name {
        size_t begin;
        size_t end;
        size_t word_begin;
        size_t word_end;
        SecretKind kind;
        std::string_view suffix; // as in "password_hint"; endings like "passwords" don't count
        bool is_quoted;

        bool is_number() const { return kind == SecretKind::Pin || kind == SecretKind::Code; }
        bool is_key() const { return kind == SecretKind::Key || kind == SecretKind::Secret; }
        bool is_password() const { return kind == SecretKind::Password || kind == SecretKind::Pass; }
    };
    // How clearly something is said to be the secret, the least first.
    enum class Bond : uint8_t { Beside, Below, Told, Assigned };
    enum class Step : uint8_t { Passed, Word, End, Found };
    // What was passed on the way from the name to where it stands now.
    struct Walk {
        size_t at = 0;
        Bond bond = Bond::Beside;
        size_t words = 0;
        size_t breaks = 0; // of lines
        bool is_far = false; // behind a comma
        size_t words_before_comma = 0;
        bool is_call = false;
        bool is_argument = false; // behind a quoted name, as in "define('DB_PASSWORD', '…')"
        bool is_tight = false; // "name=value"
        bool is_about = false; // "password for the wifi"
        bool is_set_off = false; // behind a colon, further right in the next line
        std::string_view last_word;

        Step pass(size_t size)
        {
            at += size;
            return Step::Passed;
        }
        Step restart(size_t from)
        {
            *this = {.at = from};
            return Step::Passed;
        }
    };

    Name name_at(size_t begin, size_t end, SecretKind) const;
    bool is_other(Name const&, SecretName const&) const;
    bool read_columns(Name const&);

    bool look_behind(Name const&);
    Step pass_line(Name const&, Walk&) const;
    Step pass_sign(Name const&, Walk&, TextMark const&);
    Step pass_assignment(Name const&, Walk&, TextMark const&);
    static Step pass_dash(Walk&, TextMark const&);
    Step pass_tag(Name const&, Walk&, TextMark const&) const;
    Step pass_bracket(Name const&, Walk&, TextMark const&);
    Step pass_comma(Name const&, Walk&, TextMark const&) const;
    Step read_quoted(Name const&, Walk&);
    Step read_word(Name const&, Walk&);
    bool pass_known_word(Name const&, Walk&, WrittenValue const&) const;
    Step pass_word(Name const&, Walk&, WrittenValue const&) const;
    bool look_before(Name const&);
    bool look_for_shown_once(Name const&);
    bool take_option(Name const&);
    bool take_parameter(Name const&);
    bool take_codes(Name const&);
    bool look_for_login(Name const&);
    // Where a value stands behind the name of who signs in.
    struct LoginPlace {
        size_t words; // between them
        char separator;
        bool is_below;
    };
    bool is_login_password(Name const&, WrittenValue const&, LoginPlace const&) const;
    bool is_said_beside_login(size_t begin, size_t end) const;
    bool is_below_words_for_login(size_t line, size_t most_lines) const;

    // Whether the value is the secret; then it's cut.
    bool judge(Name const&, Walk const&, WrittenValue const&);
    bool judge_quoted(Name const&, WrittenValue const&);
    bool judge_password(Name const&, Walk const&, WrittenValue const&);
    bool is_in_other_script(Name const&, Walk const&, WrittenValue const&) const;
    Looks needed_looks(Name const&, Walk const&, WrittenValue const&) const;
    Looks needed_beside(Name const&, Walk const&, WrittenValue const&) const;
    bool is_in_place(Name const&, Walk const&, WrittenValue const&) const;
    bool judge_phrase(Name const&, Walk const&, WrittenValue const&);
    bool judge_key(Name const&, Walk const&, WrittenValue const&);
    bool is_plain_secret(Name const&, Walk const&, WrittenValue const&) const;
    bool is_called_key(Name const&, Walk const&, WrittenValue const&, bool is_key) const;
    bool is_called_secret(Name const&, Walk const&, WrittenValue const&, bool is_key) const;
    bool is_other_pass(Name const&) const;
    bool is_quoted_phrase(Name const&, WrittenValue const&) const;
    bool is_quoted_setting(Name const&, WrittenValue const&) const;
    bool is_of_system(Name const&, WrittenValue const&) const;
    bool judge_number(Name const&, Walk const&, WrittenValue const&);
    void cut_further(size_t at, size_t most_words);

    bool cut_codes(WrittenValue const& first);
    bool is_pin(Name const&, Walk const&, WrittenNumber const&) const;
    bool is_mixed_code(Name const&, Walk const&, WrittenValue const&, bool is_of_door) const;
    // A number that may open something, and what is said of it.
    struct DoorCode {
        std::string named; // the word that it stands behind
        std::string_view text;
        size_t end;
        size_t digits;
        bool is_of_door = false; // "gate code"
        bool has_word_before = false;
        bool is_named_so = false; // "Türcode"
        bool has_sign = false; // "4711#"
        bool has_groups = false; // "34-12"
        bool is_combination = false; // "34-12-78"
        bool is_of_rings = false; // which are turned to open a lock
        bool is_year = false;
    };
    DoorCode door_code_at(Name const&, WrittenValue const& number) const;
    bool is_door_code(Name const&, Walk const&, DoorCode const&) const;
    bool is_told_as_code(Name const&, Walk const&, DoorCode const&) const;
    static bool is_code_beside(Name const&, Walk const&, DoorCode const&);
    bool is_set_by_call(Name const&) const;
    bool is_below_login(Name const&) const;
    bool is_of_network(Name const&) const;
    bool cut(WrittenValue const&, std::string_view mark = SECRET_MARK);

    std::string_view m_text;
    std::vector<Cut>& m_cuts;
    std::vector<Cut> m_maybe;
    size_t m_done = 0; // nothing before it is looked at again
    size_t m_table_end = 0; // of the last one with a column of passwords
};

} // namespace vembra::rules
