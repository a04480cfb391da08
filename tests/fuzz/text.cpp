// Text of any encoding, as Markdown and as a table.
#include "formats/text_decoding.h"
#include "ingestor/extractors/data/csv.h"
#include "ingestor/extractors/writing/markdown.h"
#include "readable.h"

using namespace vembra;

extern "C" int LLVMFuzzerTestOneInput(uint8_t const* data, size_t size)
{
    ByteView const bytes(data, size);
    expect_readable(
        ingestor::extractors::markdown::extract_markdown(formats::clean_text(formats::decode_text(bytes).text)));
    expect_readable(ingestor::extractors::csv::extract_delimited_text(bytes));
    return 0;
}
