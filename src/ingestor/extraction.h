#pragma once

#include "base/result.h"

#include <cstdint>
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

// One piece of a document's text, in the document's order. It becomes at most one stored passage. The text is as its
// author wrote it; what a reader knows beyond that stands in the other fields.
struct ExtractedSection {
    std::optional<std::string> heading; // that it stands under, or what it is: "Costs", "Comments"
    std::string text;
    std::string outer_headings = {}; // those above its heading, the outermost first: "Plan > Money"
    std::optional<uint64_t> page = {}; // or slide, from 1
    bool is_recognized = false; // from a picture
    // Its place among the passages, when that isn't its place in the list: what is added to a mailbox must not move the
    // messages that are stored. Long sections need the places behind it.
    std::optional<uint32_t> index = {};
    // What source code defines in it: "Function load". Without a value it is found out when the passage is made.
    std::optional<std::vector<CodeDefinition>> definitions = {};

    bool operator==(ExtractedSection const&) const = default;
};
using Sections = std::vector<ExtractedSection>;

// More than the longest books have. Behind as many, headings begin no section of their own while the last one has
// room: otherwise a file of millions of headings would keep the store busy for minutes.
constexpr size_t MANY_SECTIONS = 50'000;
// A passage is found by its meaning, and that is taken from about a thousand characters. What is longer is cut.
constexpr size_t LONGEST_PASSAGE_BYTES = 1'600;
constexpr uint32_t PIECES_OF_INDEXED_SECTION = 64;
// A longer line is no heading. Headings are repeated over each of their sections.
constexpr size_t MAX_HEADING_BYTES = 1'000;

// What a reader gives. Most documents are nothing but their sections, so these alone will do.
struct ExtractedDocument {
    ExtractedDocument(Sections sections = {}, std::vector<std::string> titles = {})
        : sections(std::move(sections))
        , titles(std::move(titles))
    {
    }

    Sections sections; // none for a document without text
    std::vector<std::string> titles; // what the document calls itself, the best first; "Untitled" does no harm
    std::vector<std::string> warnings; // for its user: what of it couldn't be read
    bool awaits_recognizer = false; // there is text in pictures that this machine can't read yet
};

// A document that needs a password is the error ErrorCode::Locked; the message of any other error reaches the user as
// it stands.
using Extraction = Result<ExtractedDocument>;

} // namespace vembra::ingestor
