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

// Words with a letter and a digit, and nothing but signs between these.
template <typename Found> void find_mixed_words(std::string_view text, Found const& found)
{
    enum : uint8_t { None = 0, Letter = 1, Digit = 2, Sign = 4 };
    static constexpr auto KINDS = [] {
        std::array<uint8_t, 256> kinds {};
        for (int c = 0; c < 256; ++c)
            kinds[size_t(c)] = text::is_ascii_letter(char(c)) ? Letter
                : text::is_ascii_digit(char(c))               ? Digit
                : is_any(char(c), "!#$%&*+?^~@_.-")           ? Sign
                                                              : None;
        return kinds;
    }();
    auto const belongs = [](char c) { return text::is_ascii_letter_or_digit(c) || c == '_' || c == '-' || c == '.'; };
    uint8_t last = None;
    for (size_t at = 0; at < text.size(); ++at) {
        uint8_t const kind = KINDS[uint8_t(text[at])];
        bool const is_mixed = (kind | last) == (Letter | Digit) && kind != last;
        if (kind != Sign)
            last = kind;
        if (!is_mixed)
            continue;
        size_t begin = at, end = at;
        while (begin > 0 && at - begin < 200 && belongs(text[begin - 1]))
            --begin;
        while (end < text.size() && belongs(text[end]))
            ++end;
        found(begin, end);
        at = end;
        last = None;
    }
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
    signs.finder.find_all(all, [&](size_t begin, size_t end, uint16_t sign) {
        if (sign >= Signs::PROGRAMS)
            commands.read(begin, end, sign - Signs::PROGRAMS);
        else if (sign >= Signs::PUBLISHED)
            published.read(begin, end, sign - Signs::PUBLISHED);
        else if (secret_names()[sign].kind == SecretKind::Phrase)
            phrases.read_behind(end);
        else {
            told.read(begin, end, secret_names()[sign]);
            if (secret_names()[sign].kind < SecretKind::SignIn)
                named.read(begin, end, secret_names()[sign]);
        }
    });
    phrases.find_all();
    find_mixed_words(all, [&](size_t begin, size_t end) {
        published.read_mixed(begin, end);
        named.read_mixed(begin, end);
    });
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
