#include "app/shell/ask_key.h"

#include "app/shell/plasma_key.h"
#include "base/text.h"
#include "support/desktop_session.h"
#include "support/program.h"

#include <cstdlib>
#include <gio/gio.h>
#include <gtest/gtest.h>

using namespace vembra;

TEST(AskKey, is_given_by_the_settings_of_a_desktop_that_keeps_all_keys)
{
    ::setenv("GSETTINGS_BACKEND", "memory", true);
    ::setenv("XDG_CURRENT_DESKTOP", "KDE", true);
    EXPECT_FALSE(app::ask_key(false).can_set);
    EXPECT_FALSE(app::set_ask_key());
    EXPECT_TRUE(app::ask_key(true).works);

    ::setenv("XDG_CURRENT_DESKTOP", "ubuntu:GNOME", true);
    if (!app::ask_key(false).can_set)
        GTEST_SKIP() << "The descriptions of GNOME's settings aren't installed";
    EXPECT_FALSE(app::ask_key(false).works);
    ASSERT_TRUE(app::set_ask_key());
    ASSERT_TRUE(app::set_ask_key()); // twice is once
    EXPECT_TRUE(app::ask_key(false).works);
    EXPECT_EQ(app::ask_key(false).keys, "Alt+Space");

    GSettings* const windows = g_settings_new("org.gnome.desktop.wm.keybindings");
    GSettings* const keys = g_settings_new("org.gnome.settings-daemon.plugins.media-keys");
    char** const menu = g_settings_get_strv(windows, "activate-window-menu");
    char** const folders = g_settings_get_strv(keys, "custom-keybindings");
    EXPECT_EQ(g_strv_length(menu), 0u);
    EXPECT_EQ(g_strv_length(folders), 1u);
    g_strfreev(menu);
    g_strfreev(folders);
    g_object_unref(windows);
    g_object_unref(keys);
}

TEST(AskKey, is_given_by_plasma)
{
    if (auto const missing = test::DesktopSession::missing({"kglobalaccel5"}); !missing.empty())
        GTEST_SKIP() << missing;
    test::DesktopSession desktop;
    ::setenv("XDG_CURRENT_DESKTOP", "KDE", true);
    EXPECT_FALSE(app::ask_key(false).can_set);
    desktop.run({"kglobalaccel5"});
    ASSERT_TRUE(test::wait_until([] { return app::ask_key(false).can_set; }));
    EXPECT_FALSE(app::ask_key(false).works);
    ASSERT_TRUE(app::set_ask_key());
    ASSERT_TRUE(app::set_ask_key()); // twice is once
    EXPECT_TRUE(app::ask_key(false).works);
    EXPECT_EQ(app::ask_key(false).keys, "Alt+Space");

    static bool is_asked = false;
    app::follow_plasma_key([](app::SingleInstanceIpcPayload const& wanted) { is_asked = wanted.ask; });
    EXPECT_TRUE(test::wait_until([&] {
        while (g_main_context_iteration(nullptr, false)) { }
        // Before the name is there, the key would start the program.
        std::string const call = "gdbus call --session -d org.";
        if (text::contains(
                test::output_of(call + "freedesktop.DBus -o / -m org.freedesktop.DBus.NameHasOwner org.vembra.Vembra"),
                "true"))
            test::output_of(call
                + "kde.kglobalaccel -o /component/org_vembra_Vembra_desktop"
                  " -m org.kde.kglobalaccel.Component.invokeShortcut ask");
        return is_asked;
    }));
}
