#include "app/shell/page_views.h"

#include "app/ipc/page_assets.h"
#include "app/shell/main_thread.h"
#include "app/shell/page_view.h"
#include "base/log.h"
#include "base/text.h"
#include "platform/child_process.h"

#include <algorithm>
#include <cstring>

namespace vembra::app {

// Nothing comes from the network, and no text becomes a script or a style.
static constexpr char POLICY[] = "default-src 'none'; script-src 'self'; style-src 'self'; img-src 'self' data:; "
                                 "font-src 'self'; connect-src 'self'; base-uri 'none'; form-action 'none'; "
                                 "frame-ancestors 'none';";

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

// The page's processes are shut off from the rest of the machine. Where the system doesn't allow that, in some
// containers, the browser would end the whole program instead.
static bool can_shut_off_page()
{
    auto const tried = platform::run_child({
        .arguments = {"bwrap", "--ro-bind", "/", "/", "--ro-bind", "/sys/block", "/sys/block", "--proc", "/proc",
            "--dev", "/dev", "--unshare-pid", "--unshare-user", "true"},
        .time_limit = std::chrono::seconds(3),
    });
    if (tried && tried->exit_code == 0)
        return true;
    log::warn("vembra_app_lib", "The window's page runs without a sandbox: {}",
        tried ? text::trim(tried->errors) : tried.error().message);
    return false;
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
    webkit_web_context_set_sandbox_enabled(context, can_shut_off_page());
    set_languages(context);
    g_signal_connect(context, "automation-started", G_CALLBACK(follow_driver), this);
    webkit_web_context_register_uri_scheme(context, PAGE_SCHEME, serve_page, nullptr, nullptr);
    webkit_security_manager_register_uri_scheme_as_secure(
        webkit_web_context_get_security_manager(context), PAGE_SCHEME);
}

std::shared_ptr<PageViews> PageViews::create(std::shared_ptr<daemon::DaemonRuntimeState> daemon, bool is_automated)
{
    return std::shared_ptr<PageViews>(new PageViews(std::move(daemon), is_automated));
}

PageViews::~PageViews() = default;

GtkWidget* PageViews::open(std::string const& window, std::string const& address, std::function<void()> on_leave)
{
    m_views.push_back(share_from_main(std::make_unique<PageView>(*this, window, m_is_automated, std::move(on_leave))));
    if (m_is_automated) // not before there is a view: the driver may ask for it at once
        webkit_web_context_set_automation_allowed(m_browser->context.get(), TRUE);
    webkit_web_view_load_uri(m_views.back()->widget(), address.empty() ? PAGE_ORIGIN : address.c_str());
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
    char const* const address = view ? webkit_web_view_get_uri(view->widget()) : nullptr;
    return address ? address : "";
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

} // namespace vembra::app
