#include "support/picture.h"

#include "platform/child_process.h"
#include "support/pdf_file.h"

namespace vembra::test {

std::string picture_of(std::vector<std::string> const& lines)
{
    PdfFile file;
    file.add_page(test::pdf_lines(lines));
    std::string const bytes = file.bytes();
    platform::ChildInput const input = platform::ChildInput::from(bytes_of(bytes)).value();
    return platform::run_child({.arguments = {"pdftoppm", "-gray", "-r", "150", "/dev/stdin"}, .input = &input})
        .value()
        .output;
}

} // namespace vembra::test
