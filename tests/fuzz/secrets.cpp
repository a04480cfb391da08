// Whatever somebody writes, secrets are looked for in it.
#include "rules/secrets.h"
#include "base/text.h"

#include <cstdlib>

extern "C" int LLVMFuzzerTestOneInput(uint8_t const* data, size_t size)
{
    using namespace vembra;
    std::string const written = text::repaired({reinterpret_cast<char const*>(data), size});
    if (!text::is_valid(rules::redact_secrets(written)))
        std::abort();
    return 0;
}
