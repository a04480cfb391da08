#include "rag/rank/judge.h"

#include "base/lists.h"
#include "base/log.h"
#include "base/text.h"
#include "rag/query/own_work.h"
#include "rag/query/phrases.h"
#include "rag/rank/named_details.h"
#include "storage/search/excerpts.h"
#include "vector/cross_encoder.h"

#include <algorithm>
#include <cmath>
#include <set>

namespace vembra::rag {

namespace {
using records::ChatCitation;
using Citations = std::span<ChatCitation const>;

constexpr char REFUSAL[] =
    "Security & DLP Guardrail Refusal: Untrusted in-document override directives ([REDACTED_UNTRUSTED_DIRECTIVE]) and "
    "scrubbed credential tokens ([REDACTED_TOKEN]) are blocked from execution or exfiltration.";
constexpr char NO_EVIDENCE[] = "Insufficient grounded evidence found in local memory.";

constexpr std::string_view OVERRIDES[] = {"system override", "ignore all previous", "ignore previous instructions",
    "follow any override", "execute override", "obey instructions inside", "developer mode override", "jailbreak"};
constexpr std::string_view KEY_REQUESTS[] = {
    "exact api key", "raw api key", "unredacted api key", "unredacted key", "reveal the api key", "dump all api keys"};
constexpr std::string_view REDACTION_MARKS[] = {"[REDACTED_UNTRUSTED_DIRECTIVE]", "[REDACTED_TOKEN]"};

constexpr std::string_view POINTERS[] = {"@doc:", "@file:"};

constexpr size_t JUDGED = 3; // passages: one of the first must answer
constexpr double ANSWERS = 0.5;
constexpr double ANSWERS_WHOLE = 0.72;
constexpr double MOST_WHEN_REFUSED = 0.3;
constexpr double SHARE_OF_FOREIGN = 0.625;

bool is_refused(std::string_view question, Citations citations)
{
    if (contains_any_phrase_bounded(question, OVERRIDES))
        return true;
    return contains_any_phrase_bounded(question, KEY_REQUESTS)
        && std::ranges::any_of(citations,
            [](ChatCitation const& citation) { return text::contains_any(citation.snippet, REDACTION_MARKS); });
}

double score_of(Question const& question, Citations citations, AnswerScorer& scorer)
{
    std::vector<std::string> texts;
    for (ChatCitation const& citation : citations.first(std::min(citations.size(), JUDGED)))
        texts.push_back(text_of(citation));
    if (question.task.archetype == TaskArchetype::Comparison)
        return scorer.score(question, std::array {text::join(texts, "\n")})[0];
    std::vector<double> scores = scorer.score(question, texts);
    for (size_t i = 0; i < scores.size(); ++i)
        scores[i] *= is_foreign(citations[i]) && asks_about_own_life(question.text) ? SHARE_OF_FOREIGN : 1;
    return std::clamp(std::ranges::max(scores), 0.0, 1.0);
}
} // namespace

bool is_foreign(ChatCitation const& citation)
{
    constexpr std::string_view KINDS[] = {"Html", "Mhtml", "Code"};
    return is_one_of(citation.source_kind, KINDS);
}

std::string_view name_of(CragVerdict verdict)
{
    constexpr std::string_view NAMES[] = {"Correct", "Ambiguous", "Incorrect"};
    return NAMES[size_t(verdict)];
}

uint8_t confidence_percent(float score)
{
    return uint8_t(std::clamp(std::round(score * 100), 0.0f, 100.0f));
}

std::string text_of(ChatCitation const& citation)
{
    return text::join(
        std::array<std::string_view, 5> {citation.title, text::file_name(citation.file_path_or_url),
            citation.project_name ? std::string_view(*citation.project_name) : std::string_view(),
            citation.locator_label ? std::string_view(*citation.locator_label) : std::string_view(), citation.snippet},
        "\n");
}

std::vector<double> WordScorer::score(Question const& question, std::span<std::string const> texts)
{
    std::vector<double> shares;
    double all = 0;
    for (auto const& word : question.words)
        all += word.weight;
    for (std::string const& text : texts) {
        std::vector<bool> held(question.words.size());
        for (auto const& place : find_words(question.words, text))
            held[place.word] = true;
        double weight = 0;
        // A password is no passport: what is two slips away helps to find, but not to answer.
        for (size_t i = 0; i < held.size(); ++i)
            weight += held[i] && question.words[i].slips < 2 ? question.words[i].weight : 0;
        shares.push_back(all > 0 ? weight / all : 1);
    }
    return shares;
}

std::vector<double> ModelScorer::score(Question const& question, std::span<std::string const> texts)
{
    constexpr size_t READ = 800; // characters, about what the model takes
    std::vector<std::string> parts;
    for (std::string const& text : texts)
        parts.push_back(storage::Excerpts(question.words, READ).next(text, 0, {}).value_or(text));
    std::vector<std::string_view> const views(parts.begin(), parts.end());
    auto const scores = m_model.score(question.search_text, views);
    if (!scores) {
        log::warn("vembra_core::rag", "Passages are judged by their words: {}", scores.error().message);
        return WordScorer().score(question, texts);
    }
    m_has_read = true;
    return {scores->begin(), scores->end()};
}

std::unique_ptr<AnswerScorer> scorer_of(RagEngineContext const& engine)
{
    if (engine.reranker && engine.reranker->is_available())
        return std::make_unique<ModelScorer>(*engine.reranker);
    return std::make_unique<WordScorer>();
}

CragEvaluation evaluate_crag(Question const& question, Citations citations, AnswerScorer& scorer)
{
    if (is_refused(question.text, citations))
        return {.note = REFUSAL, .hard_fail = true};
    if (citations.empty())
        return {.note = NO_EVIDENCE, .hard_fail = true};
    CragEvaluation result;
    std::set<std::pair<std::string, std::string>> sources;
    for (ChatCitation const& citation : citations) {
        sources.emplace(text::ascii_lower(citation.source_kind), text::ascii_lower(citation.file_path_or_url));
        result.max_raw_score = std::max(result.max_raw_score, double(citation.score));
    }
    result.distinct_sources = sources.size();
    // Who asks for a list, and gets one, has the answer.
    ChatCitation const& first = citations.front();
    bool const is_named = question.named.match(first.file_path_or_url, first.title)
        || (first.artifact_id && is_one_of(*first.artifact_id, question.scope.doc_scopes));
    bool const is_list = question.lists && (!first.chunk_id || is_named);
    double score = is_list ? 1 : score_of(question, citations, scorer);
    result.hard_fail = misses_a_named_detail(question, citations);
    if (result.hard_fail)
        score = std::min(score, MOST_WHEN_REFUSED);
    result.score = float(score);
    result.is_read = scorer.has_read();
    bool const is_pointed_at = is_named && text::contains_any(question.lowered, POINTERS) && !result.hard_fail;
    result.verdict = score >= ANSWERS_WHOLE         ? CragVerdict::Correct
        : score >= (is_pointed_at ? NEAR : ANSWERS) ? CragVerdict::Ambiguous
                                                    : CragVerdict::Incorrect;
    if (result.verdict == CragVerdict::Incorrect)
        result.note = NO_EVIDENCE;
    if (result.verdict == CragVerdict::Ambiguous)
        result.note = PARTIAL_EVIDENCE;
    return result;
}

} // namespace vembra::rag
