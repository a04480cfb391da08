#include "app/shell/shell.h"

#include "app/shell/appearance.h"
#include "app/shell/desktop_open.h"
#include "app/shell/gobject.h"
#include "app/shell/icon.h"
#include "app/shell/main_thread.h"
#include "app/shell/shortcuts.h"
#include "base/lists.h"
#include "base/log.h"
#include "base/work_pool.h"
#include "daemon/capture/tracker.h"
#include "daemon/runtime/runtime_state.h"
#include "daemon/runtime/status.h"
#include "records/record.h"
#include "storage/program/settings.h"

#include <algorithm>
#include <gtk/gtk.h>
#include <utility>

namespace vembra::app {

static constexpr std::string_view TARGET = "vembra_app_lib";

static void quit()
{
    log::info(TARGET, "Quit requested from system tray menu");
    gtk_main_quit();
}

Shell::Shell(std::shared_ptr<PageViews> pages, daemon::DaemonRuntimeState& daemon)
    : m_pages(std::move(pages))
    , m_daemon(daemon)
    , m_window(gtk_window_new(GTK_WINDOW_TOPLEVEL))
    , m_page(*m_pages, "main", m_window, [this] { m_is_page_listening = false; })
    , m_companion(*m_pages)
    , m_spotlight(*m_pages)
    , m_tray({.open = [this] { show_main_window(); }, .toggle_tracking = [this] { toggle_tracking(); }, .quit = quit})
{
    auto* const window = GTK_WINDOW(m_window);
    gtk_window_set_title(window, "Vembra — Personal Workstream Intelligence");
    gtk_window_set_default_size(window, 1140, 760);
    gtk_widget_set_size_request(m_window, 600, 480);
    gtk_window_set_position(window, GTK_WIN_POS_CENTER);
    gtk_window_set_icon(window, program_icon(128).get());
    connect<&Shell::on_close, Shell, GdkEvent*>(m_window, "delete-event", this);
    connect<&Shell::on_state, Shell, GdkEventWindowState*>(m_window, "window-state-event", this);
    constexpr std::string_view ASK = "open-spotlight";
    auto const claimed = claim_shortcuts([this, ASK](std::string_view event) {
        if (event == ASK)
            return m_spotlight.toggle();
        show_main_window();
        tell_dashboard(std::string(event), "null");
    });
    m_has_ask_key = is_one_of(ASK, claimed);
}

void Shell::show_main_window()
{
    m_companion.hide();
    m_page.open();
    auto* const window = GTK_WINDOW(m_window);
    gtk_window_deiconify(window);
    if (m_place && !gtk_widget_get_visible(m_window))
        gtk_window_move(window, m_place->x, m_place->y);
    bring_forward(m_window);
}

void Shell::hide_to_tray()
{
    Point place;
    gtk_window_get_position(GTK_WINDOW(m_window), &place.x, &place.y);
    m_place = place; // hidden windows lose it
    gtk_widget_hide(m_window);
    m_page.leave_soon();
    m_pages->emit("window-hidden-to-tray", "true");
    m_companion.show_button();
    if (!Companion::is_available() && !m_tray.is_shown())
        tell_way_back();
}

// Nothing is in sight any more, and the notes go on. Said once.
void Shell::tell_way_back()
{
    WorkPool::shared().post([&storage = m_daemon.storage()] {
        constexpr std::string_view SETTING = "way_back_shown";
        auto const shown = storage::get_setting(storage, SETTING);
        if (!shown || *shown || !storage::set_setting(storage, SETTING, "true"))
            return;
        notify("Vembra goes on in the background",
            "Start it again to open its window. It can be paused there, in Shield.");
    });
}

int Shell::on_close(GdkEvent*)
{
    log::info(TARGET, "Main window closed to floating companion orb; background daemon continues running");
    hide_to_tray();
    return TRUE;
}

// Where there is no companion, a minimised window stays in the desktop's own list.
int Shell::on_state(GdkEventWindowState* event)
{
    bool const was_minimised = event->changed_mask & event->new_window_state & GDK_WINDOW_STATE_ICONIFIED;
    if (was_minimised && Companion::is_available()) {
        gtk_window_deiconify(GTK_WINDOW(m_window));
        log::info(TARGET, "Main window minimized to floating companion orb");
        hide_to_tray();
    }
    return FALSE;
}

static Owned<GtkFileChooserNative> file_dialog(
    GtkWidget* window, char const* title, GtkFileChooserAction action = GTK_FILE_CHOOSER_ACTION_OPEN)
{
    Owned<GtkFileChooserNative> dialog(
        gtk_file_chooser_native_new(title, GTK_WINDOW(window), action, nullptr, nullptr));
    char const* const documents = g_get_user_special_dir(G_USER_DIRECTORY_DOCUMENTS);
    bool const has_documents = documents && g_file_test(documents, G_FILE_TEST_IS_DIR);
    gtk_file_chooser_set_current_folder(GTK_FILE_CHOOSER(dialog.get()), has_documents ? documents : g_get_home_dir());
    return dialog;
}

std::optional<std::string> Shell::choose_backup()
{
    auto const dialog = file_dialog(m_window, "Select Vembra Encrypted Backup File");
    for (auto const& [name, pattern] : {std::pair("Vembra Backup", "*.vbz"), {"All Files", "*"}}) {
        GtkFileFilter* const filter = gtk_file_filter_new();
        gtk_file_filter_set_name(filter, name);
        gtk_file_filter_add_pattern(filter, pattern);
        gtk_file_chooser_add_filter(GTK_FILE_CHOOSER(dialog.get()), filter);
    }
    if (gtk_native_dialog_run(GTK_NATIVE_DIALOG(dialog.get())) != GTK_RESPONSE_ACCEPT)
        return std::nullopt;
    return take_text(gtk_file_chooser_get_filename(GTK_FILE_CHOOSER(dialog.get())));
}

std::optional<std::string> Shell::choose_new_file(std::string const& name)
{
    auto const dialog = file_dialog(m_window, "Save a copy", GTK_FILE_CHOOSER_ACTION_SAVE);
    auto* const chooser = GTK_FILE_CHOOSER(dialog.get());
    gtk_file_chooser_set_do_overwrite_confirmation(chooser, TRUE);
    gtk_file_chooser_set_current_name(chooser, name.c_str());
    if (gtk_native_dialog_run(GTK_NATIVE_DIALOG(dialog.get())) != GTK_RESPONSE_ACCEPT)
        return std::nullopt;
    return take_text(gtk_file_chooser_get_filename(chooser));
}

std::vector<std::string> Shell::choose_files(std::string const& title, bool folders)
{
    auto const dialog = file_dialog(
        m_window, title.c_str(), folders ? GTK_FILE_CHOOSER_ACTION_SELECT_FOLDER : GTK_FILE_CHOOSER_ACTION_OPEN);
    gtk_file_chooser_set_select_multiple(GTK_FILE_CHOOSER(dialog.get()), TRUE);
    std::vector<std::string> paths;
    if (gtk_native_dialog_run(GTK_NATIVE_DIALOG(dialog.get())) == GTK_RESPONSE_ACCEPT) {
        GSList* const names = gtk_file_chooser_get_filenames(GTK_FILE_CHOOSER(dialog.get()));
        for (GSList const* name = names; name; name = name->next)
            paths.push_back(take_text(static_cast<char*>(name->data)));
        g_slist_free(names);
    }
    return paths;
}

void Shell::toggle_tracking()
{
    if (m_daemon.storage_health().is_degraded())
        return;
    WorkPool::shared().post([&daemon = m_daemon] { // the next tick shows it in the menu
        daemon.activity().toggle_pause();
        daemon.events().emit("daemon-status-changed", records::serialize(daemon::status(daemon)));
    });
}

void Shell::show_state(WorkstreamLoop::Shown const& now)
{
    m_tray.set_tooltip(now.tooltip);
    m_tray.show_tracking(now.is_paused, now.can_pause);
    if (now.silent_browser) // the window may be opened hours later
        tell_dashboard(now.silent_browser->needs_restart ? "browser-needs-restart" : "browser-tells-no-pages",
            records::serialize(now.silent_browser->name));
    // The window itself says it, too.
    if (!now.notice.empty() && now.notice != m_notice && !gtk_window_is_active(GTK_WINDOW(m_window)))
        WorkPool::shared().post([title = now.notice, text = now.notice_text] { notify(title, text); });
    m_notice = now.notice;
}

void Shell::tell_dashboard(std::string event, std::string json)
{
    run_on_main([this, event = std::move(event), json = std::move(json)] {
        if (m_is_page_listening)
            m_pages->emit(event, json);
        else
            m_waiting.emplace_back(event, json);
    });
}

std::vector<std::string> Shell::start_telling(std::string_view asked_event)
{
    log::debug(TARGET, "The page listens");
    m_is_page_listening = true;
    std::vector<std::string> asked;
    for (auto& [event, json] : std::exchange(m_waiting, {})) {
        if (event == asked_event)
            asked.push_back(std::move(json));
        else
            m_pages->emit(event, json);
    }
    return asked;
}

} // namespace vembra::app
