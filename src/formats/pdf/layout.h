#pragma once

#include "formats/pdf/text_runs.h"

#include <string>
#include <vector>

namespace vembra::formats::pdf {

// The text of a page in the order in which people read it: columns one after the other, an empty line between blocks,
// tables as Markdown.
std::string layout_text(std::vector<TextRun> const&, double page_width);

// The same runs in the order in which the document shows them, for a page whose places mean nothing.
std::string plain_text(std::vector<TextRun> const&);

} // namespace vembra::formats::pdf
