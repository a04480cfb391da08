#include "base/log.h"

#include "base/text.h"

#include <cstdlib>
#include <memory>
#include <spdlog/sinks/stdout_color_sinks.h>
#include <spdlog/spdlog.h>
#include <vector>

namespace vembra::log {

namespace {
struct Directive {
    std::string target;
    Level level;
};
struct Filter {
    Level general = Level::Info;
    std::vector<Directive> directives;
};

Level level_named(std::string_view name)
{
    static constexpr std::string_view NAMES[] = { "trace", "debug", "info", "warn", "error", "off" };
    for (size_t i = 0; i < std::size(NAMES); ++i) {
        if (text::equals_ignoring_ascii_case(name, NAMES[i]))
            return Level(i);
    }
    return Level::Info;
}

Filter parse(std::string_view directives)
{
    Filter filter;
    for (std::string_view part : text::split(directives, ",")) {
        part = text::trim(part);
        size_t const equals = part.find('=');
        if (equals != part.npos)
            filter.directives.push_back({ std::string(part.substr(0, equals)), level_named(part.substr(equals + 1)) });
        else if (!part.empty())
            filter.general = level_named(part);
    }
    return filter;
}

std::shared_ptr<Filter const> s_filter = std::make_shared<Filter const>();

spdlog::logger& logger()
{
    // Standard output belongs to protocols, so nothing else may write there.
    static std::shared_ptr<spdlog::logger> const logger = [] {
        auto const mode = std::getenv("NO_COLOR") ? spdlog::color_mode::never : spdlog::color_mode::automatic;
        auto made = std::make_shared<spdlog::logger>(
            "vembra", std::make_shared<spdlog::sinks::stderr_color_sink_mt>(mode));
        made->set_level(spdlog::level::trace);
        made->set_pattern("%Y-%m-%dT%H:%M:%S.%e %^%l%$ %v");
        made->flush_on(spdlog::level::trace);
        return made;
    }();
    return *logger;
}
}

void start(std::string_view default_filter)
{
    char const* const chosen = std::getenv("VEMBRA_LOG");
    std::atomic_store(&s_filter, std::make_shared<Filter const>(parse(chosen && *chosen ? chosen : default_filter)));
}

bool enabled(std::string_view target, Level level)
{
    auto const filter = std::atomic_load(&s_filter);
    Level needed = filter->general;
    size_t longest = 0;
    for (Directive const& directive : filter->directives) {
        if (target.starts_with(directive.target) && directive.target.size() >= longest) {
            longest = directive.target.size();
            needed = directive.level;
        }
    }
    return level >= needed && level != Level::Off;
}

void write(std::string_view target, Level level, std::string_view message)
{
    logger().log(spdlog::level::level_enum(level), "{}: {}", target, message);
}

} // namespace vembra::log
