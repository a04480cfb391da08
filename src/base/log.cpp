#include "base/log.h"

#include "base/text.h"

#include <cstdlib>
#include <memory>
#include <optional>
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

std::optional<Level> level_named(std::string_view name)
{
    static constexpr std::string_view NAMES[] = {"trace", "debug", "info", "warn", "error", "off"};
    for (size_t i = 0; i < std::size(NAMES); ++i) {
        if (text::equals_ignoring_ascii_case(name, NAMES[i]))
            return Level(i);
    }
    return std::nullopt;
}

// Nothing when any part of it can't be read.
std::optional<Filter> parse(std::string_view directives)
{
    Filter filter;
    for (std::string_view part : text::split(directives, ",")) {
        part = text::trim(part);
        if (part.empty())
            continue;
        size_t const equals = part.find('=');
        std::optional<Level> const level = level_named(equals == part.npos ? part : part.substr(equals + 1));
        if (!level)
            return std::nullopt;
        if (equals == part.npos)
            filter.general = *level;
        else
            filter.directives.push_back({std::string(part.substr(0, equals)), *level});
    }
    return filter;
}

std::shared_ptr<Filter const> s_filter = std::make_shared<Filter const>();

spdlog::logger& logger()
{
    // Standard output belongs to protocols, so nothing else may write there.
    static std::shared_ptr<spdlog::logger> const logger = [] {
        char const* const no_color = std::getenv("NO_COLOR");
        auto const mode = no_color && *no_color ? spdlog::color_mode::never : spdlog::color_mode::always;
        auto made =
            std::make_shared<spdlog::logger>("vembra", std::make_shared<spdlog::sinks::stderr_color_sink_mt>(mode));
        made->set_level(spdlog::level::trace);
        made->set_pattern("%Y-%m-%dT%H:%M:%S.%e %^%l%$ %v");
        made->flush_on(spdlog::level::trace);
        return made;
    }();
    return *logger;
}
} // namespace

void start(std::string_view default_filter)
{
    char const* const chosen = std::getenv("VEMBRA_LOG");
    std::optional<Filter> filter = chosen && *chosen ? parse(chosen) : std::nullopt;
    if (!filter)
        filter = parse(default_filter);
    std::atomic_store(&s_filter, std::make_shared<Filter const>(std::move(filter).value_or(Filter())));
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
