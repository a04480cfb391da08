#pragma once

#include "base/text.h"

#include <algorithm>

namespace vembra::text {

// Whether a text names one of these, as it is spelt. "api" is no project "Api", and neither is "Apis".
template <typename Names> bool names_any(std::string_view text, Names const& names)
{
    return std::ranges::any_of(names, [&](std::string_view name) {
        for (size_t at = text.find(name); at != text.npos && !name.empty(); at = text.find(name, at + 1)) {
            size_t const end = at + name.size();
            if ((at == 0 || !is_letter_or_number(character_before(text, at).value))
                && (end == text.size() || !is_letter_or_number(character_at(text, end).value)))
                return true;
        }
        return false;
    });
}

} // namespace vembra::text
