#include "base/json/indented.h"

namespace vembra::json {

std::string indented(std::string_view compact)
{
    std::string result;
    size_t depth = 0;
    bool in_text = false;
    auto const next_line = [&] { result.append("\n").append(depth * 2, ' '); };
    for (size_t i = 0; i < compact.size(); ++i) {
        char const c = compact[i];
        if (in_text) {
            result += c;
            if (c == '\\')
                result += compact[++i];
            in_text = c != '"';
            continue;
        }
        bool const opens = c == '{' || c == '[';
        bool const closes = c == '}' || c == ']';
        if (closes) {
            --depth;
            if (result.back() != '{' && result.back() != '[')
                next_line();
        }
        result += c;
        in_text = c == '"';
        if (opens)
            ++depth;
        if (c == ':')
            result += ' ';
        if (c == ',' || (opens && compact[i + 1] != c + 2)) // the closing brackets stand two places later
            next_line();
    }
    return result;
}

} // namespace vembra::json
