#include "ingestor/extract_by_kind.h"
#include "readable.h"

#include <array>

using Kind = vembra::records::DocumentSourceKind;

// The first byte chooses the kind of file.
extern "C" int LLVMFuzzerTestOneInput(uint8_t const* data, size_t size)
{
    struct File {
        Kind kind;
        char const* path;
    };
    constexpr std::array FILES {File {Kind::Xml, "a.xml"}, File {Kind::Notebook, "a.ipynb"},
        File {Kind::StructuredData, "a.json"}, File {Kind::StructuredData, "a.toml"},
        File {Kind::StructuredData, "a.yaml"}, File {Kind::RichMarkup, "a.tex"}, File {Kind::RichMarkup, "a.org"},
        File {Kind::RichMarkup, "a.rst"}, File {Kind::RichMarkup, "a.adoc"}, File {Kind::ContactCalendar, "a.ics"},
        File {Kind::Transcript, "a.vtt"}, File {Kind::Screenplay, "a.fountain"}, File {Kind::Screenplay, "a.fdx"},
        File {Kind::Bibliography, "a.bib"}, File {Kind::Diagram, "a.drawio"}, File {Kind::ClinicalRecord, "a.hl7"},
        File {Kind::MedicalImagingMeta, "a.dcm"}, File {Kind::EdiTransaction, "a.edi"},
        File {Kind::LegalLoadFile, "a.dat"}, File {Kind::FinancialLedger, "a.ofx"}, File {Kind::CadBim, "a.dxf"},
        File {Kind::Geospatial, "a.kml"}};
    if (size < 2)
        return 0;
    File const& file = FILES[data[0] % FILES.size()];
    expect_readable(vembra::ingestor::extract_by_kind(file.kind, {data + 1, size - 1}, file.path, false));
    return 0;
}
