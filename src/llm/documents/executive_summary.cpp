#include "llm/documents/executive_summary.h"

#include "base/lists.h"
#include "base/text.h"
#include "llm/documents/clean_sentences.h"

#include <algorithm>
#include <cmath>
#include <fmt/format.h>
#include <map>
#include <numeric>
#include <set>
#include <vector>

namespace vembra::llm {

namespace {

constexpr size_t READ_AT_MOST = 12'000; // characters
constexpr size_t MOST_BODY_BYTES = 4'800;
constexpr size_t MOST_SENTENCES = 36;
constexpr size_t MOST_TAKEN = 3;

constexpr std::string_view STOP_WORDS[] = {"the", "and", "for", "that", "this", "with", "from", "are", "was", "were",
    "have", "has", "had", "not", "but", "what", "all", "can", "when", "who", "will", "more", "about", "into", "than",
    "them", "its", "over", "also", "new", "some", "could", "time", "these", "two", "may", "then", "do", "first", "any",
    "my", "now", "such", "like", "our", "even", "most", "made", "after", "many", "did", "must", "before", "back",
    "through", "years", "where", "way", "well", "down", "should", "because", "each", "just", "those", "people", "how",
    "too", "little", "state", "good", "very", "make", "world", "still", "own", "see", "men", "work", "long", "get",
    "here", "between", "both", "life", "being", "under", "never", "day", "same", "another", "know", "while", "last",
    "might", "great", "old", "year", "off", "come", "since", "against", "go", "came", "right", "used", "take", "three",
    "their", "which", "there", "been", "other", "only", "would", "upon", "however", "therefore", "thus", "furthermore",
    "moreover"};

// A sentence with one of these says what the document is for.
constexpr std::string_view ANNOUNCEMENTS[] = {"this paper", "we propose", "we present", "we introduce", "this study",
    "our framework", "in this work", "demonstrate", "results show", "we utilize", "we develop", "architecture",
    "engine", "algorithm", "reduce", "improve", "scoping review", "overview"};

std::vector<std::string> summary_terms(std::string_view text)
{
    std::vector<std::string> terms;
    for (std::string_view word : text::alphanumeric_runs(text)) {
        if (std::string term = text::lower(word); term.size() >= 3 && !is_one_of(term, STOP_WORDS))
            terms.push_back(std::move(term));
    }
    return terms;
}

// The abstract, or the opening. Only ASCII letters are made small, so that places in both texts are the same.
std::string_view body_of(std::string_view text)
{
    struct Heading {
        std::string_view words;
        size_t length;
    };
    constexpr Heading HEADINGS[] = {{"abstract:", 9}, {"\nabstract", 9}, {"abstract ", 9}, {"executive summary", 17}};
    std::string const lowered = text::ascii_lower(text);
    size_t start = 0;
    for (auto const& [words, length] : HEADINGS) {
        if (size_t const at = lowered.find(words); at != lowered.npos) {
            start = std::min(at + length, text.size());
            break;
        }
    }
    size_t end = start + MOST_BODY_BYTES;
    for (std::string_view heading : {"\nreferences", "\nbibliography", "\nacknowledgments"}) {
        if (size_t const at = lowered.find(heading, start); at != lowered.npos) {
            end = at;
            break;
        }
    }
    std::string_view const body = text.substr(start, text::char_boundary(text, std::min(end, text.size())) - start);
    return text::trim_start_chars(body, ":.-\n\r ");
}

struct Sentence {
    std::string text;
    std::vector<std::string> terms;
    std::set<std::string> distinct;
    float score = 0; // its own
    float rank = 0; // with what the others lend it
};

// Words that stand often, or in the title, weigh more.
std::map<std::string, float> weigh_terms(std::vector<Sentence> const& sentences, std::string_view title)
{
    std::vector<std::string> const title_terms = summary_terms(title);
    std::map<std::string, float> weights;
    for (Sentence const& sentence : sentences) {
        for (std::string const& term : sentence.terms)
            weights[term] += is_one_of(term, title_terms) ? 1.5f : 1.0f;
    }
    float greatest = 1;
    for (auto const& [term, weight] : weights)
        greatest = std::max(greatest, weight);
    for (auto& [term, weight] : weights)
        weight /= greatest;
    return weights;
}

void score(std::vector<Sentence>& sentences, std::map<std::string, float> const& weights)
{
    float total = 0;
    for (size_t i = 0; i < sentences.size(); ++i) {
        Sentence& sentence = sentences[i];
        for (std::string const& term : sentence.terms)
            sentence.score += weights.at(term);
        sentence.score /= std::max(std::pow(float(sentence.terms.size()), 0.65f), 1.0f);
        sentence.score *= 1 + 0.35f * std::exp(-0.18f * float(i)); // the first ones say what follows
        if (text::contains_any(text::lower(sentence.text), ANNOUNCEMENTS))
            sentence.score *= 1.35f;
        total += sentence.score;
    }
    for (Sentence& sentence : sentences)
        sentence.rank = sentence.score /= std::max(total, 0.000001f);
}

float similarity(Sentence const& a, Sentence const& b, std::map<std::string, float> const& weights)
{
    float shared = 0;
    for (std::string const& term : a.distinct) {
        if (b.distinct.contains(term))
            shared += 1 + weights.at(term);
    }
    float const length = std::log(float(a.terms.size()) + 1) + std::log(float(b.terms.size()) + 1) + 1;
    return shared / std::max(length, 1.0f);
}

// A sentence counts as much as those count that speak of the same.
void rank(std::vector<Sentence>& sentences, std::map<std::string, float> const& weights)
{
    constexpr int ROUNDS = 15;
    constexpr float LENT = 0.85f;
    size_t const count = sentences.size();
    std::vector<std::vector<float>> links(count, std::vector<float>(count));
    std::vector<float> degrees(count);
    for (size_t i = 0; i < count; ++i) {
        for (size_t j = 0; j < count; ++j)
            links[i][j] = i == j ? 0 : similarity(sentences[i], sentences[j], weights);
        degrees[i] = std::accumulate(links[i].begin(), links[i].end(), 0.0f);
    }
    for (int round = 0; round < ROUNDS; ++round) {
        std::vector<float> ranks(count);
        for (size_t i = 0; i < count; ++i) {
            float lent = 0;
            for (size_t m = 0; m < count; ++m) {
                if (degrees[m] > 0.000001f)
                    lent += links[m][i] / degrees[m] * sentences[m].rank;
            }
            ranks[i] = (1 - LENT) * sentences[i].score + LENT * lent;
        }
        for (size_t i = 0; i < count; ++i)
            sentences[i].rank = ranks[i];
    }
}

bool says_the_same(Sentence const& a, Sentence const& b)
{
    size_t const shared =
        size_t(std::ranges::count_if(a.distinct, [&](std::string const& term) { return b.distinct.contains(term); }));
    size_t const all = a.distinct.size() + b.distinct.size() - shared;
    return all > 0 && float(shared) / float(all) > 0.7f;
}

std::string best_of(std::vector<Sentence> const& sentences)
{
    std::vector<size_t> order(sentences.size());
    std::iota(order.begin(), order.end(), 0);
    std::ranges::stable_sort(order, std::greater(), [&](size_t i) { return sentences[i].rank; });
    std::vector<size_t> taken;
    for (size_t i : order) {
        auto const is_repeated = [&](size_t other) { return says_the_same(sentences[i], sentences[other]); };
        if (taken.size() < MOST_TAKEN && std::ranges::none_of(taken, is_repeated))
            taken.push_back(i);
    }
    std::ranges::sort(taken);
    std::vector<std::string_view> texts;
    for (size_t i : taken)
        texts.push_back(sentences[i].text);
    return text::join(texts, " ");
}

std::string from_sentences(std::string_view text, std::string_view title)
{
    std::vector<std::string> found = split_clean_sentences(body_of(text));
    if (found.empty())
        found = split_clean_sentences(text);
    found.resize(std::min(found.size(), MOST_SENTENCES));
    std::vector<Sentence> sentences;
    for (std::string& sentence : found) {
        std::vector<std::string> terms = summary_terms(sentence);
        std::set<std::string> distinct(terms.begin(), terms.end());
        sentences.push_back({std::move(sentence), std::move(terms), std::move(distinct)});
    }
    std::map<std::string, float> const weights = weigh_terms(sentences, title);
    score(sentences, weights);
    rank(sentences, weights);
    return best_of(sentences);
}

std::string from_lines(std::string_view text)
{
    std::string lines = text::join(meaningful_lines(text, 4), " ");
    if (!lines.empty() && !text::ends_with_any(lines, {".", "!", "?", "。", "！", "？"}))
        lines += ".";
    return lines;
}

} // namespace

// Without headings, lists, tables and links: sentences are between them.
static std::string prose_of(std::string_view excerpt)
{
    std::string prose;
    for (std::string_view const line : text::lines(excerpt)) {
        if (!text::starts_with_any(text::trim(line), {"#", "- ", "* ", "|", "→", "•", ">", "```"}))
            prose.append(line).append("\n");
        else if (!prose.ends_with("\n\n"))
            prose += "\n";
    }
    return prose;
}

// What stands beneath a heading like "## Abstract"; empty without one.
static std::string_view section_with_summary(std::string_view text)
{
    constexpr std::string_view HEADINGS[] = {
        "abstract", "summary", "executive summary", "zusammenfassung", "résumé", "resumen"};
    std::optional<size_t> start;
    for (std::string_view const line : text::lines(text)) {
        auto const at = size_t(line.data() - text.data());
        if (!line.starts_with('#'))
            continue;
        if (start)
            return text.substr(*start, at - *start);
        if (is_one_of(text::lower(text::trim_chars(line, "#*: ")), HEADINGS))
            start = at + line.size();
    }
    return start ? text.substr(*start) : std::string_view();
}

std::string extract_executive_summary(
    std::string_view excerpt, std::string_view title, records::DocumentSourceKind kind)
{
    constexpr size_t LONGEST = 650; // characters
    constexpr size_t SHORTEST = 50;
    std::string const text = prepare_analysis_text(excerpt, READ_AT_MOST);
    std::string summary = from_sentences(prose_of(section_with_summary(text)), title);
    if (summary.empty())
        summary = from_sentences(prose_of(text), title);
    if (summary.empty())
        summary = from_lines(text);
    if (text::char_len(summary) > LONGEST) {
        summary = text::first_chars(summary, LONGEST);
        if (size_t const stop = summary.rfind('.'); stop != summary.npos && stop >= SHORTEST)
            summary.resize(stop + 1);
    }
    std::string_view const said = text::trim(summary);
    if (text::char_len(said) >= SHORTEST)
        return summary;
    std::string_view const name = text::trim(title).empty() ? "Untitled Document" : text::trim(title);
    return said.empty()
        ? fmt::format("Document '{}' ({}) is indexed in Vembra's peravinth local memory for full-text FTS5 and Int8 "
                      "semantic retrieval.",
            name, records::name_of(kind))
        : fmt::format("{} Document '{}' ({}) is indexed in Vembra's peravinth local memory for full-text and semantic "
                      "retrieval.",
            said, name, records::name_of(kind));
}

} // namespace vembra::llm
