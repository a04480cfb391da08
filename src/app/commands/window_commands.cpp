#include "app/commands/window_commands.h"

#include "app/commands/navigation.h"
#include "app/commands/restore_session.h"
#include "app/commands/server_info.h"
#include "app/commands/window_events.h"
#include "app/shell/ask_key.h"
#include "app/shell/clipboard.h"
#include "app/shell/desktop_open.h"
#include "app/shell/main_thread.h"
#include "app/shell/shell.h"
#include "app/start/autostart.h"
#include "base/path_text.h"
#include "commands/capture_commands.h"
#include "commands/compliance_commands.h"
#include "commands/open_target.h"
#include "commands/registry.h"
#include "daemon/runtime/runtime_state.h"
#include "platform/files.h"

#include <filesystem>
#include <fmt/format.h>

namespace vembra::app {

using commands::Context;

namespace {
Result<void> told(Result<void> result, std::string_view failure)
{
    return result ? std::move(result) : fail(std::move(result).error().prefixed(failure));
}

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

Result<void> show_in_dashboard(Context const& context, WantedView view)
{
    ask_main([&] {
        context.shell->spotlight().hide();
        context.shell->show_main_window();
    });
    context.shell->tell_dashboard("view-wanted", records::serialize(view));
    return {};
}

Result<void> fit_spotlight(Context const& context, int32_t width, int32_t height)
{
    ask_main([&] { context.shell->spotlight().fit(width, height); });
    return {};
}

Result<void> hide_spotlight(Context const& context)
{
    ask_main([&] { context.shell->spotlight().hide(); });
    return {};
}

Result<std::string> start_connector_oauth(Context const& context, std::string provider)
{
    std::string address = TRY(context.daemon.sign_ins().begin(context.daemon.connectors(), provider));
    TRY(told(open_address(address), fmt::format("Failed to launch browser for {} sign-in: ", provider)));
    return address;
}

Result<void> open_target_path_or_url(Context const& context, std::string target)
{
    auto const [kind, text] = TRY(commands::normalize_target_path_or_url(target));
    switch (kind) {
    case commands::TargetKind::ApplicationLink:
        return follow_link(context.daemon, *context.shell, text);
    case commands::TargetKind::WebUrl:
        return told(open_address(text), "Failed to open browser URL: ");
    case commands::TargetKind::EditorLink:
        return told(open_address(text), "Failed to open custom URI: ");
    case commands::TargetKind::LocalPath:
        break;
    }
    std::error_code error;
    return std::filesystem::is_directory(text, error) ? told(open_folder(text), "Failed to launch directory: ")
                                                      : told(open_file(text), "Failed to launch file: ");
}

Result<std::vector<std::string>> open_file_dialog(Context const& context, std::string title, bool directory)
{
    return ask_main([&] { return context.shell->choose_files(title, directory); });
}

Result<std::optional<std::string>> pick_backup_file(Context const& context)
{
    return ask_main([&] { return context.shell->choose_backup(); });
}

// Gives the file that the user has chosen for it; none when they think better of it.
Result<std::optional<std::string>> save_gdpr_archive(Context const& context, std::string format)
{
    std::string const name = format == "markdown" ? "Vembra.md" : "Vembra.json";
    auto const path = ask_main([&] { return context.shell->choose_new_file(name); });
    if (!path)
        return std::nullopt;
    std::string const archive = TRY(commands::export_gdpr_archive(context, std::move(format), std::nullopt));
    TRY(platform::replace_file(*path, bytes_of(archive)));
    return text_of_path(*path);
}

// The window asks what may be kept until that is answered.
Result<bool> is_first_start(Context const& context)
{
    return !TRY(daemon::is_capture_mode_chosen(context.daemon.storage()));
}

Result<AskKey> get_ask_key(Context const& context)
{
    return ask_key(context.shell->has_ask_key());
}

Result<AskKey> set_ask_key(Context const&)
{
    return app::set_ask_key();
}

Result<AutostartStatus> get_autostart_status(Context const&)
{
    return autostart_status();
}

Result<AutostartStatus> set_autostart_enabled(Context const&, bool enabled)
{
    return set_autostart(enabled);
}

Result<std::string> keep_copied(Context const& context)
{
    Copied copied = read_clipboard();
    if (copied.is_password)
        return fail(ErrorCode::Invalid, "What you copied is a password. Those aren't kept.");
    return commands::keep_copied(context, std::move(copied.picture), std::move(copied.text));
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
        add_server_info_command(result);
        result.add("hide_to_tray", "Hide to tray", {}, hide_to_tray);
        result.add("set_floating_widget_expanded", "Companion", {"expanded"}, set_floating_widget_expanded);
        result.add("update_floating_widget_position", "Companion", {"x", "y", "resetToDefault"},
            update_floating_widget_position);
        result.add("expand_widget_to_dashboard", "Companion", {"threadId"}, expand_widget_to_dashboard);
        result.add("show_in_dashboard", "Spotlight", {"view"}, show_in_dashboard);
        result.add("fit_spotlight", "Spotlight", {"width", "height"}, fit_spotlight);
        result.add("start_connector_oauth", "Connector sign-in", {"provider"}, start_connector_oauth);
        result.add("hide_spotlight", "Spotlight", {}, hide_spotlight);
        result.add("plugin:dialog|open", "Choose files", {"title", "directory"}, open_file_dialog);
        result.add("pick_backup_file", "File picker", {}, pick_backup_file);
        result.add("save_gdpr_archive", "GDPR export", {"format"}, save_gdpr_archive);
        result.add("open_target_path_or_url", "Open", {"target"}, open_target_path_or_url);
        result.add("restore_session_context", "Context restore", {"sessionId"}, restore_session_context);
        result.add("is_first_start", "First start", {}, is_first_start);
        result.add("get_ask_key", "Ask key", {}, get_ask_key);
        result.add("set_ask_key", "Ask key", {}, set_ask_key);
        result.add("get_autostart_status", "Autostart status", {}, get_autostart_status);
        result.add("set_autostart_enabled", "Set autostart", {"enabled"}, set_autostart_enabled);
        result.add("keep_copied", "Keep what was copied", {}, keep_copied);
        result.add("take_pending_deep_links", "Links", {}, take_pending_deep_links);
        return result;
    }();
    return all;
}

} // namespace vembra::app
