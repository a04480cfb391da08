#pragma once

#include "formats/pdf/document.h"
#include "formats/pdf/font.h"

#include <functional>
#include <string>
#include <vector>

namespace vembra::formats::pdf {

// Text shown in one go, where a reader sees it once the page is turned so that the text stands upright: `x` grows to
// the right, `y` upwards from the lower edge, both in points.
struct TextRun {
    std::string text;
    double x = 0;
    double y = 0;
    double width = 0;
    double size = 0; // of the font
    int turn = 0; // quarter turns against the clock that the text has on the page
};

class Interpreter;

// Reads what pages show. One reader serves one document, whose pages share its budget: a small file may show a large
// stream on thousands of pages.
class TextRunReader {
public:
    explicit TextRunReader(Document& document)
        : m_document(document)
        , m_fonts(document)
    {
    }
    std::vector<TextRun> read_page(Page const&);
    // The text of a drawing that the document keeps for use on its pages; none for an image.
    std::vector<TextRun> read_form(Object const& form, Page const&);

private:
    std::vector<TextRun> read(Page const&, std::function<void(Interpreter&)> const& run);

    Document& m_document;
    Fonts m_fonts;
    size_t m_text_budget = 32 * 1024 * 1024;
    size_t m_content_budget = 512 * 1024 * 1024;
};

} // namespace vembra::formats::pdf
