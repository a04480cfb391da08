#include "ingestor/extractors/office/rtf.h"
#include "readable.h"

extern "C" int LLVMFuzzerTestOneInput(uint8_t const* data, size_t size)
{
    expect_readable(vembra::ingestor::extractors::rtf::extract_rtf({data, size}));
    return 0;
}
