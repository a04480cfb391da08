#include "base/pattern.h"

#include "base/text.h"

#include <cstdio>
#include <cstdlib>
#include <mutex>
#include <re2/re2.h>

namespace vembra {

namespace {
enum class Alphabet { Ascii, Unicode };

struct ClassName {
    char name;
    char const* inside; // what stands for it between brackets
    char const* inside_ascii;
};
constexpr ClassName CLASSES[] = {
    {'s', R"(\s\x0b\x{85}\p{Z})", R"(\s\x0b)"},
    {'d', R"(\p{Nd})", R"(\d)"},
    {'w', R"(\p{L}\p{M}\p{Nd}\p{Pc})", R"(\w)"},
};

// What the pattern says of texts in that alphabet. Each character beyond ASCII becomes one that no ASCII text has.
std::string written_for(Alphabet alphabet, std::string_view expression)
{
    constexpr char FOREIGN = '\xff';
    std::string result;
    bool in_brackets = false;
    for (size_t i = 0; i < expression.size(); ++i) {
        char const c = expression[i];
        if (alphabet == Alphabet::Ascii && uint8_t(c) >= 0x80) {
            if (uint8_t(c) >= 0xc0) // the first byte of a character
                result += FOREIGN;
            continue;
        }
        if (c != '\\' || i + 1 == expression.size()) {
            if (c == '[' && !in_brackets)
                in_brackets = true;
            else if (c == ']' && in_brackets && expression[i - 1] != '['
                && !(expression[i - 1] == '^' && expression[i - 2] == '['))
                in_brackets = false;
            result += c;
            continue;
        }
        char const escaped = expression[++i];
        char const* inside = nullptr;
        for (ClassName const& known : CLASSES) {
            if (text::ascii_lower(escaped) == known.name)
                inside = alphabet == Alphabet::Ascii ? known.inside_ascii : known.inside;
        }
        bool const opposite = text::is_ascii_upper(escaped);
        if (!inside || (opposite && in_brackets))
            (result += '\\') += escaped;
        else if (in_brackets)
            result += inside;
        else
            ((result += opposite ? "[^" : "[") += inside) += "]";
    }
    return result;
}

re2::StringPiece piece(std::string_view text)
{
    return {text.data(), text.size()};
}
} // namespace

struct Pattern::Forms {
    explicit Forms(std::string_view expression)
        : expression(expression)
        , for_ascii(build(Alphabet::Ascii))
    {
        if (!for_ascii->ok()) // it names characters by their numbers, or is broken
            (void)for_all_texts();
    }

    RE2 const& for_text(std::string_view text)
    {
        return for_ascii->ok() && text::is_ascii(text) ? *for_ascii : for_all_texts();
    }

private:
    std::unique_ptr<RE2> build(Alphabet alphabet) const
    {
        RE2::Options options;
        options.set_log_errors(false);
        options.set_max_mem(64 << 20);
        if (alphabet == Alphabet::Ascii)
            options.set_encoding(RE2::Options::EncodingLatin1);
        return std::make_unique<RE2>(written_for(alphabet, expression), options);
    }

    RE2 const& for_all_texts()
    {
        std::call_once(is_complete, [&] {
            for_unicode = build(Alphabet::Unicode);
            if (for_unicode->ok())
                return;
            std::fprintf(stderr, "Broken pattern: %s\n", for_unicode->error().c_str());
            std::abort();
        });
        return *for_unicode;
    }

    std::string const expression;
    std::unique_ptr<RE2> const for_ascii;
    std::once_flag is_complete;
    std::unique_ptr<RE2> for_unicode;
};

Pattern::Pattern(std::string_view expression)
    : m_forms(std::make_unique<Forms>(expression))
{
}

Pattern::~Pattern() = default;
Pattern::Pattern(Pattern&&) noexcept = default;

bool Pattern::found_in(std::string_view text) const
{
    return RE2::PartialMatch(piece(text), m_forms->for_text(text));
}
bool Pattern::matches_all_of(std::string_view text) const
{
    return RE2::FullMatch(piece(text), m_forms->for_text(text));
}

static std::optional<Pattern::Match> find_with(RE2 const& form, std::string_view text, size_t from)
{
    std::vector<re2::StringPiece> pieces(size_t(form.NumberOfCapturingGroups()) + 1);
    if (from > text.size()
        || !form.Match(piece(text), from, text.size(), RE2::UNANCHORED, pieces.data(), int(pieces.size())))
        return std::nullopt;
    Pattern::Match match;
    match.groups.reserve(pieces.size());
    for (re2::StringPiece const& part : pieces)
        match.groups.emplace_back(part.data(), part.size());
    return match;
}

std::optional<Pattern::Match> Pattern::find(std::string_view text, size_t from) const
{
    return find_with(m_forms->for_text(text), text, from);
}

std::vector<Pattern::Match> Pattern::find_all(std::string_view text) const
{
    RE2 const& form = m_forms->for_text(text);
    std::vector<Match> matches;
    size_t from = 0;
    while (auto match = find_with(form, text, from)) {
        size_t const end = match->end(text);
        // After an empty match the search goes on behind the next character.
        from = end > match->begin(text) ? end
            : end < text.size()         ? end + text::character_at(text, end).length
                                        : end + 1;
        matches.push_back(std::move(*match));
    }
    return matches;
}

std::string Pattern::replace_all(std::string_view text, std::string_view replacement) const
{
    return replace_all(text, [&](Match const&) { return std::string(replacement); });
}

std::string Pattern::replace_all(
    std::string_view text, std::function<std::string(Match const&)> const& replacement) const
{
    std::string result;
    size_t done = 0;
    for (Match const& match : find_all(text)) {
        result += text.substr(done, match.begin(text) - done);
        result += replacement(match);
        done = match.end(text);
    }
    result += text.substr(done);
    return result;
}

} // namespace vembra
