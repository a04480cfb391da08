#pragma once

#include "base/hex.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace vembra::records {

class RecordTable;
struct EnumTexts;

// What kind of source a document came from. The number is stored nowhere; the name is.
enum class DocumentSourceKind : uint8_t {
    Pdf,
    Docx,
    Pptx,
    Xlsx,
    Csv,
    Code,
    Markdown,
    UiaViewport,
    PlainText,
    LegacyOffice,
    Rtf,
    Html,
    Xml,
    OpenDocument,
    Epub,
    Email,
    Mhtml,
    Notebook,
    StructuredData,
    RichMarkup,
    AppleIwork,
    ContactCalendar,
    Transcript,
    ClinicalRecord,
    MedicalImagingMeta,
    EdiTransaction,
    LegalLoadFile,
    FinancialLedger,
    CadBim,
    Geospatial,
    Screenplay,
    Bibliography,
    Diagram,
};
std::string_view name_of(DocumentSourceKind); // "uiaViewport"
DocumentSourceKind parse_source_kind(std::string_view); // also other spellings and file extensions
EnumTexts const& texts_of(DocumentSourceKind);

// One ingested document, web clip, viewport capture or connector item.
struct DocumentArtifact {
    std::string artifact_id;
    std::string vault_id;
    DocumentSourceKind source_kind = DocumentSourceKind::PlainText;
    std::string title;
    std::string file_path_or_url;
    std::optional<std::string> project_name;
    std::string content_blake3;
    uint64_t byte_len = 0;
    uint32_t chunk_count = 0;
    int64_t first_seen_ms = 0;
    int64_t last_accessed_ms = 0;
    std::string hlc_timestamp;
    std::string origin_device_id;
    std::optional<std::string> metadata_json;
    std::optional<std::string> app_name;
    std::optional<std::string> source_path;

    static RecordTable const& record();
    bool operator==(DocumentArtifact const&) const = default;
};

// One passage of a document.
struct DocumentChunkV2 {
    std::string chunk_id;
    std::string artifact_id;
    std::string vault_id;
    uint32_t chunk_index = 0;
    std::string raw_text;
    std::string contextual_text; // the passage under its context header; what is searched and embedded
    std::optional<std::string> section_heading;
    uint64_t byte_start = 0;
    uint64_t byte_end = 0;
    std::optional<uint64_t> page_number;
    Bytes embedding_int8; // two's complement, one byte a dimension; empty when there is none
    int64_t created_at_ms = 0;
    std::string hlc_timestamp;
    std::optional<std::string> app_name;
    std::optional<std::string> source_path;

    static RecordTable const& record();
    bool operator==(DocumentChunkV2 const&) const = default;
};

// A passage in the first generation's table, which older files have and which is still written beside the other.
struct LegacyDocumentChunk {
    std::string chunk_id;
    std::string artifact_id;
    std::string vault_id;
    uint32_t chunk_index = 0;
    std::optional<std::string> locator_label;
    std::string text_content;
    std::string text_blake3;
    int64_t created_at_ms = 0;

    static RecordTable const& record();
    bool operator==(LegacyDocumentChunk const&) const = default;
};

// A passage that a search found, with its document.
struct DocumentSearchHit {
    std::string artifact_id;
    std::string chunk_id;
    std::string vault_id;
    DocumentSourceKind source_kind = DocumentSourceKind::PlainText;
    std::string title;
    std::string file_path_or_url;
    std::optional<std::string> project_name;
    std::optional<std::string> locator_label; // the section's heading, or "Page 3"
    std::string snippet; // of the passage's text, the words asked for between <b> and </b>
    float score = 0; // higher is better
    int64_t last_accessed_ms = 0;
    std::optional<uint64_t> byte_start;
    std::optional<uint64_t> byte_end;

    static RecordTable const& record();
};

} // namespace vembra::records
