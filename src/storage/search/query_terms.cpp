#include "storage/search/query_terms.h"

#include "base/lists.h"
#include "base/text.h"
#include "storage/search/quoted_text.h"

#include <algorithm>
#include <array>
#include <fmt/format.h>

namespace vembra::storage::documents {

static constexpr std::string_view JOINERS = "#+-._";
static constexpr std::string_view AROUND_KEYWORDS = "\"'(),:;[]{}";
static constexpr std::string_view AROUND_TERMS = "!\"'(),:;?[]{}";

static constexpr std::array<std::string_view, 69> STOP_WORDS = {"who", "what", "when", "where", "why", "how", "which",
    "is", "are", "was", "were", "be", "been", "being", "the", "a", "an", "and", "or", "of", "in", "on", "at", "to",
    "for", "with", "by", "from", "tell", "me", "about", "give", "please", "can", "you", "my", "mine", "our", "ours",
    "your", "yours", "their", "theirs", "his", "her", "hers", "its", "author", "authors", "authored", "wrote",
    "written", "create", "created", "paper", "papers", "document", "documents", "file", "files", "show", "find",
    "located", "location", "path", "folder", "directory", "here", "there"};

static bool has_any_of(std::string_view text, std::string_view characters)
{
    return text.find_first_of(characters) != text.npos;
}

static bool has_word_character(std::string_view text)
{
    for (auto const& character : text::characters(text)) {
        if (text::is_letter_or_number(character.value))
            return true;
    }
    return false;
}

// Letters, digits and `others` of a text, in lower case.
static std::string reduced(std::string_view text, std::string_view others)
{
    std::string result;
    for (auto const& [value, at, length] : text::characters(text)) {
        if (text::is_letter_or_number(value) || (value < 0x80 && text::contains(others, char(value))))
            result += text.substr(at, length);
    }
    return text::ascii_lower(result);
}

static std::vector<std::string_view> split_at_any_of(std::string_view text, std::string_view separators)
{
    std::vector<std::string_view> parts;
    for (size_t at = 0; (at = text.find_first_not_of(separators, at)) != text.npos;) {
        size_t const end = std::min(text.find_first_of(separators, at), text.size());
        parts.push_back(text.substr(at, end - at));
        at = end;
    }
    return parts;
}

static bool is_language_token(std::string_view token)
{
    return std::ranges::any_of(std::array {"c++", "c#", "g++", "f#"},
        [&](std::string_view name) { return text::equals_ignoring_ascii_case(token, name); });
}

struct Keyword {
    std::string text;
    bool is_protected; // it counts even when it is a stop word
};

static bool is_dotted_extension(std::string_view word)
{
    return word.size() > 1 && word[0] == '.'
        && std::all_of(word.begin() + 1, word.end(), [](char c) { return text::is_ascii_letter_or_digit(c); });
}

static void collect_keywords(std::string_view word, std::vector<Keyword>& keywords)
{
    std::string const lower = text::ascii_lower(word);
    auto const protect = [&](std::string text) {
        if (!text.empty())
            keywords.push_back({std::move(text), true});
    };
    if (is_language_token(lower) || lower.ends_with("++") || (lower.ends_with("#") && lower.size() < 7))
        return protect(reduced(lower, "#+"));
    if (is_dotted_extension(lower))
        return protect(lower.substr(1));
    if (auto const parts = split_at_any_of(word, "./\\"); parts.size() >= 2) {
        for (std::string_view part : parts)
            protect(reduced(part, "#+"));
        return;
    }
    std::string run;
    auto const finish_run = [&] {
        if (has_word_character(run))
            keywords.push_back({text::ascii_lower(run), false});
        run.clear();
    };
    for (auto const& [value, at, length] : text::characters(word)) {
        if (text::is_letter_or_number(value) || value == U'#' || value == U'+')
            run += word.substr(at, length);
        else
            finish_run();
    }
    finish_run();
}

std::vector<std::string> query_keywords(std::string_view text, bool fallback)
{
    std::vector<Keyword> candidates;
    for (std::string_view piece : text::words(text)) {
        if (std::string_view const word = text::trim_chars(piece, AROUND_KEYWORDS); !word.empty())
            collect_keywords(word, candidates);
    }
    std::vector<std::string> selected;
    for (auto const& [keyword, is_protected] : candidates) {
        if (selected.size() < 12 && (is_protected || !is_one_of(keyword, STOP_WORDS)))
            add_new(selected, keyword);
    }
    if (!fallback || !selected.empty())
        return selected;
    for (Keyword const& candidate : candidates) {
        if (selected.size() < 8)
            add_new(selected, candidate.text);
    }
    return selected;
}

static std::string exact_term(std::string_view text)
{
    return fmt::format("\"{}\"", text);
}

std::string fts_prefix_term(std::string_view word)
{
    return text::char_len(word) >= 2 ? exact_term(word) + "*" : exact_term(word);
}

static std::string split_term(std::string_view whole, std::string_view head, std::string_view tail)
{
    return fmt::format("({} OR ({} AND {}))", fts_prefix_term(whole), fts_prefix_term(head), fts_prefix_term(tail));
}

// Where a word such as "gpt4" or "4k" changes between letters and digits.
static std::optional<size_t> change_of_kind(std::string_view word)
{
    if (word.size() < 2 || word.size() > 16)
        return std::nullopt;
    bool const begins_with_letter = text::is_ascii_letter(word[0]);
    if (!begins_with_letter && !text::is_ascii_digit(word[0]))
        return std::nullopt;
    auto const change = std::ranges::find_if(
        word, [&](char c) { return begins_with_letter ? !text::is_ascii_letter(c) : !text::is_ascii_digit(c); });
    if (change == word.end() || !text::is_ascii_letter_or_digit(*change))
        return std::nullopt;
    return size_t(change - word.begin());
}

std::vector<std::string> keyword_fts_terms(std::vector<std::string> const& keywords)
{
    auto const is_letters = [](std::string_view word) {
        return std::ranges::all_of(word, [](char c) { return text::is_ascii_letter(c); });
    };
    auto const is_digits = [](std::string_view word) { return std::ranges::all_of(word, text::is_ascii_digit); };
    std::vector<std::string> terms;
    for (size_t i = 0; i < keywords.size(); ++i) {
        std::string const& word = keywords[i];
        if (auto const change = change_of_kind(word)) {
            terms.push_back(split_term(word, word.substr(0, *change), word.substr(*change)));
            continue;
        }
        bool const joins_next = i + 1 < keywords.size()
            && ((is_letters(word) && is_digits(keywords[i + 1])) || (is_digits(word) && is_letters(keywords[i + 1])));
        if (joins_next) {
            terms.push_back(split_term(word + keywords[i + 1], word, keywords[i + 1]));
            ++i;
        } else {
            terms.push_back(fts_prefix_term(word));
        }
    }
    return terms;
}

static std::string_view trim_token(std::string_view token)
{
    token = text::trim_chars(token, AROUND_TERMS);
    if (token.starts_with('.') && token.find('.', 1) == token.npos)
        return token;
    while (token.ends_with('.'))
        token.remove_suffix(1);
    return token;
}

static bool is_code_like(std::string_view token)
{
    if (is_language_token(token))
        return false;
    return has_any_of(token, token.ends_with("++") || token.ends_with("#") ? ".-_" : ".-_+#");
}

std::optional<std::string> code_token_fts_term(std::string_view token)
{
    token = trim_token(token);
    if (!has_word_character(token))
        return std::nullopt;
    std::string const whole = fts_prefix_term(reduced(token, JOINERS));
    if (token.starts_with('.'))
        return whole;
    std::vector<std::string> const words = keyword_fts_terms(query_keywords(token));
    if (is_code_like(token)) {
        if (words.empty() || words == std::vector {whole})
            return whole;
        return fmt::format("({} OR ({}))", whole, text::join(words, " AND "));
    }
    if (words.empty())
        return std::nullopt;
    return words.size() == 1 ? words[0] : fmt::format("({})", text::join(words, " AND "));
}

static void add_phrase_term(std::string_view quoted, std::vector<std::string>& terms)
{
    std::string const without_marks = text::replace_all(quoted, "\"", "");
    std::string_view const phrase = text::trim(without_marks);
    if (phrase.empty())
        return;
    bool const is_one_name = text::words(phrase).size() == 1 && !phrase.ends_with('.') && has_word_character(phrase)
        && has_any_of(phrase, JOINERS);
    // The index keeps a full stop that ends a sentence as part of such a name.
    terms.push_back(is_one_name ? fmt::format("(\"{0}\" OR \"{0}.\")", phrase) : exact_term(phrase));
}

// Adds the terms of a word that isn't plain language; false when it is.
static bool add_code_terms(std::string_view piece, std::vector<std::string>& terms)
{
    if (!has_word_character(piece))
        return false;
    size_t const before = terms.size();
    if (has_any_of(piece, "/\\:")) {
        for (std::string_view part : split_at_any_of(piece, "/\\:")) {
            if (auto term = code_token_fts_term(part))
                terms.push_back(std::move(*term));
        }
    }
    if (terms.size() == before && (is_code_like(piece) || piece.starts_with('.'))) {
        if (auto term = code_token_fts_term(piece))
            terms.push_back(std::move(*term));
    }
    return terms.size() > before;
}

std::vector<std::string> fts_query_terms(std::string_view question)
{
    QuotedText const quoted = split_quoted_phrases(question);
    std::vector<std::string> terms;
    for (std::string const& phrase : quoted.phrases) {
        if (terms.size() < MOST_NAMES)
            add_phrase_term(phrase, terms);
    }
    std::vector<std::string> code_terms;
    std::string plain;
    for (std::string_view word : text::words(quoted.rest)) {
        std::string_view const piece = trim_token(word);
        if (!piece.empty() && !add_code_terms(piece, code_terms))
            plain.append(piece).append(" ");
    }
    code_terms.resize(std::min(code_terms.size(), MOST_NAMES));
    for (std::string& term : keyword_fts_terms(query_keywords(plain, code_terms.empty())))
        terms.push_back(std::move(term));
    std::ranges::move(code_terms, std::back_inserter(terms));
    return terms;
}

std::optional<std::string> fts_and_expression(std::string_view question)
{
    std::vector<std::string> const terms = fts_query_terms(question);
    return terms.empty() ? std::nullopt : std::optional(text::join(terms, " AND "));
}

std::optional<std::string> fts_or_expression(std::string_view question)
{
    std::vector<std::string> const terms = fts_query_terms(question);
    return terms.size() < 2 ? std::nullopt : std::optional(text::join(terms, " OR "));
}

std::vector<std::string> fts_word_terms(std::string_view question, size_t fewest, size_t most)
{
    QuotedText const quoted = split_quoted_phrases(question);
    std::vector<std::string> const keywords = query_keywords(quoted.rest);
    size_t const count = fts_query_terms(question).size();
    std::vector<std::string> terms;
    if (!quoted.phrases.empty() || std::min(count, keywords.size()) < fewest || std::max(count, keywords.size()) > most)
        return terms;
    for (std::string const& keyword : keywords) {
        if (std::string const stem = reduced(stem_word(keyword), JOINERS); !stem.empty())
            add_new(terms, fts_prefix_term(stem));
    }
    return terms;
}

std::string like_pattern(std::string_view term)
{
    std::string pattern;
    for (char c : text::ascii_lower(text::trim(term))) {
        if (text::contains("%_\\", c))
            pattern += '\\';
        pattern += c;
    }
    return pattern.empty() ? pattern : "%" + pattern + "%";
}

std::vector<std::string> like_search_terms(std::string_view question)
{
    std::vector<std::string> terms;
    auto const add = [&](std::string_view term) {
        if (text::char_len(term) >= 2 && terms.size() < MOST_NAMES)
            add_new(terms, text::ascii_lower(term));
    };
    add(trim_quotation_marks(question));
    std::string plain;
    for (std::string_view word : text::words(question)) {
        std::string_view const piece = text::trim_chars(word, AROUND_TERMS);
        if (has_any_of(piece, "_-./\\"))
            add(piece);
        else if (!piece.empty())
            plain.append(piece).append(" ");
    }
    if (!plain.empty()) {
        for (std::string const& keyword : query_keywords(plain))
            add(keyword);
    }
    return terms;
}

std::string stem_word(std::string_view word)
{
    static constexpr std::array<std::string_view, 17> SUFFIXES = {"ations", "ation", "izations", "ization", "tions",
        "tion", "ments", "ment", "ities", "ity", "ings", "ing", "ers", "er", "ed", "es", "s"};
    std::string stem = text::ascii_lower(word);
    if (stem.size() < 6 || !std::ranges::all_of(stem, [](char c) { return text::is_ascii_letter(c); }))
        return stem;
    for (std::string_view suffix : SUFFIXES) {
        if (stem.ends_with(suffix) && stem.size() - suffix.size() >= 4) {
            stem.resize(stem.size() - suffix.size());
            break;
        }
    }
    if (stem.size() > 7)
        stem.resize(6);
    return stem;
}

static bool is_part_of_word(char32_t character)
{
    return text::is_letter_or_number(character) || (character < 0x80 && text::contains(JOINERS, char(character)));
}

static bool word_goes_on(std::string_view text, size_t at)
{
    return at < text.size() && is_part_of_word(text::character_at(text, at).value);
}

bool contains_whole_word(std::string_view haystack, std::string_view needle)
{
    if (needle.empty())
        return false;
    for (size_t at = 0; (at = haystack.find(needle, at)) != haystack.npos; ++at) {
        if (at > 0 && is_part_of_word(text::character_before(haystack, at).value))
            continue;
        size_t const end = at + needle.size();
        bool const ends_sentence = end < haystack.size() && haystack[end] == '.' && !word_goes_on(haystack, end + 1);
        if (!word_goes_on(haystack, end) || ends_sentence)
            return true;
    }
    return false;
}

} // namespace vembra::storage::documents
