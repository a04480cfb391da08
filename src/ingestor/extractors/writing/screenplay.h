#pragma once

#include "base/hex.h"
#include "ingestor/extraction.h"

#include <string_view>

namespace vembra::ingestor::extractors::writers_academic {

// Screenplays (Final Draft, Fountain) scene by scene, and Scrivener projects with the texts that lie beside them.
Sections extract_writing_document(ByteView, std::string_view path);

} // namespace vembra::ingestor::extractors::writers_academic
