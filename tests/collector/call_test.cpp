#include "collector/call.h"

#include <gtest/gtest.h>

using namespace vembra::collector;

TEST(Call, is_known_by_its_program_or_its_page)
{
    struct Case {
        SoundingProgram program;
        std::string found;
    };
    auto const playing = [](std::string name, std::string title = "", std::string host = "") {
        return SoundingProgram {7, std::move(name), false, !title.empty(), std::move(title), std::move(host)};
    };
    auto const recording = [&](std::string name, std::string title = "", std::string host = "") {
        SoundingProgram program = playing(std::move(name), std::move(title), std::move(host));
        program.records = true;
        return program;
    };
    std::vector<Case> const cases = {
        {playing("zoom", " Harbour "), "Zoom: Harbour"},
        {playing("zoom"), "Zoom: Zoom Meeting"},
        {playing("CptHost.exe", "Harbour"), "Zoom: Zoom Meeting"},
        {playing("ms-teams.exe", "Weekly sync | Microsoft Teams"), "Microsoft Teams: Weekly sync | Microsoft Teams"},
        {playing("teams-for-linux", "Inbox"), "Microsoft Teams: Microsoft Teams Call"},
        {playing("slack", "Harbour"), ""},
        {playing("slack", "Huddle: Harbour"), "Slack Huddle: Slack Huddle"},
        {playing("discord"), ""},
        {recording("Discord"), "Discord: Discord Voice Call"},
        {playing("CiscoCollabHost"), "Webex: Webex Meeting"},
        {playing("firefox-esr", "Meet - abc-defg-hij"), "Google Meet: Meet"},
        {playing("chrome", "Daily standup - Google Meet"), "Google Meet: Daily standup"},
        {playing("chromium", "Harbour", "meet.google.com"), "Google Meet: Harbour"},
        {playing("chrome", "Microsoft Teams and Zoom Meeting"), ""},
        {recording("chrome", "Microsoft Teams and Zoom Meeting"), "Microsoft Teams: Teams Web Call"},
        {recording("chrome", "Zoom Meeting"), "Zoom: Zoom Web Call"},
        {recording("chrome", "Slack - Huddle"), "Slack Huddle: Slack Huddle"},
        {recording("chrome", "Music"), ""},
        {recording("audacity", "Zoom Meeting"), ""},
    };
    for (auto const& [program, expected] : cases) {
        auto const found = find_call({program}, std::nullopt, 5);
        EXPECT_EQ(found ? found->display_label + ": " + found->suggested_title : "", expected)
            << program.app_name << " " << program.title;
    }
}

TEST(Call, goes_on_while_another_window_is_in_front_and_ends_with_its_sound)
{
    SoundingProgram browser {
        .pid = 7, .app_name = "firefox", .records = true, .is_in_front = true, .title = "Meet - abc", .page_host = ""};
    auto const call = find_call({browser}, std::nullopt, 5);
    ASSERT_TRUE(call);

    browser.title = "Harbour notes"; // another tab
    EXPECT_TRUE(find_call({browser}, call, 6));
    browser.records = false;
    EXPECT_FALSE(find_call({browser}, call, 6)); // it only plays something else
    browser.is_in_front = false;
    EXPECT_EQ(find_call({browser}, call, 6).value().detected_at_ms, 6);
    EXPECT_FALSE(find_call({}, call, 7));
}
