#pragma once

#include <string>

namespace vembra::test {

// Runs a command of the shell and gives all that it printed, errors too, and then "exit N" with what it ended with.
std::string output_of(std::string const& command);

} // namespace vembra::test
