#include "rag/candidate.h"

#include "base/lists.h"
#include "base/text.h"

#include <algorithm>
#include <fmt/format.h>

namespace vembra::rag {

// "UiaViewport": what is shown of a kind begins with a capital, unlike what is stored.
static std::string label_of(records::DocumentSourceKind kind)
{
    std::string label(name_of(kind));
    label.front() = text::ascii_upper(label.front());
    return label;
}

RetrievalCandidate candidate_of(records::DocumentSearchHit const& hit)
{
    return {
        .byte_start = hit.byte_start,
        .byte_end = hit.byte_end,
        .item_id = text::ascii_lower("documentchunk:" + hit.chunk_id),
        .source_kind = label_of(hit.source_kind),
        .title = hit.title,
        .file_path_or_url = hit.file_path_or_url,
        .snippet = hit.snippet,
        .locator_label = hit.locator_label,
        .project_name = hit.project_name,
        .chunk_id = hit.chunk_id,
        .artifact_id = hit.artifact_id,
        .timestamp_ms = epoch_ms(hit.last_accessed_ms),
        .prior_score = std::clamp(hit.score, 0.0F, 1.0F),
    };
}

RetrievalCandidate candidate_of(records::DocumentArtifact const& document)
{
    return {
        .item_id = text::ascii_lower("document:" + document.artifact_id),
        .source_kind = label_of(document.source_kind),
        .title = document.title,
        .file_path_or_url = document.file_path_or_url,
        .project_name = document.project_name,
        .artifact_id = document.artifact_id,
        .timestamp_ms = epoch_ms(document.last_accessed_ms),
    };
}

RetrievalCandidate candidate_of(records::DocumentArtifact const& document, records::DocumentChunkV2 const& passage)
{
    RetrievalCandidate candidate = candidate_of(document);
    candidate.item_id = text::ascii_lower("documentchunk:" + passage.chunk_id);
    candidate.byte_start = passage.byte_start;
    candidate.byte_end = passage.byte_end;
    candidate.snippet = passage.raw_text;
    candidate.chunk_id = passage.chunk_id;
    candidate.locator_label = passage.section_heading;
    if (!candidate.locator_label && passage.page_number)
        candidate.locator_label = fmt::format("Page {}", *passage.page_number);
    return candidate;
}

records::ChatCitation citation_of(RetrievalCandidate const& candidate, float score)
{
    return {
        .source_kind = candidate.source_kind,
        .title = candidate.title,
        .locator_label = candidate.locator_label,
        .file_path_or_url = candidate.file_path_or_url,
        .project_name = candidate.project_name,
        .snippet = candidate.snippet,
        .timestamp_ms = candidate.timestamp_ms,
        .score = score,
        .byte_start = candidate.byte_start,
        .byte_end = candidate.byte_end,
        .chunk_id = candidate.chunk_id,
        .artifact_id = candidate.artifact_id,
        .diff_text = candidate.diff_text,
        .lines_added = candidate.lines_added,
        .lines_removed = candidate.lines_removed,
    };
}

bool has_text(records::ChatCitation const& citation)
{
    constexpr std::string_view WITHOUT[] = {"Session", "FocusBlock", "WorkAction"};
    return !is_one_of(citation.source_kind, WITHOUT) && !text::trim(citation.snippet).empty();
}

} // namespace vembra::rag
