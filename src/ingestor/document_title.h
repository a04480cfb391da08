#pragma once

#include "base/hex.h"
#include "ingestor/extraction.h"

#include <optional>
#include <string>
#include <string_view>

namespace vembra::ingestor {

// The best title of a document that can be had: from the window that shows it, from what the document says about
// itself, else from its file name. `sections` is what was read out of it.
std::string document_title(
    std::string_view path, ByteView content, Sections const& sections, std::optional<std::string> const& window_title);

} // namespace vembra::ingestor
