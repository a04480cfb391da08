// The main part of each kind of office file; the first byte chooses which.
#include "formats/text_decoding.h"
#include "ingestor/extractors/office/office_xml.h"
#include "ingestor/extractors/office/pptx_slide.h"
#include "ingestor/extractors/office/word_body.h"
#include "ingestor/extractors/office/word_styles.h"
#include "readable.h"

using namespace vembra::ingestor::extractors;

extern "C" int LLVMFuzzerTestOneInput(uint8_t const* data, size_t size)
{
    if (size == 0)
        return 0;
    // As the extractors do: parts are decoded before they are read.
    std::string const xml = vembra::formats::decode_text({data + 1, size - 1}).text;
    switch (data[0] % 4) {
    case 0: {
        WordStyles styles(xml, xml);
        expect_readable(extract_word_body(xml, styles));
        break;
    }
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
