#pragma once

#include "base/hex.h"
#include "ingestor/extraction.h"

namespace vembra::ingestor::extractors::html_email {

ExtractedDocument extract_html(ByteView);

// One message: its subject, sender, receiver and date as a section of their own, then its text.
ExtractedDocument extract_email(ByteView);

} // namespace vembra::ingestor::extractors::html_email
