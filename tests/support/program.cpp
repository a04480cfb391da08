#include "support/program.h"

#include <cstdio>
#include <cstdlib>
#include <fmt/format.h>

namespace vembra::test {

std::string output_of(std::string const& command)
{
    std::string output;
    FILE* const pipe = ::popen(("{ " + command + "; } 2>&1").c_str(), "r");
    for (int c; (c = std::fgetc(pipe)) != EOF;)
        output += char(c);
    output += fmt::format("exit {}", WEXITSTATUS(::pclose(pipe)));
    return output;
}

} // namespace vembra::test
