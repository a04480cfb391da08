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
    storage::Storage& storage, std::string_view path, std::string_view content_blake3)
{
    std::optional<DocumentArtifact> newest;
    for (VaultId const& vault : TRY(storage.list_vault_ids())) {
        auto found = TRY(storage.read(vault, [&](Connection& db) {
            return storage::load_first<DocumentArtifact>(db, nullptr,
                "WHERE file_path_or_url = ?1 OR content_blake3 = ?2 ORDER BY last_accessed_ms DESC LIMIT 1", path,
                content_blake3);
        }));
        if (found && (!newest || found->last_accessed_ms > newest->last_accessed_ms))
            newest = std::move(found);
    }
    return newest;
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
    storage::Storage& storage, std::string_view path, std::string_view reader)
{
    std::string const folded = text::lower(text::replace_all(path, "\\", "/"));
    for (VaultId const& vault : TRY(storage.list_vault_ids())) {
        auto const document = TRY(storage.read(vault, [&](Connection& db) {
            return storage::load_first<DocumentArtifact>(db, nullptr,
                "WHERE LOWER(REPLACE(file_path_or_url, '\\', '/')) = ?1 ORDER BY last_accessed_ms DESC LIMIT 1",
                folded);
        }));
        if (!document || read_by(document->metadata_json).reader != reader)
            continue;
        std::vector<DocumentChunkV2> chunks =
            TRY(storage.read(VaultId(document->vault_id), [&](Connection& db, storage::ColumnCipher const& cipher) {
                return storage::documents::list_artifact_chunks_v2(db, cipher, document->artifact_id);
            }));
        if (!chunks.empty())
            return text_of_passages(chunks);
    }
    return std::optional<std::string>();
}

} // namespace vembra::ingestor
