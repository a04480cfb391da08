#pragma once

#include "formats/pdf/document.h"

#include <string>
#include <vector>

// What a document holds beside its pages' own text, as lines for people.
namespace vembra::formats::pdf {

std::vector<std::string> outline_lines(Document&); // the bookmarks: "- Title", indented by their depth
std::vector<std::string> form_field_lines(Document&); // "name: value"
std::vector<std::string> annotation_lines(Document&); // "Page 3: comment"

} // namespace vembra::formats::pdf
