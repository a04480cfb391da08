#pragma once

#include "base/result.h"
#include "records/documents.h"
#include "rules/personal_data.h"

#include <string>
#include <string_view>

namespace vembra::storage {
class Storage;
}
namespace vembra::vector {
class Embedder;
}

namespace vembra::connectors {

// Without characters that nobody sees, and what controls a terminal.
std::string visible(std::string_view);
// The same in one line, which isn't longer than anybody reads.
std::string line_from_outside(std::string_view);
// A text as it may be kept: visible, without secrets and personal data.
std::string cleaned(std::string_view text, bool strict);

// Stores a cleaned text as a document and gives the number of its passages. The caller gives the document's names,
// times and places.
Result<size_t> store_outside_text(
    storage::Storage&, vector::Embedder*, records::DocumentArtifact, std::string_view text, rules::PersonalData);

} // namespace vembra::connectors
