#include "records/documents.h"

#include <array>

namespace vembra::records {

static constexpr std::array<std::string_view, 33> SOURCE_KIND_NAMES = { "pdf", "docx", "pptx", "xlsx", "csv", "code",
    "markdown", "uiaViewport", "plainText", "legacyOffice", "rtf", "html", "xml", "openDocument", "epub", "email",
    "mhtml", "notebook", "structuredData", "richMarkup", "appleIwork", "contactCalendar", "transcript", "clinicalRecord",
    "medicalImagingMeta", "ediTransaction", "legalLoadFile", "financialLedger", "cadBim", "geospatial", "screenplay",
    "bibliography", "diagram" };

std::string_view name_of(DocumentSourceKind kind) { return SOURCE_KIND_NAMES[size_t(kind)]; }

std::optional<DocumentSourceKind> source_kind_named(std::string_view name)
{
    for (size_t i = 0; i < SOURCE_KIND_NAMES.size(); ++i) {
        if (SOURCE_KIND_NAMES[i] == name)
            return DocumentSourceKind(i);
    }
    return std::nullopt;
}

} // namespace vembra::records
