#pragma once

#include "formats/compound_file.h"

#include <optional>
#include <string>
#include <vector>

// The text of Word 6 to 2003 documents. The stream that holds it is in pieces, in two encodings, and full of marks; a
// table in another stream tells their order, others which paragraphs are headings or cells.
namespace vembra::formats {

struct WordParagraph {
    enum class End : uint8_t { Paragraph, Cell, Row };

    std::string text;
    End end = End::Paragraph;
    bool is_in_cell = false;
    size_t heading_level = 0; // 0 for plain text
};

// Notes, comments and text boxes follow the text; headers are left out. Nothing for a file that has no such text, or
// only an encrypted one.
std::optional<std::vector<WordParagraph>> read_word_document(CompoundFile const&);

} // namespace vembra::formats
