#pragma once

#include <fmt/format.h>
#include <string_view>

// One line an event on standard error: time, level, target, message. Secrets and what people wrote never go in.
namespace vembra::log {

enum class Level { Trace, Debug, Info, Warn, Error, Off };

// The filter reads "info,vembra_mcp=debug": a level for all, then levels for targets by prefix. The environment
// variable VEMBRA_LOG holds over `default_filter`; NO_COLOR turns colour off.
void start(std::string_view default_filter);
bool enabled(std::string_view target, Level);
void write(std::string_view target, Level, std::string_view message);

template <typename... Args>
void event(std::string_view target, Level level, fmt::format_string<Args...> format, Args&&... args)
{
    if (enabled(target, level))
        write(target, level, fmt::format(format, std::forward<Args>(args)...));
}
template <typename... Args> void error(std::string_view target, fmt::format_string<Args...> format, Args&&... args)
{
    event(target, Level::Error, format, std::forward<Args>(args)...);
}
template <typename... Args> void warn(std::string_view target, fmt::format_string<Args...> format, Args&&... args)
{
    event(target, Level::Warn, format, std::forward<Args>(args)...);
}
template <typename... Args> void info(std::string_view target, fmt::format_string<Args...> format, Args&&... args)
{
    event(target, Level::Info, format, std::forward<Args>(args)...);
}
template <typename... Args> void debug(std::string_view target, fmt::format_string<Args...> format, Args&&... args)
{
    event(target, Level::Debug, format, std::forward<Args>(args)...);
}

} // namespace vembra::log
