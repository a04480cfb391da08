// Written by hand, because a pattern that looks for the end of each key searches the whole text again for every key
// without one.
#include "rules/private_keys.h"

#include "base/text.h"

#include <algorithm>
#include <string_view>

namespace vembra::rules {

namespace {
constexpr std::string_view MARK = "[REDACTED_PRIVATE_KEY]";
constexpr std::string_view BEGIN = "-----BEGIN ";
constexpr std::string_view END = "-----END ";
constexpr std::string_view LABEL = "PRIVATE KEY";
constexpr std::string_view DASHES = "-----";
constexpr size_t SHORTEST_BODY = 16;
constexpr size_t LONGEST_HEADERS = 4096;
constexpr size_t LINE_OF_KEY = 40; // every line but the last is longer
constexpr size_t NONE = std::string_view::npos;

bool is_key_character(char c)
{
    return text::is_ascii_letter_or_digit(c) || c == '+' || c == '/' || c == '=' || c == '\\';
}
bool is_blank(char c)
{
    return c == ' ' || c == '\t' || c == '\r' || c == '\n';
}
bool is_line_end(char c)
{
    return c == '\r' || c == '\n';
}

template <typename Predicate> size_t skip(std::string_view text, size_t at, Predicate const& predicate)
{
    while (at < text.size() && predicate(text[at]))
        ++at;
    return at;
}

// The end of a boundary line such as "-----BEGIN RSA PRIVATE KEY-----" that starts at `at`.
size_t boundary_end(std::string_view text, size_t at, std::string_view opening)
{
    if (!text.substr(at).starts_with(opening))
        return NONE;
    size_t const from = at + opening.size();
    size_t const to =
        skip(text, from, [](char c) { return text::is_ascii_upper(c) || text::is_ascii_digit(c) || c == ' '; });
    std::string_view words = text.substr(from, to - from);
    if (constexpr std::string_view OF_PGP = " BLOCK"; words.ends_with(OF_PGP))
        words.remove_suffix(OF_PGP.size());
    if (!words.ends_with(LABEL) || !text.substr(to).starts_with(DASHES))
        return NONE;
    words.remove_suffix(LABEL.size());
    if (!words.empty() && (words.front() == ' ' || words.back() != ' ' || text::contains(words, "  ")))
        return NONE;
    return to + DASHES.size();
}

struct Boundary {
    size_t at = NONE;
    size_t end = NONE;
};

Boundary find_boundary(std::string_view text, size_t from, std::string_view opening)
{
    for (size_t at = from; (at = text.find(opening, at)) != NONE; ++at) {
        if (size_t const end = boundary_end(text, at, opening); end != NONE)
            return {at, end};
    }
    return {};
}

// Lines like "Proc-Type: 4,ENCRYPTED" before the key itself.
size_t skip_headers(std::string_view text, size_t at)
{
    std::string_view const near = text.substr(0, std::min(text.size(), at + LONGEST_HEADERS));
    for (;;) {
        size_t const colon = skip(near, at, [](char c) { return text::is_ascii_letter_or_digit(c) || c == '-'; });
        if (colon == at || colon == near.size() || near[colon] != ':')
            return at;
        size_t const line_end = skip(near, colon, [](char c) { return !is_line_end(c); });
        size_t const next = skip(near, line_end, is_line_end);
        if (next == line_end)
            return at;
        at = next;
    }
}

size_t body_end(std::string_view text, size_t at)
{
    size_t const end = skip(text, at, [](char c) { return is_key_character(c) || is_blank(c); });
    return end - at >= SHORTEST_BODY ? end : NONE;
}

// Where a key without an end boundary stops: at the first character that can't belong to one.
size_t truncated_end(std::string_view text, size_t after_begin)
{
    size_t at = skip(text, after_begin, is_blank);
    if (at == after_begin) {
        // Pasted from JSON or a log, the line breaks are written out.
        while (text.substr(at).starts_with("\\n") || text.substr(at).starts_with("\\r"))
            at += 2;
        if (at == after_begin)
            return NONE;
    }
    size_t const end = body_end(text, skip_headers(text, at));
    return end != NONE ? end : body_end(text, after_begin + 1);
}

// How much of a text that begins inside a key still belongs to it.
size_t rest_of_key(std::string_view text, bool& inside_key)
{
    size_t done = 0;
    for (;;) {
        size_t const word = skip(text, done, is_blank);
        if (word == text.size())
            return done;
        if (size_t const end = boundary_end(text, word, END); end != NONE) {
            inside_key = false;
            return end;
        }
        size_t const word_end = skip(text, word, is_key_character);
        size_t const next = skip(text, word_end, is_blank);
        bool const last_line = (done > 0 && next == text.size()) || boundary_end(text, next, END) != NONE;
        if (word_end == word || (word_end - word < LINE_OF_KEY && !last_line)) {
            inside_key = false;
            return done;
        }
        done = word_end;
    }
}
} // namespace

uint32_t cut_private_keys(std::string& text, bool& inside_key)
{
    std::string_view const all = text;
    std::string result;
    uint32_t count = 0;
    size_t done = 0;
    auto const cut = [&](size_t from, size_t to) {
        result.append(all, done, from - done);
        result += MARK;
        done = to;
        ++count;
    };

    if (inside_key) {
        if (size_t const end = rest_of_key(all, inside_key); end > 0)
            cut(0, end);
    }
    Boundary end {0, 0}; // the next one behind the key at hand; nothing is searched twice
    size_t from = done;
    for (Boundary begin; (begin = find_boundary(all, from, BEGIN)).at != NONE; from = std::max(done, begin.end)) {
        if (end.at != NONE && end.at < begin.end)
            end = find_boundary(all, begin.end, END);
        if (end.at != NONE) {
            cut(begin.at, end.end);
            continue;
        }
        size_t const stop = truncated_end(all, begin.end);
        if (stop != NONE)
            cut(begin.at, stop);
        inside_key = (stop != NONE ? stop : skip(all, begin.end, is_blank)) == all.size();
    }
    if (count > 0) {
        result.append(all, done);
        text = std::move(result);
    }
    return count;
}

} // namespace vembra::rules
