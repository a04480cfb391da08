#include "rules/secrets.h"

#include "base/text.h"
#include "rules/character_set.h"
#include "rules/command_secrets.h"
#include "rules/cuts.h"
#include "rules/named_secrets.h"
#include "rules/private_keys.h"
#include "rules/published_secrets.h"
#include "rules/recovery_phrases.h"
#include "rules/sign_finder.h"
#include "rules/told_secrets.h"

namespace vembra::rules {

std::atomic<uint64_t> REDACTED_TOKENS_TOTAL = 0;
std::atomic<uint64_t> BLOCKED_EVENTS_TOTAL = 0;

namespace {
// All that may tell of a secret is looked for in one pass.
struct Signs {
    static constexpr uint16_t PUBLISHED = 10'000;
    static constexpr uint16_t PROGRAMS = 20'000;

    static std::vector<SignFinder::Sign> all()
    {
        std::vector<SignFinder::Sign> result;
        auto const add = [&](std::span<std::string_view const> words, uint16_t first) {
            for (size_t i = 0; i < words.size(); ++i)
                result.push_back({words[i], uint16_t(first + i)});
        };
        for (SecretName const& name : secret_names())
            result.push_back({name.text, uint16_t(result.size())});
        add(signs_of_published_secrets(), PUBLISHED);
        add(names_of_programs(), PROGRAMS);
        return result;
    }
    SignFinder const finder {all()};
};

struct Word {
    size_t begin;
    size_t end;
};

// The word with the digit at `at` if a letter stands beside it, or signs alone between them; or else nothing up to
// where the number ends.
Word mixed_word_at(std::string_view text, size_t at)
{
    constexpr size_t LONGEST = 200;
    constexpr CharacterSet SIGNS = "!#$%&*+?^~@_.-";
    auto const belongs = [](char c) { return text::is_ascii_letter_or_digit(c) || is_any(c, "_-."); };
    size_t before = at, behind = at;
    while (before > 0 && SIGNS.has(text[before - 1]))
        --before;
    while (behind < text.size() && text::is_ascii_digit(text[behind]))
        ++behind;
    size_t const end = behind;
    if (before == 0 || !text::is_ascii_letter(text[before - 1])) {
        while (behind < text.size() && SIGNS.has(text[behind]))
            ++behind;
        if (behind == text.size() || !text::is_ascii_letter(text[behind]))
            return {end, end};
        at = behind;
    }
    Word word {at, at};
    while (word.begin > 0 && at - word.begin < LONGEST && belongs(text[word.begin - 1]))
        --word.begin;
    while (word.end < text.size() && belongs(text[word.end]))
        ++word.end;
    return word;
}

// What secrets have that words don't, and quotation marks.
constexpr auto IS_STRIKING = [] {
    std::array<bool, 256> result {};
    for (char const c : std::string_view("0123456789!&\"\xc2\xe2\n"))
        result[uint8_t(c)] = true;
    return result;
}();
size_t next_striking(std::string_view text, size_t at)
{
    while (at < text.size() && !IS_STRIKING[uint8_t(text[at])])
        ++at;
    return at;
}
} // namespace

static Redacted redact(std::string_view text, bool& inside_key)
{
    static Signs const& signs = *new Signs; // for good: a thread may still redact when the program ends
    Redacted result {std::string(text)};
    result.count = cut_private_keys(result.text, inside_key);
    std::string_view const all = result.text;
    std::vector<Cut> cuts;
    std::vector<Cut> by_name; // of two marks for the same secret, the other says more
    PublishedSecrets published(all, cuts);
    CommandSecrets commands(all, cuts);
    RecoveryPhrases phrases(all, cuts);
    NamedSecrets named(all, by_name);
    ToldSecrets told(all, by_name);
    std::span<SecretName const> const names = secret_names();
    for (auto const& [begin, end, sign] : signs.finder.find_all(all)) {
        if (sign >= Signs::PROGRAMS)
            commands.read(begin, end, sign - Signs::PROGRAMS);
        else if (sign >= Signs::PUBLISHED)
            published.read(begin, end, sign - Signs::PUBLISHED);
        else if (names[sign].kind == SecretKind::Phrase)
            phrases.read_behind(end);
        else {
            told.note(begin, end, names[sign]);
            if (names[sign].kind < SecretKind::SignIn)
                named.read(begin, end, names[sign]);
        }
    }
    phrases.find_all();
    for (size_t at = next_striking(all, 0), done = 0; at < all.size(); at = next_striking(all, at + 1)) {
        if (all[at] == '\n') {
            published.read_line(at);
            continue;
        }
        told.read_at(at);
        if (at < done || !text::is_ascii_digit(all[at]))
            continue;
        Word const word = mixed_word_at(all, at);
        done = word.end;
        if (word.begin == word.end)
            continue;
        published.read_mixed(word.begin, word.end);
        named.read_mixed(word.begin, word.end);
    }
    published.read_line(all.size());
    told.find_again(named.maybe());
    cuts.insert(cuts.end(), by_name.begin(), by_name.end());
    result.count += apply_cuts(std::move(cuts), result.text);
    if (result.text == text)
        result.count = 0; // "password=[REDACTED]" was found again
    if (result.count > 0)
        REDACTED_TOKENS_TOTAL += result.count;
    return result;
}

Redacted redact_secrets_counted(std::string_view text)
{
    bool inside_key = false;
    return redact(text, inside_key);
}

std::string redact_secrets(std::string_view text)
{
    return redact_secrets_counted(text).text;
}

Redacted PieceRedactor::redact(std::string_view piece)
{
    return rules::redact(piece, m_in_private_key);
}

} // namespace vembra::rules
