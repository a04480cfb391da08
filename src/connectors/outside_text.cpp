#include "connectors/outside_text.h"

#include "base/text.h"
#include "crypto/hash.h"
#include "ingestor/extractors/writing/markdown.h"
#include "ingestor/passage_vectors.h"
#include "ingestor/passages.h"
#include "ingestor/sections.h"
#include "rules/window_text.h"

namespace vembra::connectors {

std::string visible(std::string_view text)
{
    std::string const repaired = rules::strip_invisible_characters(text::repaired(text));
    auto const is_seen = [](char32_t c) { return !text::is_control(c) || c == '\t' || c == '\n' || c == '\r'; };
    return text::join(text::runs_of(repaired, is_seen), "");
}

std::string line_from_outside(std::string_view text)
{
    constexpr size_t LONGEST = 300;
    return std::string(text::first_chars(text::collapse_white_space(visible(text)), LONGEST));
}

std::string cleaned(std::string_view text, bool strict)
{
    return rules::redact_secrets_and_phi(visible(text), strict);
}

Result<size_t> store_outside_text(storage::Storage& storage, vector::Embedder* embedder,
    records::DocumentArtifact artifact, std::string_view text, rules::PersonalData personal_data)
{
    VaultId const vault(artifact.vault_id);
    ingestor::Sections sections = ingestor::extractors::markdown::extract_markdown(text);
    if (sections.empty())
        sections.push_back({.text = artifact.title});
    ingestor::cut_long_sections(sections);
    ingestor::Passages passages = ingestor::make_passages(sections,
        {artifact.artifact_id, vault, artifact.title, artifact.project_name, artifact.file_path_or_url,
            artifact.last_accessed_ms, personal_data == rules::PersonalData::AllGoes,
            personal_data == rules::PersonalData::Stays});
    for (storage::DocumentChunkV2& passage : passages.chunks) {
        passage.app_name = artifact.app_name;
        passage.source_path = artifact.source_path;
    }
    artifact.byte_len = text.size();
    artifact.content_blake3 = crypto::blake3_hex(bytes_of(text));
    TRY(storage::save_document(storage, artifact, passages.chunks, passages.legacy_chunks));
    if (embedder)
        ingestor::embed_document(storage, *embedder, vault, artifact.artifact_id);
    return passages.chunks.size();
}

} // namespace vembra::connectors
