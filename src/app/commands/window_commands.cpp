#include "app/commands/window_commands.h"

#include "app/commands/navigation.h"
#include "app/commands/window_events.h"
#include "app/shell/main_thread.h"
#include "app/shell/shell.h"
#include "commands/registry.h"

namespace vembra::app {

using commands::Context;

namespace {
Result<void> hide_to_tray(Context const& context)
{
    ask_main([&] { context.shell->hide_to_tray(); });
    return {};
}

Result<void> set_floating_widget_expanded(Context const& context, bool expanded)
{
    ask_main([&] { context.shell->companion().set_expanded(expanded); });
    return {};
}

Result<std::vector<int32_t>> update_floating_widget_position(
    Context const& context, std::optional<int32_t> x, std::optional<int32_t> y, bool reset_to_default)
{
    Point const place = ask_main([&] {
        Companion& companion = context.shell->companion();
        return reset_to_default ? companion.reset_position() : companion.move(x, y);
    });
    return std::vector {place.x, place.y};
}

Result<void> expand_widget_to_dashboard(Context const& context, std::optional<std::string> thread_id)
{
    ask_main([&] { context.shell->show_main_window(); });
    context.shell->tell_dashboard("widget-open-chat-thread", records::serialize(OpenedThread {std::move(thread_id)}));
    return {};
}

Result<std::vector<VembraNavigationPayload>> take_pending_deep_links(Context const& context)
{
    std::vector<VembraNavigationPayload> result;
    for (std::string const& json : ask_main([&] { return context.shell->start_telling(NAVIGATE); }))
        result.push_back(TRY(records::deserialize<VembraNavigationPayload>(json)));
    return result;
}
} // namespace

commands::CommandRegistry const& page_commands()
{
    static commands::CommandRegistry const all = [] {
        commands::CommandRegistry result = commands::registry();
        result.add("hide_to_tray", "Hide to tray", {}, hide_to_tray);
        result.add("set_floating_widget_expanded", "Companion", {"expanded"}, set_floating_widget_expanded);
        result.add("update_floating_widget_position", "Companion", {"x", "y", "resetToDefault"},
            update_floating_widget_position);
        result.add("expand_widget_to_dashboard", "Companion", {"threadId"}, expand_widget_to_dashboard);
        result.add("take_pending_deep_links", "Links", {}, take_pending_deep_links);
        return result;
    }();
    return all;
}

} // namespace vembra::app
