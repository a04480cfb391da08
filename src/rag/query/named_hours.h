#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace vembra::rag {

// "Between 9 and ten", "from 11 to 1 pm", "von 9 bis 10:30 Uhr", "at 10:30", for questions about the user's own time.
// In others such numbers may count anything.
struct NamedHours {
    int from_minute; // of the day
    int to_minute; // later, so that a night's may lie in the next day
    std::string rest; // what else the text says
};
std::optional<NamedHours> named_hours(std::string_view lowered);

} // namespace vembra::rag
