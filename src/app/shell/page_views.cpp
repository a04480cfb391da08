#include "app/shell/page_views.h"

#include "app/ipc/page_assets.h"
#include "app/ipc/run_command.h"
#include "app/shell/appearance.h"
#include "app/shell/gobject.h"
#include "app/shell/main_thread.h"
#include "base/identifiers.h"
#include "base/log.h"
#include "base/text.h"
#include "records/record.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <fmt/format.h>
#include <map>
#include <webkit2/webkit2.h>

namespace vembra::app {

static constexpr std::string_view TARGET = "vembra_app_lib";

// Not "vembra:", which belongs to links from outside.
static constexpr char SCHEME[] = "vembra-page";
static constexpr char ORIGIN[] = "vembra-page://app/";
// Nothing comes from the network, and no text becomes a script or a style.
static constexpr char POLICY[] = "default-src 'none'; script-src 'self'; style-src 'self'; img-src 'self' data:; "
                                 "font-src 'self'; connect-src 'self'; base-uri 'none'; form-action 'none'; "
                                 "frame-ancestors 'none';";

struct PageViews::Browser {
    Owned<WebKitWebContext> context;
    std::string key = random_uuid(); // handed to the program's own page only; calls without it are dropped
};

// What one window shows. Calls and channels end when the view goes or loads its page anew.
class PageView : public EventSink, public std::enable_shared_from_this<PageView> {
public:
    PageView(PageViews&, std::string window, bool is_automated, std::function<void()> on_leave);
    ~PageView() { end_calls(); }

    WebKitWebView* widget() const { return m_view; }
    std::string const& window() const { return m_window; }
    bool is_busy() const { return !m_calls.empty(); }
    template <typename Target> void deliver(Target const& target, std::string const& json); // main thread only

    void emit(std::string_view event, std::string_view json) override;
    bool send(uint32_t channel, std::string_view json) override;

private:
    gboolean on_message(JSCValue*, WebKitScriptMessageReply*);
    gboolean on_navigation(WebKitPolicyDecision*, WebKitPolicyDecisionType);
    gboolean on_menu(WebKitContextMenu*, GdkEvent*, WebKitHitTestResult*);
    gboolean on_drop(GdkDragContext*, int x, int y, guint time);
    void on_dropped(GdkDragContext*, int x, int y, GtkSelectionData*, guint info, guint time);
    void on_load(WebKitLoadEvent);
    void on_crash(WebKitWebProcessTerminationReason);
    void on_destroy();
    void end_calls();

    PageViews& m_views;
    std::string const m_window;
    std::function<void()> const m_on_leave;
    Owned<WebKitUserContentManager> m_content;
    WebKitWebView* m_view;
    std::map<uint64_t, std::stop_source> m_calls;
    bool m_has_loaded = false; // since its process started
    bool m_takes_files = false; // that were let go over the page
};

static void serve_page(WebKitURISchemeRequest* request, gpointer)
{
    PageAsset const& asset = find_asset(page_assets(), webkit_uri_scheme_request_get_path(request));
    std::string const content = asset.content();
    GBytes* const bytes = g_bytes_new(content.data(), content.size());
    Owned<GInputStream> const stream(g_memory_input_stream_new_from_bytes(bytes));
    g_bytes_unref(bytes);
    Owned<WebKitURISchemeResponse> const response(webkit_uri_scheme_response_new(stream.get(), gint64(content.size())));
    SoupMessageHeaders* const headers = soup_message_headers_new(SOUP_MESSAGE_HEADERS_RESPONSE);
    soup_message_headers_append(headers, "Content-Security-Policy", POLICY);
    webkit_uri_scheme_response_set_http_headers(response.get(), headers); // takes them
    webkit_uri_scheme_response_set_content_type(response.get(), std::string(asset.type).c_str());
    webkit_uri_scheme_request_finish_with_response(request, response.get());
}

// The user's languages, the first one first. Without any, dates and numbers would be written in none at all.
static void set_languages(WebKitWebContext* context)
{
    std::vector<char const*> languages;
    for (char const* const* name = g_get_language_names(); *name; ++name) {
        if (!std::string_view(*name).starts_with("C") && !std::strchr(*name, '.') && !std::strchr(*name, '@'))
            languages.push_back(*name);
    }
    if (languages.empty())
        languages.push_back("en");
    languages.push_back(nullptr);
    webkit_web_context_set_preferred_languages(context, languages.data());
}

// A test drives the window that is there instead of opening its own.
static void follow_driver(WebKitWebContext*, WebKitAutomationSession* session, gpointer views)
{
    g_signal_connect(session, "create-web-view",
        G_CALLBACK(+[](WebKitAutomationSession*, gpointer views) { return static_cast<PageViews*>(views)->first(); }),
        views);
}

PageViews::PageViews(std::shared_ptr<daemon::DaemonRuntimeState> daemon, bool is_automated)
    : m_daemon(std::move(daemon))
    , m_is_automated(is_automated)
    , m_browser(std::make_unique<Browser>())
{
    Owned<WebKitWebsiteDataManager> const nothing_on_disk(webkit_website_data_manager_new_ephemeral());
    WebKitWebContext* const context = webkit_web_context_new_with_website_data_manager(nothing_on_disk.get());
    m_browser->context.reset(context);
    webkit_web_context_set_sandbox_enabled(context, TRUE);
    set_languages(context);
    g_signal_connect(context, "automation-started", G_CALLBACK(follow_driver), this);
    webkit_web_context_register_uri_scheme(context, SCHEME, serve_page, nullptr, nullptr);
    webkit_security_manager_register_uri_scheme_as_secure(webkit_web_context_get_security_manager(context), SCHEME);
}

std::shared_ptr<PageViews> PageViews::create(std::shared_ptr<daemon::DaemonRuntimeState> daemon, bool is_automated)
{
    return std::shared_ptr<PageViews>(new PageViews(std::move(daemon), is_automated));
}

PageViews::~PageViews() = default;

GtkWidget* PageViews::open(std::string const& window, std::string const& address, std::function<void()> on_leave)
{
    m_views.push_back(std::make_shared<PageView>(*this, window, m_is_automated, std::move(on_leave)));
    if (m_is_automated) // not before there is a view: the driver may ask for it at once
        webkit_web_context_set_automation_allowed(m_browser->context.get(), TRUE);
    webkit_web_view_load_uri(m_views.back()->widget(), address.empty() ? ORIGIN : address.c_str());
    return GTK_WIDGET(m_views.back()->widget());
}

std::shared_ptr<PageView> PageViews::find(std::string_view window) const
{
    auto const found = std::ranges::find_if(m_views, [&](auto const& view) { return view->window() == window; });
    return found == m_views.end() ? nullptr : *found;
}

std::string PageViews::address(std::string_view window) const
{
    auto const view = find(window);
    return view ? webkit_web_view_get_uri(view->widget()) : "";
}

bool PageViews::is_busy(std::string_view window) const
{
    auto const view = find(window);
    return view && view->is_busy();
}

GtkWidget* PageViews::first() const
{
    return GTK_WIDGET(m_views.front()->widget());
}

void PageViews::emit(std::string_view event, std::string_view json)
{
    run_on_main([self = shared_from_this(), event = std::string(event), json = std::string(json)] {
        for (auto const& view : self->m_views)
            view->deliver(event, json);
    });
}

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
    constexpr int ROOT_SIZE = 16; // of letters; the page measures everything in it
    webkit_settings_set_default_font_size(settings, guint32(std::lround(ROOT_SIZE * text_scale())));
    webkit_settings_set_enable_write_console_messages_to_stdout(settings, log::enabled(TARGET, log::Level::Debug));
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
}

