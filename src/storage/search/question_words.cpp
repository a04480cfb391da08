#include "storage/search/question_words.h"

#include "base/lists.h"
#include "base/text.h"
#include "storage/search/query_terms.h"
#include "storage/search/quoted_text.h"

#include <algorithm>
#include <cmath>
#include <fmt/format.h>

namespace vembra::storage::documents {

// They hold a sentence together, so a passage isn't better for having more of them.
static constexpr std::string_view FUNCTION_WORDS[] = {"i", "it", "we", "us", "he", "she", "him", "they", "them", "this",
    "that", "these", "those", "do", "does", "did", "done", "has", "have", "had", "will", "would", "shall", "should",
    "could", "may", "might", "must", "need", "get", "got", "let", "not", "no", "as", "if", "so", "but", "than", "then",
    "into", "onto", "out", "up", "down", "off", "over", "under", "through", "between", "after", "before", "while",
    "until", "since", "any", "some", "all", "each", "every", "many", "much", "more", "most", "very", "too", "also",
    "just", "only", "say", "says", "said", "use", "used", "using", "want", "mean", "means", "whose", "whom",
    "something", "anything", "everything", "today", "yesterday", "earlier", "ago", "summary", "summarize", "summarise",
    "recap"};

static bool is_function_word(std::string_view word)
{
    return is_one_of(word, FUNCTION_WORDS);
}

static std::string beginning_of(std::string_view word)
{
    constexpr std::string_view ENDINGS[] = {"ing", "ed", "es", "s"};
    constexpr size_t SHORTEST = 4;
    bool const is_word = std::ranges::all_of(word, text::is_ascii_letter);
    for (std::string_view ending : ENDINGS) {
        if (is_word && word.ends_with(ending) && !word.ends_with("ss") && word.size() - ending.size() >= SHORTEST)
            return std::string(word.substr(0, word.size() - ending.size()));
    }
    return std::string(word);
}

// Short words begin too many others: a CV is no CVE.
static bool is_short(std::string_view word)
{
    constexpr size_t LONGEST = 3;
    return text::char_len(word) <= LONGEST;
}

bool QuestionWord::is_form(std::string_view text) const
{
    if (!text.starts_with(beginning))
        return false;
    std::string_view rest = text.substr(beginning.size());
    if (is_short(beginning) && rest.starts_with('s'))
        rest.remove_prefix(1);
    return !is_short(beginning) || rest.empty() || !text::is_letter_or_number(text::character_at(rest, 0).value);
}

std::vector<WordPlace> find_words(std::span<QuestionWord const> words, std::string_view text)
{
    constexpr size_t BYTES_OF_LETTER = 8; // at most, with its accents
    size_t longest = 0;
    for (QuestionWord const& word : words)
        longest = std::max(longest, BYTES_OF_LETTER * (word.beginning.size() + 2));
    char const* const begin = text.data();
    std::vector<WordPlace> places;
    for (std::string_view written = text::next_word(text); !written.empty(); written = text::next_word(text)) {
        for (std::string_view part : text::alphanumeric_runs(written)) {
            std::string const rest = text::folded(written.substr(size_t(part.data() - written.data()), longest));
            for (size_t word = 0; word < words.size(); ++word) {
                if (words[word].is_form(rest))
                    places.push_back({size_t(part.data() - begin), word});
            }
        }
    }
    return places;
}

static std::string term_of(QuestionWord const& word)
{
    return is_short(word.beginning) ? fmt::format("(\"{0}\" OR \"{0}s\")", word.beginning)
                                    : fts_prefix_term(word.beginning);
}

Result<std::vector<QuestionWord>> weigh_question_words(Connection& db, std::string_view question)
{
    constexpr size_t MOST_WORDS = 16;
    constexpr std::string_view AROUND_WORDS = "\"'`(),.:;!?[]{}<>";
    constexpr std::string_view JOINERS = "./-_:"; // "3.2a", "non-free" and "debian/copyright" say more than their parts
    std::vector<QuestionWord> words;
    QuotedText const quoted = split_quoted_phrases(question);
    if (query_keywords(quoted.rest, false).empty() && !quoted.phrases.empty())
        return words;
    auto const add = [&](std::string beginning) {
        if (words.size() < MOST_WORDS && std::ranges::find(words, beginning, &QuestionWord::beginning) == words.end())
            words.push_back({.beginning = std::move(beginning)});
    };
    std::string const text = quoted.rest + " " + text::join(quoted.phrases, " ");
    for (std::string_view written : text::words(text)) {
        std::string_view const word = text::trim_chars(written, AROUND_WORDS);
        std::vector<std::string_view> const parts = text::alphanumeric_runs(word);
        bool const is_compound = parts.size() > 1 && word.find_first_of(JOINERS) != word.npos;
        if (is_compound)
            add(text::folded(word));
        for (std::string_view part : parts.size() > 1 ? parts : std::vector {word}) {
            bool const is_number = is_compound && std::ranges::any_of(part, text::is_ascii_digit);
            for (std::string const& keyword : query_keywords(part, false)) {
                if (!is_number && !is_function_word(keyword))
                    add(beginning_of(text::folded(keyword)));
            }
        }
    }
    auto const all = double(TRY(db.one<int64_t>("SELECT COALESCE(MAX(rowid), 0) FROM document_chunks_v2")));
    for (QuestionWord& word : words) {
        word.passages = TRY(db.one<int64_t>(
            "SELECT COUNT(*) FROM document_chunks_fts_v2 WHERE document_chunks_fts_v2 MATCH ?1", term_of(word)));
        auto const holding = double(word.passages);
        word.weight = std::log1p(std::max(all - holding, 0.0) / (holding + 0.5));
    }
    return words;
}

std::string any_word_expression(std::span<QuestionWord const> words)
{
    constexpr int64_t MOST_RANKED = 20'000;
    constexpr size_t FEWEST_WORDS = 2;
    std::vector<QuestionWord> rarest(words.begin(), words.end());
    std::ranges::stable_sort(rarest, {}, &QuestionWord::passages);
    std::vector<std::string> terms;
    int64_t ranked = 0;
    for (QuestionWord const& word : rarest) {
        ranked += word.passages;
        if (word.passages > 0 && (terms.size() < FEWEST_WORDS || ranked <= MOST_RANKED))
            terms.push_back(term_of(word));
    }
    return text::join(terms, " OR ");
}

} // namespace vembra::storage::documents
