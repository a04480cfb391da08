#pragma once

#include "base/hex.h"
#include "ingestor/extraction.h"

namespace vembra::ingestor::extractors {

// Outlines (OPML), notes exported from Evernote (ENEX), and any other XML by its texts, each with the name of its
// element.
Extraction extract_xml(ByteView);

} // namespace vembra::ingestor::extractors
