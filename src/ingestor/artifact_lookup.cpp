#include "ingestor/artifact_lookup.h"

#include "base/pattern.h"
#include "base/text.h"
#include "ingestor/telemetry.h"
#include "records/record.h"
#include "storage/databases/record_rows.h"

#include <algorithm>

namespace vembra::ingestor {

using storage::Connection;
using storage::DocumentArtifact;
using storage::DocumentChunkV2;

Result<std::optional<DocumentArtifact>> find_artifact_by_path_or_hash(
    storage::Storage& storage, VaultId const& vault, std::string_view path, std::string_view content_blake3)
{
    auto found = TRY(storage.read(vault, [&](Connection& db) {
        return storage::load_first<DocumentArtifact>(db, nullptr,
            "WHERE (file_path_or_url = ?1 OR content_blake3 = ?2) AND +vault_id = ?3 "
            "ORDER BY content_blake3 = ?2 DESC, last_accessed_ms DESC LIMIT 1",
            path, content_blake3, vault.text());
    }));
    if (!found || found->content_blake3 != content_blake3)
        return found;
    // Damaged passages are no longer what the file holds, so that it is stored anew.
    auto const passages = storage.read(vault, [&](Connection& db, storage::ColumnCipher const& cipher) {
        return storage::list_artifact_chunks_v2(db, cipher, found->artifact_id);
    });
    if (!passages && passages.error().code == ErrorCode::Unreadable)
        found->content_blake3.clear();
    return found;
}

static size_t number_of(std::string_view digits)
{
    return text::number<size_t>(digits).value_or(0);
}

static bool is_overview(DocumentChunkV2 const& chunk)
{
    return chunk.section_heading && text::contains_ignoring_ascii_case(*chunk.section_heading, "overview");
}

std::string text_of_passages(std::vector<DocumentChunkV2> const& chunks)
{
    static Pattern const line_range("^Lines (\\d+)\u2013(\\d+)");
    bool const only_overviews = std::ranges::all_of(chunks, is_overview);
    std::string result;
    size_t next_line = 1;
    for (DocumentChunkV2 const& chunk : chunks) {
        if (is_overview(chunk) && !only_overviews)
            continue;
        std::string_view text = chunk.raw_text;
        auto const range = chunk.section_heading ? line_range.find(*chunk.section_heading) : std::nullopt;
        if (range) {
            for (size_t line = number_of((*range)[1]); line < next_line && !text.empty(); ++line)
                text.remove_prefix(std::min(text.find('\n'), text.size() - 1) + 1);
            next_line = std::max(next_line, number_of((*range)[2]) + 1);
        }
        if (text.empty())
            continue;
        if (!result.empty())
            result += range ? "\n" : "\n\n";
        result += text;
    }
    return result;
}

Result<std::optional<std::string>> load_previous_text_by_path(
    storage::Storage& storage, VaultId const& vault, std::string_view path, std::string_view reader)
{
    std::string const folded = text::lower(text::replace_all(path, "\\", "/"));
    return storage.read(
        vault, [&](Connection& db, storage::ColumnCipher const& cipher) -> Result<std::optional<std::string>> {
            auto const document = TRY(storage::load_first<DocumentArtifact>(db, nullptr,
                "WHERE (LOWER(REPLACE(file_path_or_url, '\\', '/')) = ?1 "
                "OR artifact_id IN (SELECT artifact_id FROM document_places WHERE path = ?2)) AND +vault_id = ?3 "
                "ORDER BY last_accessed_ms DESC LIMIT 1",
                folded, path, vault.text()));
            if (!document || read_by(document->metadata_json).reader != reader)
                return std::nullopt;
            auto const chunks = TRY(storage::list_artifact_chunks_v2(db, cipher, document->artifact_id));
            return chunks.empty() ? std::nullopt : std::optional(text_of_passages(chunks));
        });
}

} // namespace vembra::ingestor
