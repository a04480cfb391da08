#include "support/pdf_file.h"

#include <fmt/format.h>

namespace vembra::test {

int PdfFile::add_object(std::string body)
{
    m_objects.push_back(std::move(body));
    return int(m_objects.size());
}

int PdfFile::add_stream(std::string_view content, std::string_view entries)
{
    return add_object(fmt::format("<< /Length {} {} >>\nstream\n{}\nendstream", content.size(), entries, content));
}

int PdfFile::add_page(std::string_view content, std::string_view entries)
{
    int const stream = add_stream(content);
    constexpr std::string_view FONTS =
        "/Resources << /Font << /F1 << /Type /Font /Subtype /Type1 /BaseFont /Helvetica >> >> >>";
    int const page =
        add_object(fmt::format("<< /Type /Page /Parent 2 0 R /MediaBox [0 0 612 792] /Contents {} 0 R {} {} >>", stream,
            entries.find("/Resources") == entries.npos ? FONTS : "", entries));
    m_pages += fmt::format("{} 0 R ", page);
    ++m_page_count;
    return page;
}

std::string PdfFile::bytes() const
{
    std::vector<std::string> objects = m_objects;
    objects[0] = fmt::format("<< /Type /Catalog /Pages 2 0 R {} >>", m_catalog);
    objects[1] = fmt::format("<< /Type /Pages /Count {} /Kids [{}] >>", m_page_count, m_pages);
    std::string file = "%PDF-1.7\n", table = "0000000000 65535 f \n";
    for (size_t i = 0; i < objects.size(); ++i) {
        table += fmt::format("{:010} 00000 n \n", file.size());
        file += fmt::format("{} 0 obj\n{}\nendobj\n", i + 1, objects[i]);
    }
    size_t const start = file.size();
    return file
        + fmt::format("xref\n0 {0}\n{1}trailer\n<< /Size {0} /Root 1 0 R >>\nstartxref\n{2}\n%%EOF\n",
            objects.size() + 1, table, start);
}

std::string pdf_lines(std::vector<std::string> const& lines)
{
    std::string content = "BT /F1 10 Tf 12 TL 72 700 Td";
    for (std::string const& line : lines)
        content += fmt::format(" ({}) Tj T*", line);
    return content + " ET";
}

} // namespace vembra::test
