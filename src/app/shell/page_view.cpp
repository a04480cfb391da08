#include "app/shell/page_view.h"

#include "app/ipc/run_command.h"
#include "app/shell/appearance.h"
#include "app/shell/main_thread.h"
#include "base/log.h"
#include "base/text.h"
#include "records/record.h"

#include <algorithm>
#include <fmt/format.h>
#include <vector>

namespace vembra::app {

static constexpr std::string_view TARGET = "vembra_app_lib";

PageView::PageView(PageViews& views, std::string window, bool is_automated, std::function<void()> on_leave)
    : m_views(views)
    , m_window(std::move(window))
    , m_on_leave(std::move(on_leave))
    , m_content(webkit_user_content_manager_new())
{
    char const* const own_page[] = {"vembra-page://app/*", nullptr};
    std::string const names =
        fmt::format("const program = {{ key: \"{}\", window: \"{}\" }};", views.m_browser->key, m_window);
    WebKitUserScript* const script = webkit_user_script_new(names.c_str(), WEBKIT_USER_CONTENT_INJECT_TOP_FRAME,
        WEBKIT_USER_SCRIPT_INJECT_AT_DOCUMENT_START, own_page, nullptr);
    webkit_user_content_manager_add_script(m_content.get(), script);
    webkit_user_script_unref(script);
    connect<&PageView::on_message, PageView, JSCValue*, WebKitScriptMessageReply*>(
        m_content.get(), "script-message-with-reply-received::program", this);
    webkit_user_content_manager_register_script_message_handler_with_reply(m_content.get(), "program", nullptr);

    m_view = WEBKIT_WEB_VIEW(g_object_new(WEBKIT_TYPE_WEB_VIEW, "web-context", views.m_browser->context.get(),
        "user-content-manager", m_content.get(), "is-controlled-by-automation", is_automated, nullptr));
    GdkRGBA const nothing {0, 0, 0, 0}; // until the page is there, and where it draws nothing
    webkit_web_view_set_background_color(m_view, &nothing);
    WebKitSettings* const settings = webkit_web_view_get_settings(m_view);
    // A page of text needs no graphics card. Without one each view takes twice the memory, and it may crash there.
    webkit_settings_set_hardware_acceleration_policy(settings, WEBKIT_HARDWARE_ACCELERATION_POLICY_NEVER);
    webkit_settings_set_enable_write_console_messages_to_stdout(settings, log::enabled(TARGET, log::Level::Debug));
    webkit_settings_set_javascript_can_access_clipboard(settings, TRUE); // also a while after a key was pressed
    webkit_settings_set_enable_developer_extras(settings, log::enabled(TARGET, log::Level::Debug));
    connect<&PageView::on_navigation, PageView, WebKitPolicyDecision*, WebKitPolicyDecisionType>(
        m_view, "decide-policy", this);
    connect<&PageView::on_menu, PageView, WebKitContextMenu*, GdkEvent*, WebKitHitTestResult*>(
        m_view, "context-menu", this);
    connect<&PageView::on_drop, PageView, GdkDragContext*, int, int, guint>(m_view, "drag-drop", this);
    connect<&PageView::on_dropped, PageView, GdkDragContext*, int, int, GtkSelectionData*, guint, guint>(
        m_view, "drag-data-received", this);
    connect<&PageView::on_load, PageView, WebKitLoadEvent>(m_view, "load-changed", this);
    connect<&PageView::on_crash, PageView, WebKitWebProcessTerminationReason>(m_view, "web-process-terminated", this);
    connect<&PageView::on_destroy, PageView>(m_view, "destroy", this);
    connect<&PageView::on_font, PageView, GParamSpec*>(gtk_settings_get_default(), "notify::gtk-font-name", this);
    on_font(nullptr);
}

void PageView::on_font(GParamSpec*)
{
    // The page measures everything in it.
    webkit_settings_set_default_font_size(webkit_web_view_get_settings(m_view), guint32(text_size()));
}

void PageView::on_destroy()
{
    end_calls();
    if (m_retry)
        g_source_remove(m_retry);
    g_signal_handlers_disconnect_by_data(m_content.get(), this);
    g_signal_handlers_disconnect_by_data(m_view, this);
    g_signal_handlers_disconnect_by_data(gtk_settings_get_default(), this);
    m_view = nullptr;
    auto const self = shared_from_this();
    std::erase(m_views.m_views, self);
}

void PageView::end_calls()
{
    for (auto& [id, call] : m_calls)
        call.stop.request_stop();
    m_calls.clear();
}

void PageView::on_load(WebKitLoadEvent event)
{
    m_has_loaded |= event == WEBKIT_LOAD_FINISHED;
    if (event != WEBKIT_LOAD_STARTED)
        return;
    end_calls();
    if (m_on_leave)
        m_on_leave();
}

void PageView::load(char const* address)
{
    webkit_web_view_load_uri(m_view, address ? address : PAGE_ORIGIN);
}

// The page comes back where it was. If it ends before it is there, it does so at its start, and after a while.
void PageView::on_crash(WebKitWebProcessTerminationReason reason)
{
    constexpr guint PAUSE_SECONDS = 5;
    log::error(TARGET, "The page's process ended ({})", int(reason));
    if (std::exchange(m_has_loaded, false))
        load(webkit_web_view_get_uri(m_view));
    else if (!m_retry)
        m_retry = g_timeout_add_seconds(
            PAUSE_SECONDS,
            [](gpointer owner) -> gboolean {
                auto* const view = static_cast<PageView*>(owner);
                view->m_retry = 0;
                view->load(PAGE_ORIGIN);
                return G_SOURCE_REMOVE;
            },
            this);
}

gboolean PageView::on_navigation(WebKitPolicyDecision* decision, WebKitPolicyDecisionType type)
{
    if (type == WEBKIT_POLICY_DECISION_TYPE_RESPONSE)
        return FALSE;
    WebKitNavigationAction* const action =
        webkit_navigation_policy_decision_get_navigation_action(WEBKIT_NAVIGATION_POLICY_DECISION(decision));
    std::string_view const uri = webkit_uri_request_get_uri(webkit_navigation_action_get_request(action));
    if (type == WEBKIT_POLICY_DECISION_TYPE_NAVIGATION_ACTION && uri.starts_with(PAGE_ORIGIN))
        return FALSE;
    webkit_policy_decision_ignore(decision);
    return TRUE;
}

// Of the browser's menu, what is about text. The rest speaks of pages, frames and downloads.
gboolean PageView::on_menu(WebKitContextMenu* menu, GdkEvent*, WebKitHitTestResult*)
{
    static constexpr WebKitContextMenuAction KEPT[] = {WEBKIT_CONTEXT_MENU_ACTION_COPY, WEBKIT_CONTEXT_MENU_ACTION_CUT,
        WEBKIT_CONTEXT_MENU_ACTION_PASTE, WEBKIT_CONTEXT_MENU_ACTION_DELETE, WEBKIT_CONTEXT_MENU_ACTION_SELECT_ALL,
        WEBKIT_CONTEXT_MENU_ACTION_SPELLING_GUESS, WEBKIT_CONTEXT_MENU_ACTION_INSPECT_ELEMENT};
    for (guint i = webkit_context_menu_get_n_items(menu); i-- > 0;) {
        WebKitContextMenuItem* const item = webkit_context_menu_get_item_at_position(menu, i);
        if (std::count(std::begin(KEPT), std::end(KEPT), webkit_context_menu_item_get_stock_action(item)) == 0)
            webkit_context_menu_remove(menu, item);
    }
    return webkit_context_menu_get_n_items(menu) == 0;
}

// The browser would open the file in place of the page.
gboolean PageView::on_drop(GdkDragContext* context, int, int, guint time)
{
    GdkAtom const files = gdk_atom_intern_static_string("text/uri-list");
    if (!g_list_find(gdk_drag_context_list_targets(context), files))
        return FALSE;
    m_takes_files = true;
    gtk_drag_get_data(GTK_WIDGET(m_view), context, files, time);
    return TRUE;
}

void PageView::on_dropped(GdkDragContext* context, int, int, GtkSelectionData* data, guint, guint time)
{
    if (!std::exchange(m_takes_files, false))
        return;
    g_signal_stop_emission_by_name(m_view, "drag-data-received");
    std::vector<std::string> paths;
    char** const addresses = gtk_selection_data_get_uris(data);
    for (char** address = addresses; address && *address; ++address) {
        std::string path = take_text(g_filename_from_uri(*address, nullptr, nullptr));
        if (!path.empty())
            paths.push_back(text::repaired(path));
    }
    g_strfreev(addresses);
    gtk_drag_finish(context, !paths.empty(), FALSE, time);
    if (!paths.empty())
        emit("files-dropped", records::serialize(paths));
}

static std::string member(JSCValue* message, char const* name)
{
    Owned<JSCValue> const value(jsc_value_object_get_property(message, name));
    return take_text(jsc_value_to_string(value.get()));
}

gboolean PageView::on_message(JSCValue* message, WebKitScriptMessageReply* reply)
{
    if (member(message, "key") != m_views.m_browser->key) {
        fmt::print(stderr, "A call without this run's key was dropped\n");
        return FALSE;
    }
    Owned<JSCValue> const number(jsc_value_object_get_property(message, "id"));
    auto const id = uint64_t(jsc_value_to_double(number.get()));
    std::string command = member(message, "command");
    if (command.empty()) { // the page gave up
        if (auto const call = m_calls.find(id); call != m_calls.end())
            call->second.stop.request_stop();
        return FALSE;
    }
    Call& call = m_calls[id];
    call.context = share(jsc_value_get_context(message));
    call.reply.reset(webkit_script_message_reply_ref(reply));
    auto const self = shared_from_this();
    call.stop = run_command({m_views.m_daemon, self, m_views.m_shell}, std::move(command), member(message, "arguments"),
        [self, id](Result<std::string> answer) {
            run_on_main([self, id, answer = std::move(answer)] { self->answer(id, answer); });
        });
    return TRUE;
}

void PageView::answer(uint64_t id, Result<std::string> const& answer)
{
    auto const call = m_calls.extract(id);
    if (!call) // the page has gone
        return;
    auto const& [stop, context, reply] = call.mapped();
    if (answer) {
        Owned<JSCValue> const value(jsc_value_new_string(context.get(), answer->c_str()));
        webkit_script_message_reply_return_value(reply.get(), value.get());
    } else {
        webkit_script_message_reply_return_error_message(reply.get(), answer.error().message.c_str());
    }
}

// The text travels as an argument and never becomes code.
template <typename Target> void PageView::receive(Target const& target, std::string const& json)
{
    if (!m_view)
        return;
    GVariantDict arguments;
    g_variant_dict_init(&arguments, nullptr);
    if constexpr (std::is_same_v<Target, std::string>)
        g_variant_dict_insert(&arguments, "target", "s", target.c_str());
    else
        g_variant_dict_insert(&arguments, "target", "u", target);
    g_variant_dict_insert(&arguments, "json", "s", json.c_str());
    webkit_web_view_call_async_javascript_function(m_view, "globalThis.receive?.(target, JSON.parse(json))", -1,
        g_variant_dict_end(&arguments), nullptr, nullptr, nullptr, nullptr, nullptr);
}

void PageView::deliver(std::string const& event, std::string const& json)
{
    receive(event, json);
}

void PageView::emit(std::string_view event, std::string_view json)
{
    m_views.emit(event, json);
}

bool PageView::send(uint32_t channel, std::string_view json)
{
    run_on_main([self = shared_from_this(), channel, json = std::string(json)] { self->receive(channel, json); });
    return true;
}

} // namespace vembra::app
