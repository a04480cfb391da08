#include "daemon/knowledge/passage_context.h"

#include "base/path_text.h"
#include "base/text.h"
#include "ingestor/document_file.h"
#include "ingestor/extract_by_kind.h"
#include "records/record.h"
#include "rules/personal_data.h"
#include "storage/documents/documents.h"
#include "storage/search/chunk_search.h"
#include "storage/vaults/vault_profiles.h"

#include <algorithm>
#include <filesystem>
#include <fmt/format.h>
#include <fstream>

namespace vembra::daemon {

using records::DocumentSourceKind;

namespace {
// A piece of the document's text; `end` is the place behind it.
struct Piece {
    std::string text;
    uint64_t start;
    uint64_t end;
    std::optional<uint64_t> page;
};

struct Range {
    uint64_t start;
    uint64_t end;

    bool touches(Piece const& piece) const { return piece.start <= end && piece.end >= start; }
    uint64_t distance_to(Piece const& piece) const
    {
        return start < piece.start ? piece.start - start : start < piece.end ? 0 : start - piece.end;
    }
    // In whole characters. A range that holds none of the text means all of it.
    std::string cut_from(Piece const& piece) const
    {
        auto const local = [&](uint64_t at) {
            return size_t(std::min<uint64_t>(at > piece.start ? at - piece.start : 0, piece.text.size()));
        };
        size_t const from = text::char_boundary(piece.text, local(start));
        size_t const to = text::next_char_boundary(piece.text, local(end));
        return from < to ? piece.text.substr(from, to - from) : piece.text;
    }
};

void select_passage(std::vector<Piece> const& pieces, Range range, PassageByteContext& result)
{
    std::vector<Piece const*> touched;
    for (Piece const& piece : pieces) {
        if (range.touches(piece))
            touched.push_back(&piece);
    }
    if (touched.empty()) {
        for (Piece const& piece : pieces) {
            if (text::trim(piece.text).empty())
                continue;
            if (touched.empty())
                touched.push_back(&piece);
            else if (range.distance_to(piece) < range.distance_to(*touched.front()))
                touched.front() = &piece;
        }
    }
    if (touched.empty())
        return;
    // The piece before a range that begins a piece touches it, too, but holds nothing of it.
    auto const holds_start = [&](Piece const* piece) {
        return piece->start <= range.start && range.start < piece->end;
    };
    auto const anchor = std::find_if(touched.begin(), touched.end(), holds_start);
    Piece const& piece = anchor == touched.end() ? *touched.front() : **anchor;
    result.page_number = piece.page;
    result.exact_passage = range.cut_from(piece);
    result.surrounding_context.clear();
    for (Piece const* one : touched)
        result.surrounding_context += (result.surrounding_context.empty() ? "" : "\n\n") + one->text;
}

// The sections of a document that is read anew, laid end to end.
std::vector<Piece> read_sections(DocumentSourceKind kind, std::filesystem::path const& path, bool strict)
{
    std::vector<Piece> pieces;
    auto const file = ingestor::read_document_file(path, path.filename().string());
    auto const document = file ? ingestor::extract_by_kind(kind, file->content, path.string(), strict)
                               : ingestor::Extraction(ingestor::ExtractedDocument());
    if (!document)
        return pieces;
    uint64_t start = 0;
    for (ingestor::ExtractedSection const& section : document->sections) {
        std::string text = rules::redact_own_text(section.text, strict);
        if (text::trim(text).empty())
            continue;
        uint64_t const end = start + text.size();
        pieces.push_back({std::move(text), start, end, section.page});
        start = end;
    }
    return pieces;
}

std::optional<std::string> read_bytes(std::filesystem::path const& path, Range range, bool strict)
{
    std::error_code error;
    uint64_t const size = std::filesystem::file_size(path, error);
    if (error || range.start >= size || range.start >= range.end)
        return std::nullopt;
    std::string bytes(size_t(std::min(range.end, size) - range.start), 0);
    std::ifstream file(path, std::ios::binary);
    if (!file.seekg(std::streamoff(range.start)) || !file.read(bytes.data(), std::streamsize(bytes.size())))
        return std::nullopt;
    return rules::redact_own_text(text::repaired(bytes), strict);
}

// `strict` is the vault's rule for personal data.
void read_file(records::DocumentArtifact const& document, Range range, bool strict, PassageByteContext& result)
{
    std::filesystem::path const path = path_of_text(document.file_path_or_url);
    std::error_code error;
    if (!std::filesystem::is_regular_file(path, error))
        return;
    switch (document.source_kind) {
    case DocumentSourceKind::Pdf:
    case DocumentSourceKind::Docx:
        select_passage(read_sections(document.source_kind, path, strict), range, result);
        break;
    case DocumentSourceKind::Csv:
    case DocumentSourceKind::Code:
    case DocumentSourceKind::Markdown:
    case DocumentSourceKind::PlainText:
        if (auto passage = read_bytes(path, range, strict))
            result.exact_passage = std::move(*passage);
        break;
    default:
        break;
    }
}
} // namespace

records::RecordTable const& PassageByteContext::record()
{
    using P = PassageByteContext;
    using records::field;
    static records::RecordTable const table("PassageByteContext", "",
        {
            field(&P::artifact_id, "artifact_id"),
            field(&P::document_title, "document_title"),
            field(&P::file_path, "file_path"),
            field(&P::byte_start, "byte_start"),
            field(&P::byte_end, "byte_end"),
            field(&P::exact_passage, "exact_passage"),
            field(&P::surrounding_context, "surrounding_context"),
            field(&P::page_number, "page_number"),
        });
    return table;
}

Result<PassageByteContext> get_passage_by_byte_range(
    storage::Storage& storage, std::string_view artifact_id, uint64_t byte_start, uint64_t byte_end)
{
    auto const document = TRY(storage::find_artifact_in_vaults(storage, artifact_id));
    if (!document)
        return fail(ErrorCode::NotFound, fmt::format("No document artifact found with id '{}'", artifact_id));
    std::vector<Piece> pieces;
    for (auto& chunk : TRY(storage::load_artifact_chunks_v2(storage, artifact_id))) {
        if (!storage::is_written_overview(chunk.chunk_id))
            pieces.push_back({std::move(chunk.raw_text), chunk.byte_start, chunk.byte_end, chunk.page_number});
    }

    PassageByteContext result {
        .artifact_id = document->artifact_id,
        .document_title = document->title,
        .file_path = document->file_path_or_url,
        .byte_start = byte_start,
        .byte_end = byte_end,
    };
    Range const range {byte_start, byte_end};
    select_passage(pieces, range, result);
    if (text::trim(result.exact_passage).empty()) {
        auto const mode = storage::vault_profile_in_force(storage, VaultId(document->vault_id)).compliance_mode;
        read_file(*document, range, keeps_personal_data_strictly(mode), result);
    }
    return result;
}

} // namespace vembra::daemon
