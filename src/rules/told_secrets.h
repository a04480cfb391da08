#pragma once

#include "rules/cuts.h"
#include "rules/secret_names.h"
#include "rules/written_values.h"

#include <span>
#include <string_view>
#include <vector>

namespace vembra::rules {

// What only the conversation gives away: "I can't log in. – They've reset it to …", "press …, then the star". Words
// that tell of secrets say what a text is about; what is told a little further is judged by that.
class ToldSecrets {
public:
    ToldSecrets(std::string_view text, std::vector<Cut>& cuts)
        : m_text(text)
        , m_cuts(cuts)
    {
    }
    void note(size_t begin, size_t end, SecretName const&); // in their order
    // Then each digit and other character that a secret may have or begin with.
    void read_at(size_t at);
    // When all others are found. What was a secret once is one again, and who tells one secret may tell a second:
    // `maybe` are words that are called so and look like any other.
    void find_again(std::span<Cut const> maybe);

private:
    // What was said last, and where.
    struct Topic {
        size_t login = 0;
        size_t sign_in = 0;
        size_t password = 0;
        size_t pin = 0;
        size_t code = 0;
        size_t lock = 0;
    };
    struct Noted {
        size_t end;
        size_t Topic::*topic;
    };
    size_t Topic::*topic_of(size_t begin, size_t end, SecretName const&) const;
    void read_answer(size_t begin);
    std::string_view lead_before(size_t begin) const;
    bool is_password(WrittenValue const&) const;
    bool is_remembered(WrittenValue const&, bool is_about) const;
    size_t end_of_code(WrittenValue const&) const;
    bool is_code(WrittenValue const&, size_t end) const;
    struct Number {
        size_t begin;
        size_t end;
        uint16_t lead; // what the words before and behind it say
        uint16_t next;
        bool is_listed; // behind a colon
        bool is_end; // of what is said
    };
    bool is_number_of_lock(Number const&) const;
    bool is_in_other_script(size_t begin) const;
    bool is_phrase(WrittenValue const&, std::string_view lead) const;

    std::string_view m_text;
    std::vector<Cut>& m_cuts;
    std::vector<Noted> m_noted;
    Topic m_topic;
    size_t m_asked = 0; // where a question was that somebody answers to sign in
    size_t m_next = 0; // of what was noted
    size_t m_at = 0; // all before it is read
};

} // namespace vembra::rules
