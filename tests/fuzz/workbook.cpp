// A workbook whose parts are cut out of the input at zero bytes.
#include "base/text.h"
#include "ingestor/extractors/xlsx.h"
#include "readable.h"
#include "support/zip_files.h"

using namespace vembra;

extern "C" int LLVMFuzzerTestOneInput(uint8_t const* data, size_t size)
{
    constexpr char const* NAMES[] = {"xl/worksheets/sheet1.xml", "xl/sharedStrings.xml", "xl/styles.xml",
        "xl/workbook.xml", "xl/_rels/workbook.xml.rels", "xl/comments1.xml"};
    std::vector<std::pair<std::string, std::string>> parts;
    for (std::string_view part : text::split(text_of({data, size}), std::string_view("\0", 1))) {
        if (parts.size() < std::size(NAMES))
            parts.emplace_back(NAMES[parts.size()], part);
    }
    expect_readable(ingestor::extractors::xlsx::extract_xlsx(tests::make_zip(parts)));
    return 0;
}
