#include "base/pattern.h"

#include "base/text.h"

#include <cstdio>
#include <cstdlib>
#include <re2/re2.h>

namespace vembra {

namespace {
struct ClassName {
    char name;
    char const* inside; // what stands for it between brackets
};
constexpr ClassName CLASSES[] = {
    {'s', R"(\s\x0b\x{85}\p{Z})"},
    {'d', R"(\p{Nd})"},
    {'w', R"(\p{L}\p{M}\p{Nd}\p{Pc})"},
};

std::string widen(std::string_view expression)
{
    std::string result;
    bool in_brackets = false;
    for (size_t i = 0; i < expression.size(); ++i) {
        char const c = expression[i];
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
                inside = known.inside;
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

Pattern::Pattern(std::string_view expression)
{
    RE2::Options options;
    options.set_log_errors(false);
    options.set_max_mem(64 << 20);
    m_expression = std::make_unique<RE2>(piece(widen(expression)), options);
    if (!m_expression->ok()) {
        std::fprintf(stderr, "Broken pattern: %s\n", m_expression->error().c_str());
        std::abort();
    }
}

Pattern::~Pattern() = default;
Pattern::Pattern(Pattern&&) noexcept = default;

bool Pattern::found_in(std::string_view text) const
{
    return RE2::PartialMatch(piece(text), *m_expression);
}
bool Pattern::matches_all_of(std::string_view text) const
{
    return RE2::FullMatch(piece(text), *m_expression);
}

std::optional<Pattern::Match> Pattern::find(std::string_view text, size_t from) const
{
    std::vector<re2::StringPiece> pieces(size_t(m_expression->NumberOfCapturingGroups()) + 1);
    if (from > text.size()
        || !m_expression->Match(piece(text), from, text.size(), RE2::UNANCHORED, pieces.data(), int(pieces.size())))
        return std::nullopt;
    Match match;
    match.groups.reserve(pieces.size());
    for (re2::StringPiece const& part : pieces)
        match.groups.emplace_back(part.data(), part.size());
    return match;
}

std::vector<Pattern::Match> Pattern::find_all(std::string_view text) const
{
    std::vector<Match> matches;
    size_t from = 0;
    while (auto match = find(text, from)) {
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
