#pragma once

#include <string>
#include <vector>

namespace vembra::test {

// Lines of text as a scanner sees them: a gray picture of one page.
std::string picture_of(std::vector<std::string> const& lines);

} // namespace vembra::test
