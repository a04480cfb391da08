#include "base/text.h"
#include "rag/engine.h"
#include "rag/query/scope_parser.h"
#include "rag/query_plan.h"
#include "rag/rank/grading.h"
#include "rag/rank/version_labels.h"
#include "rag/retrieve.h"
#include "vector/embedder.h"

#include <algorithm>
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

class CompoundQuestion {
public:
    CompoundQuestion(RagEngineContext const& engine, VaultReader& vault, std::string_view question,
        ForegroundSample const* foreground)
        : m_engine(engine)
        , m_vault(vault)
        , m_question(question)
        , m_foreground(foreground)
    {
    }

    std::optional<RetrievalResult> retrieve(QueryPlan const& plan, TaskArchetype archetype, size_t limit) const
    {
        size_t const share = std::min(limit, std::max<size_t>(2, (limit + plan.size() - 1) / plan.size()));
        std::string const directives = carried_directives(m_question);
        std::vector<RetrievalResult> parts;
        for (SubQuery const& part : plan.queries())
            parts.push_back(
                rag_retrieve(m_engine, m_vault, directives.empty() ? part.text : directives + " " + part.text,
                    m_foreground, std::max(share, FEWEST_FOR_PART)));

        RetrievalResult result;
        for (RetrievalResult& part : parts) {
            result.stats.passages_searched += part.stats.passages_searched;
            result.stats.retrieval_duration_ms += part.stats.retrieval_duration_ms;
            if (result.score_details.empty())
                result.score_details = std::move(part.score_details);
        }
        result.passages = merge(parts, limit);
        if (result.passages.empty())
            return std::nullopt;
        label_result_versions(result.passages);
        CragEvaluation const grade =
            evaluate_crag(m_question, result.passages, result.score_details, m_engine.clock.now_ms(), m_engine.zone);
        result.stats.passages_selected = result.passages.size();
        result.stats.confidence_percent = confidence_percent(grade.score);
        result.stats.crag_verdict = std::string(name_of(grade.verdict));
        result.stats.task_archetype = std::string(name_of(archetype));
        return result;
    }

private:
    RagEngineContext const& m_engine;
    VaultReader& m_vault;
    std::string_view m_question;
    ForegroundSample const* m_foreground;
};
} // namespace

EmbedText RagEngineContext::embed_text() const
{
    if (!embedder)
        return {};
    return [embedder = embedder](std::string_view text) { return embedder->embed_question(text); };
}

RetrievalResult decompose_query(RagEngineContext const& engine, std::string_view question, VaultId const& vault,
    ForegroundSample const* foreground, size_t top_k)
{
    VaultReader reader(engine.storage, vault);
    std::optional<RetrievalResult> result;
    ScopeDirectives const scope = parse_scope_directives(question, engine.clock.now_ms(), engine.zone);
    if (!scope.active_window && !text::trim(scope.clean_query).empty()) {
        TaskArchetype const archetype = classify_task_archetype(question, engine.embed_text()).archetype;
        if (QueryPlan const plan = plan_sub_queries(scope.clean_query, archetype); !plan.empty())
            result = CompoundQuestion(engine, reader, question, foreground)
                         .retrieve(plan, archetype, std::clamp<size_t>(top_k, 1, MOST_PASSAGES));
    }
    if (!result)
        result = rag_retrieve(engine, reader, question, foreground, top_k);
    if (reader.failure())
        result->stats.diagnostic_message = explain(*reader.failure(), vault);
    return std::move(*result);
}

} // namespace vembra::rag
