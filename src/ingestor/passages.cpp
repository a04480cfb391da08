#include "ingestor/passages.h"

#include "base/text.h"
#include "crypto/hash.h"
#include "ingestor/contextual_text.h"
#include "ingestor/sections.h"
#include "rules/secrets.h"

#include <fmt/format.h>

namespace vembra::ingestor {

static std::optional<std::string> redacted_heading(
    std::optional<std::string> const& heading, rules::PersonalData personal_data)
{
    std::string_view const trimmed = text::trim(heading ? *heading : std::string_view());
    if (trimmed.empty())
        return std::nullopt;
    return rules::redact_phi(rules::redact_secrets(trimmed), personal_data).text;
}

Passages make_passages(Sections const& sections, PassageContext const& context)
{
    rules::PersonalData const personal_data = context.strict ? rules::PersonalData::AllGoes
        : context.is_own                                     ? rules::PersonalData::Stays
                                                             : rules::PersonalData::NumbersGo;
    Passages result;
    result.chunks.reserve(sections.size());
    result.legacy_chunks.reserve(sections.size());
    ContextualText const contextual(context.title, context.project_name, context.source, personal_data);
    rules::PieceRedactor secrets; // a private key may go on in the next section
    uint64_t offset = 0;
    for (size_t i = 0; i < sections.size(); ++i) {
        auto [text, count] = rules::redact_phi(secrets.redact(sections[i].text).text, personal_data);
        result.scrubbed_identifiers += count;
        if (text::trim(text).empty())
            continue;

        storage::DocumentChunkV2& chunk = result.chunks.emplace_back();
        chunk.chunk_index = sections[i].index.value_or(uint32_t(i));
        chunk.chunk_id = context.artifact_id + "#" + std::to_string(chunk.chunk_index);
        chunk.artifact_id = context.artifact_id;
        chunk.vault_id = context.vault.text();
        chunk.section_heading = redacted_heading(sections[i].heading, personal_data);
        chunk.page_number = sections[i].page;
        chunk.contextual_text = contextual.of_passage(text, sections[i]);
        chunk.byte_start = offset;
        chunk.byte_end = offset += text.size();
        chunk.created_at_ms = context.now_ms;

        storage::LegacyDocumentChunk& legacy = result.legacy_chunks.emplace_back();
        legacy.chunk_id = chunk.chunk_id;
        legacy.artifact_id = chunk.artifact_id;
        legacy.vault_id = chunk.vault_id;
        legacy.chunk_index = chunk.chunk_index;
        legacy.locator_label = chunk.section_heading;
        if (!legacy.locator_label && chunk.page_number)
            legacy.locator_label = fmt::format("Page {}", *chunk.page_number);
        legacy.text_blake3 = crypto::blake3_hex(bytes_of(text));
        legacy.text_content = text;
        legacy.created_at_ms = context.now_ms;
        chunk.raw_text = std::move(text);
    }
    return result;
}

} // namespace vembra::ingestor
