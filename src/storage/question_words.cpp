#include "storage/question_words.h"

#include "base/text.h"
#include "storage/query_terms.h"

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

bool is_function_word(std::string_view word)
{
    return std::ranges::find(FUNCTION_WORDS, word) != std::end(FUNCTION_WORDS);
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

bool QuestionWord::is_form(std::string_view word) const
{
    return word.starts_with(beginning)
        && (!is_short(beginning) || word.size() == beginning.size() || word.substr(beginning.size()) == "s");
}

static std::string term_of(QuestionWord const& word)
{
    return is_short(word.beginning) ? fmt::format("(\"{0}\" OR \"{0}s\")", word.beginning)
                                    : fts_prefix_term(word.beginning);
}

Result<std::vector<QuestionWord>> weigh_question_words(
    Storage& storage, VaultId const& vault, std::string_view question)
{
    std::vector<QuestionWord> words;
    QuotedText const quoted = split_quoted_phrases(question);
    if (query_keywords(quoted.rest, false).empty() && !quoted.phrases.empty())
        return words;
    for (std::string const& keyword : query_keywords(quoted.rest + " " + text::join(quoted.phrases, " "), false)) {
        QuestionWord word {.beginning = beginning_of(text::folded(keyword))};
        if (!is_function_word(keyword)
            && std::ranges::find(words, word.beginning, &QuestionWord::beginning) == words.end())
            words.push_back(std::move(word));
    }
    return storage.read(vault, [&](Connection& db) -> Result<std::vector<QuestionWord>> {
        auto const all = double(TRY(db.one<int64_t>("SELECT COALESCE(MAX(rowid), 0) FROM document_chunks_v2")));
        for (QuestionWord& word : words) {
            word.passages = TRY(db.one<int64_t>(
                "SELECT COUNT(*) FROM document_chunks_fts_v2 WHERE document_chunks_fts_v2 MATCH ?1", term_of(word)));
            auto const holding = double(word.passages);
            word.weight = std::log1p(std::max(all - holding, 0.0) / (holding + 0.5));
        }
        return std::move(words);
    });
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
