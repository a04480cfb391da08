#include "rag/heads/passage_hits.h"

#include "base/lists.h"
#include "base/text.h"
#include "rag/retrieval.h"

#include <algorithm>
#include <fmt/format.h>

namespace vembra::rag::heads {

using records::DocumentArtifact;
using records::DocumentChunkV2;
using records::DocumentSearchHit;

std::optional<std::string> place_of(DocumentChunkV2 const& passage)
{
    if (passage.section_heading || !passage.page_number)
        return passage.section_heading;
    return fmt::format("Page {}", *passage.page_number);
}

DocumentSearchHit hit_of(
    DocumentArtifact const& document, DocumentChunkV2 const& passage, std::string_view text, float score)
{
    return {.artifact_id = document.artifact_id,
        .chunk_id = passage.chunk_id,
        .vault_id = document.vault_id,
        .source_kind = document.source_kind,
        .title = document.title,
        .file_path_or_url = document.file_path_or_url,
        .project_name = document.project_name,
        .locator_label = place_of(passage),
        .snippet = std::string(text),
        .score = score,
        .last_accessed_ms = document.last_accessed_ms,
        .byte_start = passage.byte_start,
        .byte_end = passage.byte_end};
}

std::vector<DocumentSearchHit> new_first_hits(
    Retrieval& retrieval, DocumentArtifact const& document, size_t count, float score, size_t characters)
{
    std::vector<DocumentSearchHit> hits;
    for (DocumentChunkV2 const& passage : retrieval.vault.first_passages_of(document.artifact_id, count)) {
        if (!contains_passage(retrieval.passages, passage.chunk_id))
            hits.push_back(hit_of(document, passage, text::first_chars(passage.raw_text, characters), score));
    }
    return hits;
}

bool contains_passage(std::vector<DocumentSearchHit> const& hits, std::string_view chunk_id)
{
    return std::ranges::any_of(hits, [&](DocumentSearchHit const& hit) { return hit.chunk_id == chunk_id; });
}

void put_first(std::vector<DocumentSearchHit> chosen, std::vector<DocumentSearchHit>& hits)
{
    std::erase_if(hits, [&](DocumentSearchHit const& hit) { return contains_passage(chosen, hit.chunk_id); });
    hits.insert(hits.begin(), std::make_move_iterator(chosen.begin()), std::make_move_iterator(chosen.end()));
}

bool is_retrievable_artifact(DocumentArtifact const& document)
{
    constexpr std::string_view ENDINGS[] = {".exe", ".dll", ".sys", ".bin", ".tmp"};
    constexpr std::string_view TITLES[] = {
        "search box", "search", "address bar", "properties", "voice call", "whatsapp", "recycle bin", "file explorer"};
    std::string const path = text::ascii_lower(document.file_path_or_url);
    std::string const title = text::ascii_lower(document.title);
    return std::ranges::none_of(ENDINGS, [&](std::string_view ending) { return path.ends_with(ending); })
        && !is_one_of(title, TITLES) && !title.ends_with("- file explorer") && !text::contains(path, "file explorer");
}

} // namespace vembra::rag::heads
