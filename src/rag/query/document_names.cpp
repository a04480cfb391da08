#include "rag/query/document_names.h"

#include "base/lists.h"
#include "base/text.h"
#include "rag/query/phrases.h"

#include <algorithm>

namespace vembra::rag {

namespace {
constexpr size_t SHORTEST_WORDS = 3;
constexpr size_t SHORTEST_TITLE = 10; // a shorter one stands in too many names
constexpr size_t SHORTEST_LETTERS = 5; // a shorter name stands within too many words
constexpr size_t SHORTEST_STEM = 4;
constexpr size_t SHORTEST_CODE = 6; // "rfc9110"
constexpr std::string_view DOCUMENT_EXTENSIONS[] = {"html", "htm", "mhtml", "md", "markdown", "pdf"};
constexpr std::string_view COMMON_TOKENS[] = {
    "web", "doc", "docs", "page", "file", "sample", "test", "html", "htm", "mhtml", "pdf", "md", "spec"};

std::string without_blanks(std::string text)
{
    std::erase(text, ' ');
    return text;
}

bool all_digits(std::string_view text)
{
    return std::all_of(text.begin(), text.end(), text::is_ascii_digit);
}

bool has_letter_then_digit(std::string_view text)
{
    auto const letter = std::find_if(text.begin(), text.end(), text::is_ascii_letter);
    return std::any_of(letter, text.end(), text::is_ascii_digit);
}

struct FileName {
    std::string_view stem;
    std::string_view extension;

