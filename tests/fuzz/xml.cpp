// The main part of each kind of office file; the first byte chooses which.
#include "ingestor/extractors/office_xml.h"
#include "ingestor/extractors/pptx_slide.h"
#include "ingestor/extractors/word_body.h"

using namespace vembra::ingestor::extractors;

extern "C" int LLVMFuzzerTestOneInput(uint8_t const* data, size_t size)
{
    if (size == 0)
        return 0;
    std::string_view const xml(reinterpret_cast<char const*>(data) + 1, size - 1);
    switch (data[0] % 4) {
    case 0:
        (void)extract_word_body(xml);
        break;
    case 1:
        slide_text(xml);
        break;
    case 2:
        drawingml_value_list(xml);
        break;
    case 3:
        drawingml_paragraph_text(xml);
        break;
    }
    return 0;
}
