#include "platform/desktop.h"

#include "platform/linux/d_bus.h"
#include "support/desktop_session.h"
#include "support/program.h"

#include <atomic>
#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::platform;

namespace {
// A program on the bus that answers every question with one truth, in the form in which it was asked.
class Service {
public:
    explicit Service(char const* name)
        : m_bus(g_dbus_connection_new_for_address_sync(session_bus_address()->c_str(),
            GDBusConnectionFlags(
                G_DBUS_CONNECTION_FLAGS_AUTHENTICATION_CLIENT | G_DBUS_CONNECTION_FLAGS_MESSAGE_BUS_CONNECTION),
            nullptr, nullptr, nullptr))
    {
        g_dbus_connection_add_filter(m_bus.get(), answer, this, nullptr);
        Owned<GVariant> const owned(g_dbus_connection_call_sync(m_bus.get(), "org.freedesktop.DBus",
            "/org/freedesktop/DBus", "org.freedesktop.DBus", "RequestName", g_variant_new("(su)", name, 0), nullptr,
            G_DBUS_CALL_FLAGS_NONE, -1, nullptr, nullptr));
    }
    ~Service() { g_dbus_connection_close_sync(m_bus.get(), nullptr, nullptr); }

    std::atomic<bool> says = false;
    std::atomic<bool> is_busy = false; // and doesn't answer in time

private:
    static GDBusMessage* answer(GDBusConnection* bus, GDBusMessage* question, gboolean incoming, gpointer self)
    {
        if (!incoming || g_dbus_message_get_message_type(question) != G_DBUS_MESSAGE_TYPE_METHOD_CALL)
            return question;
        bool const truth = static_cast<Service*>(self)->says;
        if (static_cast<Service*>(self)->is_busy)
            return g_object_unref(question), nullptr;
        Owned<GDBusMessage> const reply(g_dbus_message_new_method_reply(question));
        bool const is_property = std::string_view(g_dbus_message_get_member(question)) == "Get";
        g_dbus_message_set_body(reply.get(),
            is_property ? g_variant_new("(v)", g_variant_new_boolean(truth)) : g_variant_new("(b)", gboolean(truth)));
        g_dbus_connection_send_message(bus, reply.get(), G_DBUS_SEND_MESSAGE_FLAGS_NONE, nullptr, nullptr);
        g_object_unref(question);
        return nullptr;
    }
    Owned<GDBusConnection> m_bus;
};
} // namespace

TEST(Desktop, knows_a_locked_screen_whoever_locked_it)
{
    if (auto const missing = test::DesktopSession::missing(); !missing.empty())
        GTEST_SKIP() << missing;
    for (char const* name : {"org.freedesktop.login1", "org.gnome.ScreenSaver"}) {
        test::DesktopSession session;
        ::setenv("DBUS_SYSTEM_BUS_ADDRESS", session_bus_address()->c_str(), 1);
        Service locker(name);
        auto const desktop = open_desktop();
        EXPECT_FALSE(desktop->is_locked()) << name;
        locker.says = true;
        EXPECT_TRUE(desktop->is_locked()) << name;
        locker.is_busy = true;
        EXPECT_TRUE(desktop->is_locked()) << name;
        ::unsetenv("DBUS_SYSTEM_BUS_ADDRESS");
    }
}

TEST(Desktop, notices_what_changed_for_a_moment)
{
    if (auto const missing = test::DesktopSession::missing({"xterm"}); !missing.empty())
        GTEST_SKIP() << missing;
    test::DesktopSession session;
    auto const desktop = open_desktop();
    pid_t const terminal = session.run(
        {"xterm", "-T", "first", "-e", "sh -c 'read a; printf \"\\033]0;other\\007\\033]0;first\\007\"; read b'"});
    ASSERT_TRUE(test::wait_until([&] { return desktop->foreground_window().has_value(); }));
    auto const window = *desktop->foreground_window();
    ASSERT_TRUE(test::wait_until([&] { return desktop->window_title(window.id) == "first"; }));
    EXPECT_EQ(window.window_class, "XTerm");
    uint64_t const before = desktop->change_count();
    session.press("Return");
    EXPECT_TRUE(test::wait_until([&] { return desktop->change_count() >= before + 2; }));
    EXPECT_EQ(desktop->window_title(window.id), "first");
    EXPECT_LT(desktop->idle_seconds(), 30u);
    session.end(terminal);
    EXPECT_TRUE(test::wait_until([&] { return !desktop->foreground_window(); }));

    // The display gives the number of a closed window to the next program.
    auto const open = [&](char const* title) {
        pid_t const program = session.run({"xterm", "-T", title});
        auto const shown = [&] { return test::output_of("xdotool getactivewindow getwindowname").starts_with(title); };
        EXPECT_TRUE(test::wait_until(shown));
        return program;
    };
    pid_t const early = open("early");
    ASSERT_TRUE(test::wait_until([&] { return desktop->foreground_window().has_value(); }));
    auto const seen = desktop->foreground_window().value_or(DesktopWindow());
    session.end(early);
    open("late");
    EXPECT_EQ(desktop->window_title(seen.id), "");
    ASSERT_TRUE(test::wait_until([&] { return desktop->foreground_window().has_value(); }));
    EXPECT_NE(desktop->foreground_window().value_or(seen).id, seen.id);
}
