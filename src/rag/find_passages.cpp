#include "rag/find_passages.h"

#include "base/lists.h"
#include "base/text.h"
#include "rag/open_ends.h"
#include "rag/query_plan.h"
#include "rag/rank/judge.h"
#include "rag/rank/version_labels.h"
#include "rag/search.h"
#include "rag/statistics.h"
#include "vector/embedder.h"

#include <algorithm>
#include <cmath>
#include <fmt/format.h>
#include <set>

namespace vembra::rag {

namespace {
using records::ChatCitation;

constexpr size_t MOST_PASSAGES = 20;
constexpr size_t FEWEST_FOR_PART = 4;

// A locked or damaged vault is no empty one.
std::string explain(Error const& failure, VaultId const& vault)
{
    return fmt::format("{} can't be read, so nothing was searched in it or only a part: {}",
        vault.is_personal() ? std::string("Your memory") : fmt::format("The vault '{}'", vault.text()),
        failure.message);
}

std::string key_of(ChatCitation const& passage)
{
    std::string const& item = passage.chunk_id ? *passage.chunk_id
        : passage.artifact_id                  ? *passage.artifact_id
                                               : passage.title;
    return text::ascii_lower(item + '\0' + passage.file_path_or_url);
}

// The best of each part first, then the second best.
std::vector<ChatCitation> merge(std::vector<RetrievalResult>& parts, size_t limit)
{
    std::vector<ChatCitation> merged;
    std::set<std::string> seen;
    size_t longest = 0;
    for (RetrievalResult const& part : parts)
        longest = std::max(longest, part.passages.size());
    for (size_t at = 0; at < longest; ++at) {
        for (RetrievalResult& part : parts) {
            if (merged.size() == limit)
                return merged;
            if (at >= part.passages.size() || !seen.insert(key_of(part.passages[at])).second)
                continue;
            merged.push_back(std::move(part.passages[at]));
            merged.back().citation_index = merged.size();
        }
    }
    return merged;
}

// What the parts ask for is what the question asks for: "compare" and "difference" needn't stand in an answer.
RetrievalResult retrieve_parts(
    RagEngineContext const& engine, VaultReader& vault, Question& question, QueryPlan const& plan, size_t limit)
{
    size_t const share = std::max((limit + plan.size() - 1) / plan.size(), FEWEST_FOR_PART);
    std::vector<RetrievalResult> parts;
    storage::QuestionWords words;
    for (SubQuery const& asked : plan.queries()) {
        Question const part = part_of(question, vault, asked.text);
        parts.push_back(rag_retrieve(engine, vault, part, share));
        for (storage::QuestionWord const& word : part.words)
            add_new(words, word);
    }
    question.words = std::move(words);
    RetrievalResult result;
    for (RetrievalResult& part : parts) {
        result.stats.passages_searched += part.stats.passages_searched;
        result.stats.retrieval_duration_ms += part.stats.retrieval_duration_ms;
        if (result.score_details.empty())
            result.score_details = std::move(part.score_details);
        if (result.graph_entities.empty())
            result.graph_entities = std::move(part.graph_entities);
    }
    result.passages = merge(parts, limit);
    result.stats.passages_selected = result.passages.size();
    result.stats.task_archetype = std::string(name_of(question.task.archetype));
    return result;
}

void put_in_front(std::vector<records::ChatCitation> known, size_t most, std::vector<records::ChatCitation>& passages)
{
    known.resize(std::min(known.size(), most));
    std::erase_if(passages, [&](records::ChatCitation const& one) {
        return std::ranges::any_of(known, [&](records::ChatCitation const& other) {
            return one.file_path_or_url == other.file_path_or_url && one.snippet == other.snippet;
        });
    });
    passages.insert(passages.begin(), std::make_move_iterator(known.begin()), std::make_move_iterator(known.end()));
    for (size_t i = 0; i < passages.size(); ++i)
        passages[i].citation_index = i + 1;
}

void note(RetrievalResult& result, CragEvaluation const& evidence)
{
    result.evidence = evidence;
    result.stats.passages_selected = result.passages.size();
    result.stats.crag_verdict = std::string(name_of(evidence.verdict));
    if (evidence.score)
        result.stats.confidence_percent = uint8_t(std::lround(*evidence.score * 100));
}
} // namespace

EmbedText RagEngineContext::embed_text() const
{
    if (!embedder)
        return {};
    return [embedder = embedder](std::string_view text) { return embedder->embed_question(text); };
}

RetrievalResult decompose_query(RagEngineContext const& engine, std::string_view text, VaultId const& vault,
    ForegroundSample const* foreground, size_t top_k)
{
    size_t const limit = std::clamp<size_t>(top_k, 1, MOST_PASSAGES);
    VaultReader reader(engine.storage, vault);
    Question question = understand(engine, reader, text, foreground);
    RetrievalResult result;
    if (!question.scope.active_window) {
        if (QueryPlan const plan = plan_sub_queries(question.scope.clean_query, question.task.archetype); !plan.empty())
            result = retrieve_parts(engine, reader, question, plan, limit);
    }
    if (result.passages.empty())
        result = rag_retrieve(engine, reader, question, limit);
    if (!question.lists_time)
        put_newest_first(question.words, result.passages);
    label_result_versions(result.passages);
    // The vault's own figures and lists are right, whatever was found beside them.
    std::vector<records::ChatCitation> known = open_ends(question, engine.zone, reader);
    if (auto figures = count_up(question, engine.zone, reader))
        known = {std::move(*figures)};
    if (!known.empty()) {
        put_in_front(std::move(known), limit, result.passages);
        note(result, {.verdict = CragVerdict::Correct});
    } else {
        note(result, evaluate_crag(engine, question, result.passages));
    }
    if (reader.failure())
        result.stats.diagnostic_message = explain(*reader.failure(), vault);
    result.scope = std::move(question.scope);
    result.task = question.task;
    result.words = std::move(question.words);
    return result;
}

} // namespace vembra::rag
