// An office file whose parts are cut out of the input at zero bytes; the first byte chooses its kind.
#include "base/text.h"
#include "ingestor/extractors/office/opendocument.h"
#include "ingestor/extractors/office/pptx.h"
#include "ingestor/extractors/office/word.h"
#include "ingestor/extractors/office/xlsx.h"
#include "ingestor/extractors/writing/epub.h"
#include "readable.h"
#include "support/zip_files.h"

using namespace vembra;
using namespace vembra::ingestor::extractors;

struct Kind {
    ingestor::Extraction (*extract)(ByteView);
    std::vector<std::string> parts;
};
static Kind const KINDS[] = {
    {xlsx::extract_xlsx,
        {"xl/worksheets/sheet1.xml", "xl/sharedStrings.xml", "xl/styles.xml", "xl/workbook.xml",
            "xl/_rels/workbook.xml.rels", "xl/comments1.xml"}},
    {extract_zip_document,
        {"word/document.xml", "word/header1.xml", "word/footnotes.xml", "word/comments.xml",
            "word/diagrams/data1.xml"}},
    {extract_pptx_slides,
        {"ppt/slides/slide1.xml", "ppt/slides/_rels/slide1.xml.rels", "ppt/presentation.xml",
            "ppt/_rels/presentation.xml.rels", "ppt/charts/chart1.xml", "ppt/notesSlides/notesSlide1.xml"}},
    {extract_opendocument, {"content.xml", "meta.xml"}},
    {extract_epub, {"META-INF/container.xml", "a.opf", "a.html", "b.html"}},
};

extern "C" int LLVMFuzzerTestOneInput(uint8_t const* data, size_t size)
{
    if (size == 0)
        return 0;
    Kind const& kind = KINDS[data[0] % std::size(KINDS)];
    std::vector<std::pair<std::string, std::string>> parts;
    for (std::string_view part : text::split(text_of({data + 1, size - 1}), std::string_view("\0", 1))) {
        if (parts.size() < kind.parts.size())
            parts.emplace_back(kind.parts[parts.size()], part);
    }
    expect_readable(kind.extract(test::make_zip(parts)));
    return 0;
}
