#include "base/date_text.h"

#include <fmt/format.h>

namespace vembra {

std::string date_text(CivilTime const& time)
{
    return fmt::format("{:04}-{:02}-{:02}", time.year, time.month, time.day);
}

std::string minute_text(CivilTime const& time)
{
    return fmt::format("{} {:02}:{:02}", date_text(time), time.hour, time.minute);
}

} // namespace vembra
