#pragma once

#include "formats/xml_reader.h"
#include "formats/zip.h"

#include <cstdint>
#include <string>
#include <string_view>

// What the readers of office files share: each is a ZIP archive of XML parts.
namespace vembra::ingestor::extractors {

// The document's archive, or the error that says which kind of document is broken: ".docx".
Result<formats::ZipArchive> open_office_archive(ByteView, std::string_view kind);

inline constexpr char ONLY_BEGINNING_READ[] = "This document is very long. Only its beginning was read.";

// An entry as text; empty when it can't be read. Of one beyond all measure, the beginning.
std::string read_part(formats::ZipArchive&, std::string_view name);

// The text of a drawing, slide or note, a line for each paragraph.
std::string drawingml_paragraph_text(std::string_view xml);
// The texts and values of a chart: "Sales | 2023 | 2024".
std::string drawingml_value_list(std::string_view xml);

// Whether the element just begun holds a slide's number, which is no text of the slide.
bool begins_slide_number(formats::XmlReader const&);

struct SlideText {
    std::string text;
    int64_t x = 0;
    int64_t y = 0;
    bool is_title = false;
};
// The order in which people read a slide: titles, then from top to bottom, then from left to right.
bool slide_shape_order(SlideText const&, SlideText const&);

} // namespace vembra::ingestor::extractors
