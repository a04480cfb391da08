#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace vembra::test {

// Writes small PDF files. Objects 1 and 2 are the catalog and the page tree.
class PdfFile {
public:
    // A page that shows `content` and has Helvetica as /F1. `entries` are further entries of its dictionary.
    int add_page(std::string_view content, std::string_view entries = "");
    int add_object(std::string body); // gives its number
    int add_stream(std::string_view content, std::string_view entries = "");
    void add_to_catalog(std::string_view entries) { m_catalog += entries; }
    std::string bytes() const;

private:
    std::vector<std::string> m_objects {"", ""};
    std::string m_pages;
    size_t m_page_count = 0;
    std::string m_catalog;
};

// The operators that show lines of text from the top of a page on.
std::string pdf_lines(std::vector<std::string> const& lines);

} // namespace vembra::test
