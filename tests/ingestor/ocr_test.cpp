#include "ingestor/ocr.h"

#include "ingestor/extractors/office/pdf.h"
#include "support/pdf_file.h"
#include "support/picture.h"
#include "support/sections.h"
#include "support/temporary_home.h"

#include <fmt/format.h>
#include <fstream>
#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::ingestor;
using test::PdfFile;
using test::picture_of;

TEST(Ocr, reads_pictures_and_the_pages_of_scanned_documents)
{
    std::string const picture = picture_of({"The harbour was quiet this morning.", "Two boats came back."});
    EXPECT_EQ(
        recognize_image_text(bytes_of(picture)).value(), "The harbour was quiet this morning.\nTwo boats came back.");
    // A stranger's text can't name a picture that lies on this machine.
    test::TemporaryHome const home;
    std::filesystem::path const file = home.path() / "harbour.pgm";
    std::ofstream(file) << picture;
    EXPECT_FALSE(recognize_image_text(bytes_of(file.native())));

    PdfFile scan;
    constexpr size_t WIDTH = 1275, HEIGHT = 1650;
    int const image = scan.add_stream(std::string_view(picture).substr(picture.size() - WIDTH * HEIGHT),
        fmt::format("/Subtype /Image /Width {} /Height {} /ColorSpace /DeviceGray /BitsPerComponent 8", WIDTH, HEIGHT));
    std::string const resources = fmt::format("/Resources << /XObject << /Scan {} 0 R >> >>", image);
    scan.add_page("", resources);
    scan.add_page("612 0 0 792 0 0 cm /Scan Do", resources);
    std::string const bytes = scan.bytes();
    EXPECT_EQ(extract_pdf(bytes_of(bytes)).value(),
        (Sections {{{}, "The harbour was quiet this morning. Two boats came back.", {}, 2, true}}));
    // A signed copy lies behind a typed letter, and a picture behind a white title.
    scan.add_page(test::pdf_lines({"Please find the harbour master's signed report behind this letter."}));
    scan.add_page("q 612 0 0 792 0 0 cm /Scan Do Q 1 g BT /F1 12 Tf 72 500 Td (The Year of Lanterns) Tj ET", resources);
    std::string const letter = scan.bytes();
    EXPECT_EQ(extract_pdf(bytes_of(letter)).value(),
        (Sections {{{}, "The harbour was quiet this morning. Two boats came back.", {}, 2, true},
            {{}, "Please find the harbour master's signed report behind this letter.", {}, 3},
            {{}, "The Year of Lanterns\n\nThe harbour was quiet this morning. Two boats came back.", {}, 4, true}}));
}

TEST(Ocr, says_why_there_is_no_text)
{
    EXPECT_EQ(recognize_image_text({}).value(), "");
    EXPECT_EQ(recognize_image_text(bytes_of("P5 10001 100 255 and much too little for that")).value(), "");
    EXPECT_TRUE(recognize_image_text(bytes_of("no picture"))
                    .error()
                    .message.starts_with("Invalid or unsupported raster image stream: "));

    std::string const path = getenv("PATH");
    setenv("PATH", "/nowhere", 1);
    Error const error = recognize_image_text(bytes_of("no picture")).error();
    setenv("PATH", path.c_str(), 1);
    EXPECT_TRUE(error.message.starts_with("WinRT OcrEngine unavailable: ")) << error.message;
}