    explicit FileName(std::string_view path)
    {
        std::string_view const name = path.substr(path.rfind('/') + 1);
        size_t const dot = name.rfind('.');
        stem = name.substr(0, dot);
        extension = dot == name.npos ? std::string_view() : name.substr(dot + 1);
    }
};

std::vector<std::string_view> pieces_of(std::string_view stem)
{
    std::vector<std::string_view> pieces;
    for (size_t from = 0; from <= stem.size();) {
        size_t const end = std::min(stem.find_first_of("_-.", from), stem.size());
        if (end > from)
            pieces.push_back(stem.substr(from, end - from));
        from = end + 1;
    }
    return pieces;
}

void add_token(std::vector<std::string_view>& tokens, std::string_view token)
{
    if (token.size() >= (all_digits(token) ? 2 : 3) && !is_one_of(token, COMMON_TOKENS) && !is_one_of(token, tokens))
        tokens.push_back(token);
}

std::vector<std::string_view> tokens_of(std::vector<std::string_view> const& pieces)
{
    std::vector<std::string_view> tokens;
    for (std::string_view piece : pieces) {
        add_token(tokens, piece);
        for (size_t from = 0; from < piece.size();) {
            bool const digits = text::is_ascii_digit(piece[from]);
            size_t end = from;
            while (end < piece.size() && text::is_ascii_digit(piece[end]) == digits)
                ++end;
            add_token(tokens, piece.substr(from, end - from));
            from = end;
        }
    }
    return tokens;
}

// "rfc9110" adds nothing to "rfc" and "9110".
std::vector<std::string_view> distinctive_tokens(std::vector<std::string_view> const& tokens)
{
    std::vector<std::string_view> distinctive;
    std::copy_if(tokens.begin(), tokens.end(), std::back_inserter(distinctive), [&](std::string_view token) {
        return !has_letter_then_digit(token) || std::none_of(tokens.begin(), tokens.end(), [&](std::string_view other) {
            return other != token && token.starts_with(other);
        });
    });
    return distinctive.size() > 1 ? distinctive : tokens;
}

bool holds_tokens(std::string_view path, std::string_view stem)
{
    std::vector<std::string_view> const pieces = pieces_of(stem);
    std::vector<std::string_view> const tokens = distinctive_tokens(tokens_of(pieces));
    auto const in_path = [&](std::string_view token) { return text::contains(path, token); };
    if (tokens.size() >= 2 && std::all_of(tokens.begin(), tokens.end(), in_path))
        return true;
    std::string plain(path);
    std::erase_if(plain, [](char c) { return !text::is_ascii_letter_or_digit(c); });
    return std::any_of(pieces.begin(), pieces.end(), [&](std::string_view piece) {
        return piece.size() >= SHORTEST_CODE && has_letter_then_digit(piece) && text::contains(plain, piece);
    });
}
} // namespace

std::string normalize_words(std::string_view text)
{
    std::string const lowered = text::lower(text);
    return text::join(text::alphanumeric_runs(lowered), " ");
}

std::string slashed(std::string_view path)
{
    std::string result = text::ascii_lower(path);
    std::replace(result.begin(), result.end(), '\\', '/');
    return result;
}

std::string normalize_scope_path(std::string_view path)
{
    return std::string(text::trim_end_chars(slashed(text::trim(path)), "/"));
}

bool file_name_matches(std::string_view requested, std::string_view path)
{
    FileName const wanted(requested);
    if (wanted.stem.size() < SHORTEST_STEM || wanted.extension.empty()
        || !std::all_of(wanted.extension.begin(), wanted.extension.end(), text::is_ascii_letter_or_digit))
        return false;
    FileName const found(path);
    if (found.extension == wanted.extension && found.stem.size() >= SHORTEST_STEM) {
        size_t const shorter = std::min(wanted.stem.size(), found.stem.size());
        if ((shorter >= 6 || wanted.stem[0] == found.stem[0])
            && text::within_edit_distance(wanted.stem, found.stem, shorter >= 8 ? 2 : 1))
            return true;
    }
    return is_one_of(wanted.extension, DOCUMENT_EXTENSIONS) && holds_tokens(path, wanted.stem);
}

DocumentNames::DocumentNames(std::span<std::string const> names)
{
    for (std::string const& name : names) {
        std::string path = slashed(text::trim(name));
        if (path.empty())
            continue;
        std::string words = normalize_words(name);
        std::string letters = without_blanks(words);
        m_names.push_back({.path = std::move(path), .words = std::move(words), .letters = std::move(letters)});
    }
}

// A short name counts as a word only: "cas" isn't meant by "gnucash".
static bool holds_name(std::string_view path, std::string_view title, std::string_view name)
{
    if (name.size() < SHORTEST_LETTERS)
        return contains_phrase_bounded(path, name) || contains_phrase_bounded(title, name);
    return text::contains(path, name) || text::contains(title, name);
}

void DocumentNames::note_existing(std::string_view path_or_url, std::string_view title)
{
    std::string const path = slashed(path_or_url);
    std::string const title_path = slashed(title);
    for (Name& name : m_names)
        name.exists |= holds_name(path, title_path, name.path);
}

bool DocumentNames::match(std::string_view path_or_url, std::string_view title) const
{
    if (m_names.empty())
        return false;
    std::string const path = slashed(path_or_url);
    std::string const title_path = slashed(title);
    if (std::any_of(
            m_names.begin(), m_names.end(), [&](Name const& name) { return holds_name(path, title_path, name.path); }))
        return true;

    std::string const path_words = normalize_words(path_or_url);
    std::string const title_words = normalize_words(title);
    std::string const path_letters = without_blanks(path_words);
    std::string const title_letters = without_blanks(title_words);
    std::string const path_name = normalize_scope_path(path_or_url);
    std::string const title_name = normalize_scope_path(title);
    return std::any_of(m_names.begin(), m_names.end(), [&](Name const& name) {
        if (name.words.size() < SHORTEST_WORDS)
            return false;
        if (holds_name(path_words, title_words, name.words)
            || (title_words.size() >= SHORTEST_TITLE && text::contains(name.words, title_words)))
            return true;
        if (name.letters.size() >= SHORTEST_LETTERS
            && (text::contains(title_letters, name.letters) || text::contains(path_letters, name.letters)
                || (title_letters.size() >= SHORTEST_TITLE && text::contains(name.letters, title_letters))))
            return true;
        return !name.exists && text::contains(name.path, '.')
            && (file_name_matches(name.path, path_name) || file_name_matches(name.path, title_name));
    });
}

} // namespace vembra::rag
