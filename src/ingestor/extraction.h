#pragma once

#include "base/result.h"

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace vembra::ingestor {

struct CodeDefinition {
    std::string_view label; // a constant of the program
    std::string name;

    bool operator==(CodeDefinition const&) const = default;
};

// One titled piece of a document's text, in the document's order. It becomes at most one stored passage. What a heading
// says beyond the title (a page or slide number, "(OCR)", "Document Status") is read out of it when passages are made.
struct ExtractedSection {
    std::optional<std::string> heading;
    std::string text;
    // What source code defines in it: "Function load". Without a value it is found out when the passage is made.
    std::optional<std::vector<CodeDefinition>> definitions = {};

    bool operator==(ExtractedSection const&) const = default;
};
using Sections = std::vector<ExtractedSection>;

// More than the longest books have. Behind as many, headings begin no section of their own while the last one has
// room: otherwise a file of millions of headings would keep the store busy for minutes.
constexpr size_t MANY_SECTIONS = 50'000;
// A longer line is no heading. Headings are repeated over each of their sections.
constexpr size_t MAX_HEADING_BYTES = 1'000;

// What every extractor gives. A document without text is an empty list, not an error; one that needs a password is the
// error ErrorCode::Locked; the message of any other error reaches the user as it stands.
using Extraction = Result<Sections>;

} // namespace vembra::ingestor