void PageView::on_destroy()
{
    end_calls();
    g_signal_handlers_disconnect_by_data(m_content.get(), this);
    g_signal_handlers_disconnect_by_data(m_view, this);
    m_view = nullptr;
    auto const self = shared_from_this();
    std::erase(m_views.m_views, self);
}

void PageView::end_calls()
{
    for (auto& [id, stop] : m_calls)
        stop.request_stop();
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

void PageView::on_crash(WebKitWebProcessTerminationReason reason)
{
    log::error(TARGET, "The page's process ended ({})", int(reason));
    if (std::exchange(m_has_loaded, false)) // else it would end again and again
        webkit_web_view_load_uri(m_view, ORIGIN);
}

gboolean PageView::on_navigation(WebKitPolicyDecision* decision, WebKitPolicyDecisionType type)
{
    if (type == WEBKIT_POLICY_DECISION_TYPE_RESPONSE)
        return FALSE;
    WebKitNavigationAction* const action =
        webkit_navigation_policy_decision_get_navigation_action(WEBKIT_NAVIGATION_POLICY_DECISION(decision));
    std::string_view const uri = webkit_uri_request_get_uri(webkit_navigation_action_get_request(action));
    if (type == WEBKIT_POLICY_DECISION_TYPE_NAVIGATION_ACTION && uri.starts_with(ORIGIN))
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
            call->second.request_stop();
        return FALSE;
    }
    webkit_script_message_reply_ref(reply);
    auto const self = shared_from_this();
    m_calls[id] = run_command({m_views.m_daemon, self, m_views.m_shell}, std::move(command),
        member(message, "arguments"), [self, id, reply](Result<std::string> answer) {
            run_on_main([self, id, reply, answer = std::move(answer)] {
                self->m_calls.erase(id);
                if (answer) {
                    static JSCContext* const context = jsc_context_new();
                    Owned<JSCValue> const value(jsc_value_new_string(context, answer->c_str()));
                    webkit_script_message_reply_return_value(reply, value.get());
                } else {
                    webkit_script_message_reply_return_error_message(reply, answer.error().message.c_str());
                }
                webkit_script_message_reply_unref(reply);
            });
        });
    return TRUE;
}

// The text travels as an argument and never becomes code.
template <typename Target> void PageView::deliver(Target const& target, std::string const& json)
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

void PageView::emit(std::string_view event, std::string_view json)
{
    m_views.emit(event, json);
}

bool PageView::send(uint32_t channel, std::string_view json)
{
    run_on_main([self = shared_from_this(), channel, json = std::string(json)] { self->deliver(channel, json); });
    return true;
}

} // namespace vembra::app
