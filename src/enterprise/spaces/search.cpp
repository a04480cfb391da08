#include "enterprise/spaces/search.h"

#include "base/text.h"
#include "base/time.h"
#include "rules/personal_data.h"

#include <algorithm>
#include <fmt/format.h>

namespace vembra::enterprise {

using protocol::EnterpriseRagHitDto;
using protocol::EnterpriseRagQueryResponse;

Result<rag::RetrievalResult> query_team_spaces(
    ControlPlane const& control_plane, std::string_view question, VaultId const& vault, size_t limit)
{
    constexpr size_t MOST_HITS = 20;
    int64_t const started_ns = system_clock().monotonic_ns();
    protocol::EnterpriseRagQueryRequest query {
        .query = rules::redact_own_text(question, false),
        .limit = std::clamp<size_t>(limit, 1, MOST_HITS),
    };
    if (vault.is_space())
        query.space_ids = {std::string(vault.body())};
    auto answer =
        TRY(control_plane.ask<EnterpriseRagQueryResponse>(operation::SEARCH, {.body = records::serialize(query)}));
    if (answer.hits.size() > query.limit)
        answer.hits.resize(query.limit);

    rag::RetrievalResult found;
    for (EnterpriseRagHitDto& hit : answer.hits) {
        if (query.space_ids && hit.space_id != query.space_ids->front())
            continue; // it wasn't asked for that
        found.passages.push_back({.citation_index = found.passages.size() + 1,
            .source_kind = std::move(hit.source_kind),
            .title = std::move(hit.title),
            .locator_label = std::move(hit.locator_label),
            .file_path_or_url = fmt::format("enterprise://space/{}/{}", hit.space_id, hit.external_id),
            .project_name = std::move(hit.project_name),
            .snippet = std::move(hit.snippet),
            .timestamp_ms = hit.updated_at_ms,
            .score = hit.score});
    }
    found.stats.passages_searched = found.stats.passages_selected = found.passages.size();
    found.stats.retrieval_duration_ms = uint64_t(system_clock().monotonic_ns() - started_ns) / 1'000'000;
    // Nobody here has read whether they answer.
    found.evidence.verdict = found.passages.empty() ? rag::CragVerdict::Incorrect : rag::CragVerdict::Ambiguous;
    found.stats.crag_verdict = std::string(name_of(found.evidence.verdict));
    found.words = storage::question_words(question);
    return found;
}

} // namespace vembra::enterprise
