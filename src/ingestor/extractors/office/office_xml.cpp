#include "ingestor/extractors/office/office_xml.h"

#include "base/text.h"
#include "formats/text_decoding.h"

#include <fmt/format.h>
#include <tuple>
#include <vector>

namespace vembra::ingestor::extractors {

using formats::XmlReader;

Result<formats::ZipArchive> open_office_archive(ByteView bytes, std::string_view kind)
{
    auto archive = formats::ZipArchive::open(bytes);
    if (!archive)
        return fail(archive.error().prefixed(fmt::format("Invalid {} ZIP archive: ", kind)));
    return archive;
}

std::string read_part(formats::ZipArchive& archive, std::string_view name)
{
    auto const bytes = archive.read_beginning_of_zip_entry(name, formats::MAX_OFFICE_PART_BYTES);
    return bytes ? formats::decode_text(*bytes).text : "";
}

std::string drawingml_paragraph_text(std::string_view part)
{
    std::string result;
    for (XmlReader xml(part); xml.next();) {
        if (begins_slide_number(xml))
            xml.skip_element();
        else if ((xml.is_end("a:p") || xml.opens("a:br")) && !result.empty() && !result.ends_with('\n'))
            result += '\n';
        else if (xml.is_text_of("a:t"))
            result += xml.text().value_or("");
    }
    return std::string(text::trim(result));
}

std::string drawingml_value_list(std::string_view part)
{
    std::vector<std::string> values;
    std::string value;
    for (XmlReader xml(part); xml.next();) {
        if (xml.is_text_of("a:t") || xml.is_text_of("c:v")) {
            value += xml.text().value_or("");
        } else if (xml.is_end("a:t") || xml.is_end("c:v")) {
            if (std::string_view const trimmed = text::trim(value); !trimmed.empty())
                values.emplace_back(trimmed);
            value.clear();
        }
    }
    return text::join(values, " | ");
}

bool begins_slide_number(XmlReader const& xml)
{
    return xml.is_start("a:fld") && xml.xml_attribute_value("type") == "slidenum";
}

bool slide_shape_order(SlideText const& a, SlideText const& b)
{
    return std::tuple(!a.is_title, a.y, a.x) < std::tuple(!b.is_title, b.y, b.x);
}

} // namespace vembra::ingestor::extractors
