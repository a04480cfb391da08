// A Word, Excel or PowerPoint file from before 2007, or bytes of no kind; the first byte chooses.
#include "ingestor/extractors/office/legacy_office.h"
#include "readable.h"
#include "support/compound_files.h"

using namespace vembra;

extern "C" int LLVMFuzzerTestOneInput(uint8_t const* data, size_t size)
{
    if (size < 3)
        return 0;
    std::string const content(text_of({data + 3, size - 3}));
    size_t const half = std::min<size_t>(data[1] + 256u * data[2], content.size());
    std::vector<std::pair<std::string, std::string>> const KINDS[] = {
        {{"Workbook", content}},
        {{"PowerPoint Document", content}},
        {{"WordDocument", content.substr(0, half)}, {"0Table", content.substr(half)}},
        {{"__substg1.0_0037001F", content.substr(0, half)}, {"__substg1.0_1000001E", content.substr(half)}},
    };
    size_t const kind = data[0] % (std::size(KINDS) + 1);
    Bytes const bytes = kind < std::size(KINDS) ? test::make_compound_file(KINDS[kind]) : Bytes(data + 1, data + size);
    expect_readable(ingestor::extractors::legacy_office::extract_legacy_document(bytes));
    return 0;
}
