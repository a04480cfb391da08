#include "records/documents.h"

#include "base/text.h"
#include "records/record.h"

#include <unordered_map>

namespace vembra::records {

// What older versions and other devices have stored for a kind; anything else is plain text.
struct StoredKind {
    DocumentSourceKind kind;
    std::string_view texts;
};
static constexpr StoredKind STORED_KINDS[] = {
    {DocumentSourceKind::Pdf, "pdf"},
    {DocumentSourceKind::Docx, "docx"},
    {DocumentSourceKind::Pptx, "pptx"},
    {DocumentSourceKind::Xlsx, "xlsx"},
    {DocumentSourceKind::Csv, "csv"},
    {DocumentSourceKind::Code, "code"},
    {DocumentSourceKind::Markdown, "markdown md"},
    {DocumentSourceKind::UiaViewport, "uiaviewport viewport"},
    {DocumentSourceKind::LegacyOffice, "legacyoffice legacy_office"},
    {DocumentSourceKind::Rtf, "rtf"},
    {DocumentSourceKind::Html, "html htm"},
    {DocumentSourceKind::Xml, "xml"},
    {DocumentSourceKind::OpenDocument, "opendocument open_document odt ods odp"},
    {DocumentSourceKind::Epub, "epub"},
    {DocumentSourceKind::Email, "email eml mbox"},
    {DocumentSourceKind::Mhtml, "mhtml mht"},
    {DocumentSourceKind::Notebook, "notebook ipynb"},
    {DocumentSourceKind::StructuredData, "structureddata structured_data"},
    {DocumentSourceKind::RichMarkup, "richmarkup rich_markup"},
    {DocumentSourceKind::AppleIwork, "appleiwork apple_iwork"},
    {DocumentSourceKind::ContactCalendar, "contactcalendar contact_calendar vcf ics vcard ical"},
    {DocumentSourceKind::Transcript, "transcript vtt srt"},
    {DocumentSourceKind::ClinicalRecord, "clinicalrecord clinical_record hl7 fhir ccda"},
    {DocumentSourceKind::MedicalImagingMeta, "medicalimagingmeta medical_imaging_meta dicom dcm"},
    {DocumentSourceKind::EdiTransaction, "editransaction edi_transaction edi x12 837 835"},
    {DocumentSourceKind::LegalLoadFile, "legalloadfile legal_load_file dat opt ptx"},
    {DocumentSourceKind::FinancialLedger, "financialledger financial_ledger ofx qfx qif mt940 sta xbrl"},
    {DocumentSourceKind::CadBim, "cadbim cad_bim dxf stp step ifc kicad_sch kicad_pcb"},
    {DocumentSourceKind::Geospatial, "geospatial geojson kml gpx"},
    {DocumentSourceKind::Screenplay, "screenplay fdx fountain scrivx"},
    {DocumentSourceKind::Bibliography, "bibliography bib ris"},
    {DocumentSourceKind::Diagram, "diagram svg drawio dio excalidraw mmd puml dot"},
};

DocumentSourceKind parse_source_kind(std::string_view text)
{
    static auto const known = [] {
        std::unordered_map<std::string_view, DocumentSourceKind> kinds;
        for (auto const& [kind, texts] : STORED_KINDS) {
            for (std::string_view one : text::words(texts))
                kinds.emplace(one, kind);
        }
        return kinds;
    }();
    auto const found = known.find(text::lower(text::trim(text)));
    return found == known.end() ? DocumentSourceKind::PlainText : found->second;
}

EnumTexts const& texts_of(DocumentSourceKind)
{
    static EnumTexts const texts {
        .names = {"pdf", "docx", "pptx", "xlsx", "csv", "code", "markdown", "uiaViewport", "plainText", "legacyOffice",
            "rtf", "html", "xml", "openDocument", "epub", "email", "mhtml", "notebook", "structuredData", "richMarkup",
            "appleIwork", "contactCalendar", "transcript", "clinicalRecord", "medicalImagingMeta", "ediTransaction",
            "legalLoadFile", "financialLedger", "cadBim", "geospatial", "screenplay", "bibliography", "diagram"},
        .from_column = [](std::string_view text) { return int(parse_source_kind(text)); },
    };
    return texts;
}

std::string_view name_of(DocumentSourceKind kind)
{
    return texts_of(kind).names[size_t(kind)];
}

RecordTable const& DocumentArtifact::record()
{
    using A = DocumentArtifact;
    static RecordTable const table("DocumentArtifact", "document_artifacts",
        {
            field(&A::artifact_id, "artifact_id"),
            field(&A::vault_id, "vault_id"),
            field(&A::source_kind, "source_kind").on_update(Update::Keep),
            field(&A::title, "title"),
            field(&A::file_path_or_url, "file_path_or_url"),
            field(&A::project_name, "project_name").on_update(Update::KeepIfMissing),
            field(&A::content_blake3, "content_blake3"),
            field(&A::byte_len, "byte_len"),
            field(&A::chunk_count, "chunk_count"),
            field(&A::first_seen_ms, "first_seen_ms").on_update(Update::Keep),
            field(&A::last_accessed_ms, "last_accessed_ms"),
            field(&A::hlc_timestamp, "hlc_timestamp").as_stamp(),
            field(&A::origin_device_id, "origin_device_id"),
            field(&A::metadata_json, "metadata_json").on_update(Update::KeepIfMissing),
            field(&A::app_name, "app_name").on_update(Update::KeepIfMissing),
            field(&A::source_path, "source_path").on_update(Update::KeepIfMissing),
        });
    return table;
}

RecordTable const& DocumentChunkV2::record()
{
    using C = DocumentChunkV2;
    static RecordTable const table("DocumentChunkV2", "document_chunks_v2",
        {
            field(&C::chunk_id, "chunk_id"),
            field(&C::artifact_id, "artifact_id").on_update(Update::Keep),
            field(&C::vault_id, "vault_id"),
            field(&C::chunk_index, "chunk_index").on_update(Update::Keep),
            field(&C::raw_text, "raw_text").encrypted(),
            field(&C::contextual_text, "contextual_text"),
            field(&C::section_heading, "section_heading"),
            field(&C::byte_start, "byte_start"),
            field(&C::byte_end, "byte_end"),
            field(&C::page_number, "page_number"),
            field(&C::embedding_int8, "embedding_int8").or_left_out(),
            field(&C::created_at_ms, "created_at_ms"),
            field(&C::hlc_timestamp, "hlc_timestamp").as_stamp(),
            field(&C::app_name, "app_name").on_update(Update::KeepIfMissing),
            field(&C::source_path, "source_path").on_update(Update::KeepIfMissing),
        });
    return table;
}

RecordTable const& LegacyDocumentChunk::record()
{
    using C = LegacyDocumentChunk;
    static RecordTable const table("LegacyDocumentChunk", "document_chunks",
        {
            field(&C::chunk_id, "chunk_id"),
            field(&C::artifact_id, "artifact_id").on_update(Update::Keep),
            field(&C::vault_id, "vault_id"),
            field(&C::chunk_index, "chunk_index").on_update(Update::Keep),
            field(&C::locator_label, "locator_label"),
            field(&C::text_content, "text_content"),
            field(&C::text_blake3, "text_blake3"),
            field(&C::created_at_ms, "created_at_ms"),
        });
    return table;
}

// The columns are those of the search's own query.
RecordTable const& DocumentSearchHit::record()
{
    using H = DocumentSearchHit;
    static RecordTable const table("DocumentSearchResult", "",
        {
            field(&H::artifact_id, "artifact_id"),
            field(&H::chunk_id, "chunk_id"),
            field(&H::vault_id, "vault_id"),
            field(&H::source_kind, "source_kind"),
            field(&H::title, "title"),
            field(&H::file_path_or_url, "file_path_or_url"),
            field(&H::project_name, "project_name"),
            field(&H::locator_label, "locator_label"),
            field(&H::snippet, "snippet"),
            field(&H::score, "score"),
            field(&H::last_accessed_ms, "last_accessed_ms"),
            field(&H::byte_start, "byte_start"),
            field(&H::byte_end, "byte_end"),
        });
    return table;
}

} // namespace vembra::records
