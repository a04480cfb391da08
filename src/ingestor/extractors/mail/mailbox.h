#pragma once

#include "base/hex.h"
#include "ingestor/extraction.h"

#include <filesystem>
#include <string_view>

namespace vembra::ingestor::extractors::mailbox {

// Whether a file of mail holds many messages instead of one. Its beginning is enough.
bool is_mailbox(ByteView beginning, std::string_view path);

// Each message is a section of its own, with its subject, sender and date. Of a great mailbox the newest are read, and
// a warning says how many.
ExtractedDocument extract_mailbox(ByteView);
// The same from disk, for a mailbox that is too large for memory.
Extraction extract_mailbox_file(std::filesystem::path const&);

} // namespace vembra::ingestor::extractors::mailbox
