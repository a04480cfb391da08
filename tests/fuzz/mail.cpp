#include "ingestor/extractors/mail/html_email.h"
#include "ingestor/extractors/mail/mailbox.h"
#include "readable.h"

extern "C" int LLVMFuzzerTestOneInput(uint8_t const* data, size_t size)
{
    expect_readable(vembra::ingestor::extractors::html_email::extract_email({data, size}));
    expect_readable(vembra::ingestor::extractors::mailbox::extract_mailbox({data, size}));
    return 0;
}
