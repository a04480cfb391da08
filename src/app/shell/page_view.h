#pragma once

#include "app/shell/gobject.h"
#include "app/shell/page_views.h"
#include "base/identifiers.h"
#include "base/result.h"

#include <functional>
#include <map>
#include <memory>
#include <stop_token>
#include <string>
#include <webkit2/webkit2.h>

namespace vembra::app {

// Where the page lies: within the program. Not under "vembra:", which belongs to links from outside.
inline constexpr char PAGE_SCHEME[] = "vembra-page";
inline constexpr char PAGE_ORIGIN[] = "vembra-page://app/";

struct PageViews::Browser {
    Owned<WebKitWebContext> context;
    std::string const key = random_uuid(); // handed to the program's own page only; calls without it are dropped
};

// What one window shows. Calls and channels end when the view goes or loads its page anew. Whoever works for the page
// may keep the view, but only the main thread touches what belongs to the browser.
class PageView : public EventSink, public std::enable_shared_from_this<PageView> {
public:
    PageView(PageViews&, std::string window, bool is_automated, std::function<void()> on_leave);

    WebKitWebView* widget() const { return m_view; }
    std::string const& window() const { return m_window; }
    bool is_busy() const { return !m_calls.empty(); }
    void deliver(std::string const& event, std::string const& json); // main thread only

    void emit(std::string_view event, std::string_view json) override;
    bool send(uint32_t channel, std::string_view json) override;

private:
    // A command that the page waits for. Its answer is made in the context that the message came from.
    struct Call {
        struct Release {
            void operator()(WebKitScriptMessageReply* reply) const { webkit_script_message_reply_unref(reply); }
        };
        std::stop_source stop;
        Owned<JSCContext> context;
        std::unique_ptr<WebKitScriptMessageReply, Release> reply;
    };

    template <typename Target> void receive(Target const& target, std::string const& json);
    gboolean on_message(JSCValue*, WebKitScriptMessageReply*);
    void answer(uint64_t id, Result<std::string> const&);
    gboolean on_navigation(WebKitPolicyDecision*, WebKitPolicyDecisionType);
    gboolean on_menu(WebKitContextMenu*, GdkEvent*, WebKitHitTestResult*);
    gboolean on_drop(GdkDragContext*, int x, int y, guint time);
    void on_dropped(GdkDragContext*, int x, int y, GtkSelectionData*, guint info, guint time);
    void on_load(WebKitLoadEvent);
    void on_crash(WebKitWebProcessTerminationReason);
    void on_font(GParamSpec*);
    void on_destroy();
    void load(char const* address);
    void end_calls();

    PageViews& m_views;
    std::string const m_window;
    std::function<void()> const m_on_leave;
    Owned<WebKitUserContentManager> m_content;
    WebKitWebView* m_view;
    std::map<uint64_t, Call> m_calls;
    bool m_has_loaded = false; // since its process started
    guint m_retry = 0; // the timer that starts a process which ended too soon anew
    bool m_takes_files = false; // that were let go over the page
};

} // namespace vembra::app
