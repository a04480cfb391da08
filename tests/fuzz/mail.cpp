#include "ingestor/extractors/html_email.h"

extern "C" int LLVMFuzzerTestOneInput(uint8_t const* data, size_t size)
{
    vembra::ingestor::extractors::html_email::extract_email({data, size});
    return 0;
}
