#pragma once

#include "base/hex.h"
#include "ingestor/extraction.h"

#include <string_view>

namespace vembra::ingestor::extractors::notebook_data {

// A Jupyter notebook: each cell with what it printed.
Extraction extract_notebook(ByteView);

// JSON, JSON Lines, TOML, YAML and Parquet: values under the names by which programs find them, "server.ports[0]: 80".
Extraction extract_structured_data(ByteView, std::string_view path);

} // namespace vembra::ingestor::extractors::notebook_data
