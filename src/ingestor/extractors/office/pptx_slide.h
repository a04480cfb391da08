#pragma once

#include <string>
#include <string_view>

namespace vembra::ingestor::extractors {

// The text of a slide's shapes and tables in reading order.
std::string slide_text(std::string_view xml);

} // namespace vembra::ingestor::extractors
