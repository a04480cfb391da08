#include "ingestor/extractors/mail/html_email.h"
#include "readable.h"

extern "C" int LLVMFuzzerTestOneInput(uint8_t const* data, size_t size)
{
    expect_readable(vembra::ingestor::extractors::html_email::extract_html({data, size}));
    return 0;
}
