#include "collector/activity_collector.h"

#include "base/lists.h"
#include "base/text.h"
#include "places.h"
#include "platform/processes.h"
#include "resolver/editor_workspace.h"
#include "rules/privacy.h"
#include "rules/secrets.h"
#include "support/desktop_session.h"
#include "support/pdf_file.h"
#include "support/program.h"
#include "support/server_process.h"
#include "support/stopped_clock.h"
#include "support/web_browser.h"

#include <fmt/format.h>
#include <fstream>
#include <gtest/gtest.h>
#include <set>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

using namespace vembra;
using namespace vembra::collector;

namespace {
// What a desktop tells, as the test sets it. Windows belong to the test itself.
struct Scene {
    std::optional<platform::DesktopWindow> window =
        platform::DesktopWindow {.id = 7, .pid = uint32_t(::getpid()), .window_class = "Editor"};
    std::string title = "plan.md";
    uint64_t change_count = 1;
    uint32_t idle_seconds = 0;
    bool is_locked = false;
    int titles_read = 0;
};

class SetDesktop : public platform::Desktop {
public:
    explicit SetDesktop(Scene& scene)
        : m_scene(scene)
    {
    }
    std::optional<platform::DesktopWindow> foreground_window() override { return m_scene.window; }
    std::string window_title(uint64_t) override
    {
        ++m_scene.titles_read;
        return m_scene.title;
    }
    uint64_t change_count() override { return m_scene.change_count; }
    uint32_t idle_seconds() override { return m_scene.idle_seconds; }
    bool is_locked() override { return m_scene.is_locked; }

private:
    Scene& m_scene;
};

// A browser that shows one page, and what happens while it is read.
struct Page {
    bool is_web = false;
    std::optional<std::string> address = "https://example.org/lamps";
    std::vector<std::string> frames; // their addresses
    std::string frame; // the address of the element "part"
    std::string window_name = "A window";
    std::string name; // its own
    std::string program_name = "Chromium";
    std::map<std::string, platform::ElementContent> elements {
        {"", {.role = "document web", .is_showing = true, .text = "How to mend a lamp"}}};
    std::function<void()> while_read = [] {};
};

class SetContents : public platform::WindowContents {
public:
    explicit SetContents(Page& page)
        : m_page(page)
    {
    }
    void ask_programs_to_speak() override { }
    bool speaks(uint32_t) override { return true; }
    std::optional<platform::Element> find_window(uint32_t, std::string_view title) override
    {
        return platform::Element {std::string(title), WINDOW};
    }
    std::string name_of(platform::Element const& element) override
    {
        return element.object == WINDOW ? m_page.window_name : m_page.name;
    }
    std::string program_name_of(platform::Element const&) override { return m_page.program_name; }
    std::vector<std::string> names_below(platform::Element const& element) override
    {
        std::vector<std::string> names;
        for (platform::Element const& child : m_page.elements[element.object].children)
            names.push_back(m_page.elements[child.object].text);
        return names;
    }
    std::optional<platform::Element> written_in(platform::Element const&) override { return std::nullopt; }
    std::optional<platform::Element> shown_page(platform::Element const& window, uint32_t) override
    {
        return m_page.is_web ? std::optional(platform::Element {window.program, ""}) : std::nullopt;
    }
    std::vector<std::string> frame_addresses(platform::Element const&) override { return m_page.frames; }
    std::optional<std::string> page_address(platform::Element const& element) override
    {
        return element.object == "part" ? m_page.frame : m_page.address;
    }
    std::span<platform::Element const> shown_among(std::span<platform::Element const> children,
        platform::Element const&, size_t most, std::chrono::milliseconds) override
    {
        auto const shows = [&](platform::Element const& child) { return m_page.elements[child.object].is_showing; };
        auto const first = std::ranges::find_if(children, shows);
        return {first, std::min(most, size_t(children.end() - first))};
    }
    std::vector<std::optional<platform::ElementContent>> read(
        std::span<platform::Element const> elements, size_t, std::chrono::milliseconds) override
    {
        m_page.while_read();
        std::vector<std::optional<platform::ElementContent>> contents;
        for (platform::Element const& element : elements) {
            auto const found = m_page.elements.find(element.object == WINDOW ? "" : element.object);
            contents.push_back(found == m_page.elements.end() ? std::nullopt : std::optional(found->second));
        }
        return contents;
    }

private:
    static constexpr char const* WINDOW = "window";
    Page& m_page;
};

struct ActivityCollectorTest : testing::Test {
    std::optional<std::string> title()
    {
        auto const sample = collector.sample();
        return sample ? std::optional(sample->title) : std::nullopt;
    }

    Scene scene;
    Page page;
    test::StoppedClock clock;
    ActivityCollector collector {std::make_unique<SetDesktop>(scene), std::make_unique<SetContents>(page), clock};
};
} // namespace

TEST_F(ActivityCollectorTest, samples_the_window_in_front)
{
    scene.title = "curl https://example.org/?password=lamp";
    scene.idle_seconds = 3;
    auto sample = collector.sample();
    ASSERT_TRUE(sample);
    EXPECT_EQ(sample->title, "curl https://example.org/?password=[REDACTED]");
    EXPECT_EQ(sample->app_name, "vembra_collector_tests");
    EXPECT_TRUE(sample->exe_path.ends_with("/vembra_collector_tests"));
    EXPECT_EQ(sample->sampled_at_ms, clock.ms);
    EXPECT_FALSE(sample->is_idle);

    clock.ms += 1000;
    scene.idle_seconds = 120;
    scene.title = "seen when the user is back";
    sample = collector.sample();
    EXPECT_EQ(sample->sampled_at_ms, clock.ms);
    EXPECT_TRUE(sample->is_idle);
    EXPECT_EQ(scene.titles_read, 1);
    scene.idle_seconds = 0;
    EXPECT_EQ(title(), "seen when the user is back");
    scene.title = "\u200f\u202aمصابيح - Chromium\u202c\u200f"; // whose readers are told of no such marks
    EXPECT_EQ(title(), "مصابيح - Chromium");

    scene.is_locked = true;
    EXPECT_FALSE(title());
    scene = {.window = std::nullopt};
    EXPECT_FALSE(title());
}

TEST_F(ActivityCollectorTest, leaves_out_what_is_private_and_counts_it)
{
    uint64_t const blocked = rules::BLOCKED_EVENTS_TOTAL;
    EXPECT_EQ(title(), "plan.md");
    rules::publish_privacy_rules({{"plan", rules::PrivacyRuleKind::TitleKeyword}});
    scene.idle_seconds = 200;
    EXPECT_FALSE(title());
    EXPECT_FALSE(title());
    EXPECT_EQ(rules::BLOCKED_EVENTS_TOTAL, blocked + 2);
    rules::publish_privacy_rules({});
    EXPECT_EQ(title(), "plan.md");

    scene.window->id = 8;
    scene.window->window_class = "KeePass2"; // shown by an interpreter
    EXPECT_FALSE(title());
    EXPECT_EQ(rules::BLOCKED_EVENTS_TOTAL, blocked + 3);

    test::TemporaryHome const home;
    std::filesystem::copy_file("/bin/sh", home.path() / "mpv");
    for (auto const& [address, is_told] :
        {std::pair("https://diary.example/film", false), {"https://a.example/", true}}) {
        rules::publish_privacy_rules({{"diary.example", rules::PrivacyRuleKind::UrlDomain}});
        test::ServerProcess const player(home.path() / "mpv", {"-c", "sleep 60; true", address});
        scene.window = {.id = ++scene.window->id, .pid = uint32_t(player.id())};
        EXPECT_TRUE(test::wait_until([&] { return platform::command_line(scene.window->pid).size() == 4; }));
        EXPECT_EQ(title().has_value(), is_told) << address;
    }
    rules::publish_privacy_rules({});
}

TEST_F(ActivityCollectorTest, leaves_out_windows_that_are_nobodys_work)
{
    scene.title = "Vembra — Today";
    EXPECT_FALSE(title());
    scene.title = "Vembraverse";
    EXPECT_EQ(title(), "Vembraverse");
    scene.window->id = 8;
    scene.window->kind = platform::WindowKind::Desktop;
    EXPECT_FALSE(title());
}

TEST_F(ActivityCollectorTest, counts_a_dialog_for_the_document_beneath_it)
{
    auto const ask = [&](uint64_t id) {
        scene.window->id = id;
        scene.window->kind = platform::WindowKind::Dialog;
        scene.title = "Tip of the Day: 1/225";
        return collector.sample();
    };
    EXPECT_TRUE(ask(6)->is_dialog); // at its program's start
    scene = {.title = "budget.odt"};
    EXPECT_EQ(title(), "budget.odt");
    auto const sample = ask(8);
    EXPECT_EQ(sample->title, "budget.odt");
    EXPECT_FALSE(sample->is_dialog);
    rules::publish_privacy_rules({{"budget", rules::PrivacyRuleKind::TitleKeyword}});
    EXPECT_FALSE(title());
    rules::publish_privacy_rules({});

    // Where files are chosen in the desktop's own dialog, it tells the title of what must not be noted.
    test::TemporaryHome const home;
    std::filesystem::copy_file("/bin/sleep", home.path() / "xdg-desktop-portal-gnome");
    test::ServerProcess const portal(home.path() / "xdg-desktop-portal-gnome", {"60"});
    Scene const asks {.window = platform::DesktopWindow {.id = 10, .pid = uint32_t(portal.id())},
        .title = "Enregistrer sous - Un cadeau"};
    scene = asks;
    EXPECT_EQ(title(), "budget.odt");
    scene = {.title = "Un cadeau — Private Browsing"};
    scene.window->id = 9;
    EXPECT_FALSE(title());
    scene = asks;
    EXPECT_FALSE(title());
}

TEST_F(ActivityCollectorTest, tells_the_programs_of_an_office_suite_apart)
{
    test::TemporaryHome const home;
    std::filesystem::copy_file("/bin/sleep", home.path() / "soffice.bin");
    test::ServerProcess const suite(home.path() / "soffice.bin", {"60"});
    ASSERT_TRUE(
        test::wait_until([&] { return platform::process_identity(uint32_t(suite.id())).app_name == "soffice.bin"; }));
    scene.window = {.id = 8, .pid = uint32_t(suite.id()), .window_class = "soffice"};
    for (auto const& [title, program] : std::initializer_list<std::pair<char const*, char const*>> {
             {"LibreOffice 7.4", "soffice"},
             {"budget.ods - LibreOffice Calc", "libreoffice-calc"},
             {"letter.odt — LibreOffice Writer", "libreoffice-writer"},
         }) {
        scene.title = title;
        EXPECT_EQ(collector.sample()->app_name, program);
    }
}

TEST_F(ActivityCollectorTest, keeps_nothing_of_a_page_that_must_not_be_kept)
{
    // Programs are known by their files.
    test::TemporaryHome const home;
    std::filesystem::copy_file("/bin/sleep", home.path() / "firefox");
    test::ServerProcess const browser(home.path() / "firefox", {"60"});
    scene.window->pid = uint32_t(browser.id());
    scene.title = "Lamps — Mozilla Firefox";
    ASSERT_TRUE(test::wait_until([&] { return platform::process_identity(scene.window->pid).app_name == "firefox"; }));

    page.is_web = true;
    Scene const before = scene;
    Page const lamps = page;
    auto const text = [&]() -> std::string {
        auto const capture = collector.snapshot_window(7, "firefox", before.title, 1000);
        return capture ? capture->url.value_or("-") + ": " + capture->text : "";
    };
    EXPECT_EQ(collector.sample()->browser_url, lamps.address);
    EXPECT_EQ(text(), "https://example.org/lamps: How to mend a lamp");

    page.address = "https://example.org/more"; // under the same title
    EXPECT_EQ(collector.sample()->browser_url, page.address);
    page.address.reset(); // while the browser is busy
    EXPECT_EQ(collector.sample()->browser_url, "https://example.org/more");
    // The title may change before the address does, and some never tell an address.
    scene.title = "Diary";
    page.address.reset();
    for (int second = 0; second < 100; ++second, clock.ms += SECOND_MS)
        EXPECT_FALSE(collector.sample()) << second;
    page.address = "https://vault.bitwarden.com/";
    EXPECT_FALSE(collector.sample());
    for (auto const* address : {"about:newtab", "about:blank"}) {
        page.address = address;
        clock.ms += MINUTE_MS;
        EXPECT_EQ(title(), "Diary") << address;
    }
    page.name = scene.title; // the empty page was filled by another one
    clock.ms += MINUTE_MS;
    EXPECT_FALSE(collector.sample());
    page.name.clear();
    page.address = "devtools://devtools/bundled/devtools_app.html";
    clock.ms += MINUTE_MS;
    EXPECT_FALSE(collector.sample());
    page.address = "https://vault.bitwarden.com/"; // comes up while nobody is there
    scene.window->id = 8;
    scene.idle_seconds = 300;
    EXPECT_FALSE(collector.sample());
    scene = before;

    for (auto const* address : {"https://vault.bitwarden.com/", "https://www.chase.com/accounts",
             "https://mychart.example/", "https://commerzbank.example/", "about:logins", "about:home", ""}) {
        page.address = *address ? std::optional<std::string>(address) : std::nullopt;
        EXPECT_EQ(text(), "") << address;
        EXPECT_FALSE(collector.capture_viewport(1000)) << address;
    }

    // Without its bars, a window has no other mark.
    for (auto const& [name, is_told] : {std::pair("Lamps — Mozilla Firefox Privater Modus", false),
             {"Lamps — Mozilla Firefox — Navigation privée", false}, {"Lamps — גלישה פרטית של Mozilla Firefox", false},
             {"Lamps — Mozilla Firefox", true}}) {
        page = lamps;
        page.program_name = "Firefox";
        page.window_name = scene.title = name;
        ++scene.window->id;
        EXPECT_EQ(title().has_value(), is_told) << name;
    }
    scene = before;

    page = lamps;
    for (auto const* address : {"about:reader?url=https%3A%2F%2Fexample.org%2Flamps",
             "ephy-reader:https://example.org/lamps", "view-source:https://example.org/lamps",
             "chrome-distiller://a7/?title=b&url=https%3A%2F%2Fexample.org%2Flamps"}) {
        page.address = address;
        clock.ms += MINUTE_MS;
        EXPECT_EQ(collector.sample()->browser_url, lamps.address) << address;
        EXPECT_EQ(text().empty(), text::contains(address, "source")) << address;
    }
    page.address = "about:reader?url=http%3A%2F%2Flighthouse%2Fdiary"; // a host of one's own network
    rules::publish_privacy_rules({{"lighthouse", rules::PrivacyRuleKind::UrlDomain}});
    clock.ms += MINUTE_MS;
    EXPECT_FALSE(collector.sample());
    rules::publish_privacy_rules({});

    // Somebody comes back to a question about a download, of whichever page.
    page.is_web = false;
    scene = {};
    scene.window->id = 99;
    EXPECT_EQ(title(), "plan.md");
    scene = before;
    scene.title = "Opening letter.pdf";
    scene.window->id = 100;
    scene.window->kind = platform::WindowKind::Dialog;
    EXPECT_FALSE(collector.sample());
    scene = before;

    for (auto const& [what, change] : std::initializer_list<std::pair<char const*, std::function<void()>>> {
             {"another window", [&] { scene.window->id = 8; }},
             {"another page", [&] { scene.title = "My bank — Mozilla Firefox"; }},
             {"another page of the same title", [&] { page.address = "https://www.chase.com/"; }},
             {"a locked screen", [&] { scene.is_locked = true; }},
         }) {
        page = lamps;
        page.while_read = change;
        EXPECT_EQ(text(), "") << what;
        scene = before;
    }
}

// It may be any page, so that only the time is known.
TEST_F(ActivityCollectorTest, notes_when_a_browser_was_used_that_never_tells_its_pages)
{
    test::TemporaryHome const home;
    std::filesystem::copy_file("/bin/sh", home.path() / "falkon");
    for (std::string const mode : {"-i", "--profile=default"}) {
        test::ServerProcess const browser(home.path() / "falkon", {"-c", "read -r word", mode});
        scene.window = {.id = uint64_t(browser.id()), .pid = uint32_t(browser.id()), .window_class = "Falkon"};
        ASSERT_TRUE(
            test::wait_until([&] { return platform::process_identity(scene.window->pid).app_name == "falkon"; }));
        for (int second = 0; second < 60; ++second, clock.ms += SECOND_MS) {
            scene.title = second < 30 ? "Diary - Falkon" : "Letters - Falkon";
            auto const sample = collector.sample();
            bool const is_noted =
                mode == "--profile=default" && second >= 5; // one that has just started may still tell
            ASSERT_EQ(sample.has_value(), is_noted) << mode << second;
            EXPECT_TRUE(!sample || (sample->title.empty() && !sample->browser_url && sample->app_name == "falkon"));
        }
    }
    EXPECT_FALSE(collector.snapshot_window(scene.window->id, "falkon", scene.title, 1000));
    EXPECT_FALSE(collector.snapshot_window(scene.window->id, "falkon", "", 1000));
    scene.title = "1Password - Falkon";
    EXPECT_FALSE(collector.sample());

    // This one tells its pages, but not which of its tabs are private.
    page.is_web = true;
    std::filesystem::create_directory(home.path() / "libwebkit2gtk");
    std::filesystem::copy_file("/bin/sh", home.path() / "libwebkit2gtk/midori");
    test::ServerProcess const browser(home.path() / "libwebkit2gtk/midori", {"-c", "read -r word"});
    scene.window = {.id = uint64_t(browser.id()), .pid = uint32_t(browser.id()), .window_class = "Midori"};
    ASSERT_TRUE(test::wait_until([&] { return platform::process_identity(scene.window->pid).app_name == "midori"; }));
    scene.title = "Diary - Midori";
    std::optional<ForegroundSample> sample;
    for (int second = 0; second < 10; ++second, clock.ms += SECOND_MS) {
        sample = collector.sample();
        EXPECT_TRUE(!sample || (sample->title.empty() && !sample->browser_url));
    }
    EXPECT_TRUE(sample);
    EXPECT_FALSE(collector.snapshot_window(scene.window->id, "midori", scene.title, 1000));

    page.is_web = false;
    scene.window = {.id = 1, .pid = uint32_t(::getpid()), .window_class = "Chromium"}; // runs on another machine
    scene.title = "Diary - Chromium";
    EXPECT_FALSE(collector.sample());
}

TEST_F(ActivityCollectorTest, keeps_no_mail_of_a_bank)
{
    test::TemporaryHome const home;
    std::filesystem::copy_file("/bin/sleep", home.path() / "thunderbird-bin");
    test::ServerProcess const mail(home.path() / "thunderbird-bin", {"60"});
    scene.window->pid = uint32_t(mail.id());
    scene.title = "Your statement - Mozilla Thunderbird";
    ASSERT_TRUE(
        test::wait_until([&] { return platform::process_identity(scene.window->pid).app_name == "thunderbird-bin"; }));
    EXPECT_TRUE(collector.capture_viewport(1000));
    page.elements[""].text = "Hello Ada\nAvailable balance $3,482.11";
    EXPECT_FALSE(collector.capture_viewport(1000));

    auto const told_title = [&](std::string const& title, std::string const& letter) {
        scene.title = title;
        page.elements[""].text = letter;
        std::optional<ForegroundSample> sample;
        for (int second = 0; second < 5 && !sample; ++second, clock.ms += SECOND_MS)
            sample = collector.sample();
        return sample ? sample->title : "";
    };
    std::string const of_bank =
        "From: Harbour Bank <service@harbour.example>\nTo: Ada Berg <ada@example.org>\nThe boat\n"
        "Dear Ms Berg,\nThe loan that you asked for is yours from Monday on.";
    EXPECT_EQ(told_title("The boat - Mozilla Thunderbird", of_bank), "thunderbird-bin");
    EXPECT_FALSE(collector.snapshot_window(scene.window->id, "thunderbird-bin", "thunderbird-bin", 1000));
    page.elements[""].text = "From: Bo Lund <bo@boats.example>\nLunch"; // the next one, under the same title
    EXPECT_TRUE(collector.snapshot_window(scene.window->id, "thunderbird-bin", "thunderbird-bin", 1000));
    EXPECT_EQ(told_title("The harbour - Mozilla Thunderbird",
                  "From: Bo Lund <bo@boats.example>\nTo: Ada Berg <ada@example.org>\nThe harbour\n"
                  "Hello Ada,\nThe harbour wants a second bridge. Can you draw it by Monday?"),
        "The harbour - Mozilla Thunderbird");

    page.elements[""].text = "Inbox\nBo Lund <bo@boats.example>\n12/31/26, 08:12\nThe harbour\n"
                             "Harbour Bank <service@harbour.example>\n12/31/26, 08:11\nThe boat";
    auto const list = collector.capture_viewport(1000);
    ASSERT_TRUE(list);
    EXPECT_EQ(list->text, "Inbox\nBo Lund <bo@boats.example>\n12/31/26, 08:12\nThe harbour");
}

// Frames come late, and what was told of the page by then is taken back.
TEST_F(ActivityCollectorTest, takes_back_a_page_that_turns_out_to_hold_a_forbidden_one)
{
    page.is_web = true;
    scene.title = "News";
    int64_t const opened_ms = clock.ms;
    auto const stay = [&](int seconds) {
        int told = 0;
        for (int second = 0; second < seconds; ++second, clock.ms += SECOND_MS)
            told += collector.sample().has_value();
        return told;
    };
    EXPECT_EQ(stay(3), 3);
    EXPECT_FALSE(collector.take_withdrawn_page());
    page.frames = {"https://vault.bitwarden.com/"};
    EXPECT_LT(stay(10), 5);
    auto const withdrawn = collector.take_withdrawn_page();
    ASSERT_TRUE(withdrawn);
    EXPECT_EQ(withdrawn->url, page.address);
    EXPECT_EQ(withdrawn->since_ms, opened_ms);
    EXPECT_EQ(stay(100), 0);
    EXPECT_FALSE(collector.take_withdrawn_page());

    // A new rule leaves what was noted before.
    page.frames = {
        "https://video.example/", "chrome-extension://mhjfbmdgcfjbbpaeojofohoefgiehjai/index.html"}; // a PDF's
    page.address = "https://example.org/more";
    EXPECT_EQ(stay(10), 10);
    rules::publish_privacy_rules({{"video.example", rules::PrivacyRuleKind::UrlDomain}});
    EXPECT_EQ(stay(10), 0);
    EXPECT_FALSE(collector.take_withdrawn_page());
    rules::publish_privacy_rules({});
}

// Nothing else may say so but its text, which comes after the title.
TEST_F(ActivityCollectorTest, tells_only_the_place_of_a_page_that_shows_a_patient)
{
    std::string const record = "DOB 1980-02-03\nDiagnosis: F32.1\nMedication: sertraline 50 mg";
    page.is_web = true;
    scene.title = "Ada Wick";
    page.elements[""].text = "";
    EXPECT_FALSE(collector.sample());
    page.elements[""].text = record;
    clock.ms += SECOND_MS;
    auto sample = collector.sample().value();
    EXPECT_EQ(sample.title, "example.org");
    EXPECT_EQ(sample.browser_url, "https://example.org");
    EXPECT_FALSE(collector.snapshot_window(7, sample.app_name, scene.title, 1000));
    EXPECT_FALSE(collector.take_withdrawn_page());

    // A form's labels say what stands in its fields, and programs for clinics are made of frames.
    for (platform::ElementContent const& part :
        {platform::ElementContent {.role = "entry", .is_showing = true, .is_field = true, .name = "Diagnosis"},
            platform::ElementContent {.role = "document web", .is_showing = true, .text = "Allergies"}}) {
        scene.title += "'s page";
        page.frame = "https://example.org/patient_file/summary.php";
        page.elements["part"] = part;
        page.elements[""] = {.role = "section", .is_showing = true, .children = {{"", "part"}}};
        EXPECT_EQ(collector.sample().value().title, "example.org") << part.role;
    }
    // An account within an article is left out alone.
    scene.title = "How to mend a lamp";
    std::string const article = "Take the old wick out, and cut a new one before you fill it again. Comments (12)";
    page.frame = "https://pay.example/widget";
    page.elements["part"] = {
        .role = "document web", .is_showing = true, .text = "Hello Ada\nAvailable balance $3,482.11"};
    page.elements["article"] = {.role = "section", .is_showing = true, .text = article};
    page.elements[""] = {.role = "section", .is_showing = true, .children = {{"", "article"}, {"", "part"}}};
    EXPECT_EQ(collector.sample().value().title, scene.title);
    EXPECT_EQ(
        collector.snapshot_window(7, sample.app_name, scene.title, 1000).value_or(ViewportCapture()).text, article);
    page.elements[""] = {.role = "document web", .is_showing = true};

    // What was told until then is taken back, unless somebody has read the page for long.
    for (int64_t const minutes : {1, 10}) {
        scene.title = "Record " + std::string(size_t(minutes), 'x');
        page.elements[""].text = "Choose one of the records on the left";
        int64_t const opened_ms = clock.ms;
        sample = collector.sample().value();
        EXPECT_EQ(sample.title, scene.title);
        EXPECT_TRUE(collector.snapshot_window(7, sample.app_name, scene.title, 1000));
        clock.ms += minutes * MINUTE_MS;
        page.elements[""].text = record;
        EXPECT_FALSE(collector.snapshot_window(7, sample.app_name, scene.title, 1000));
        EXPECT_EQ(collector.sample().value().title, "example.org");
        auto const withdrawn = collector.take_withdrawn_page();
        EXPECT_EQ(withdrawn.has_value(), minutes == 1);
        EXPECT_EQ(withdrawn ? withdrawn->since_ms : opened_ms, opened_ms);
    }
}

// A browser that loads a page may answer nothing in between.
TEST_F(ActivityCollectorTest, tells_nothing_of_an_unread_page_while_its_browser_is_busy)
{
    page.is_web = true;
    scene.title = "Ada Wick";
    page.elements[""].text = "";
    EXPECT_FALSE(collector.sample());
    page.address.reset();
    for (int second = 0; second < 10; ++second, clock.ms += SECOND_MS) {
        EXPECT_FALSE(collector.sample()) << second;
        EXPECT_EQ(collector.may_still_tell_page(), second < 5) << second;
    }
    page.address = "https://vault.bitwarden.com/";
    ++scene.change_count;
    EXPECT_FALSE(collector.sample());
    EXPECT_FALSE(collector.may_still_tell_page());
}

// A busy browser may tell the beginning of a page and nothing of what stands below.
TEST_F(ActivityCollectorTest, tells_a_page_under_its_own_title)
{
    page.is_web = true;
    page.address = "https://tides.example/";
    page.name = "Tides";
    scene.title = "Lamps - Browser"; // somebody goes from tab to tab
    EXPECT_FALSE(collector.sample());
    scene.title = "Tides - Browser";
    EXPECT_EQ(title(), "Tides - Browser");
    page.address = "https://tides.example/letters";
    page.name = "\u200eLetters"; // in a window that is installed as a program
    scene.title = "Tides - Letters";
    EXPECT_EQ(title(), "Tides - Letters");
    page.name = "Tides";
    scene.title = "Tides - Browser";
    page.while_read = [&] { scene.title = "Lamps - Browser"; };
    page.address = "https://tides.example/today";
    clock.ms += 20 * SECOND_MS;
    EXPECT_FALSE(collector.sample());

    page.while_read = [] {};
    page.address = "https://lamps.example/";
    page.name = "Called otherwise for good";
    for (bool const is_told : {false, false, true}) {
        clock.ms += 2 * SECOND_MS;
        EXPECT_EQ(collector.sample().has_value(), is_told);
    }
}

TEST_F(ActivityCollectorTest, reads_a_page_again_that_was_only_half_told)
{
    page.is_web = true;
    scene.title = "Ada Wick";
    EXPECT_TRUE(collector.sample());
    page.address = "https://example.org/records/7";
    page.elements[""] = {
        .role = "document web", .is_showing = true, .text = "Records\n\ufffc", .children = {{"", "record"}}};
    page.elements["record"] = {.role = "section",
        .is_showing = true,
        .text = "DOB 1980-02-03\nDiagnosis: F32.1\nMedication: sertraline 50 mg"};
    page.while_read = [] { std::this_thread::sleep_for(std::chrono::milliseconds(400)); };
    EXPECT_FALSE(collector.sample());
    page.while_read = [] {};
    clock.ms += SECOND_MS;
    EXPECT_EQ(collector.sample().value().title, "example.org");
}

TEST_F(ActivityCollectorTest, counts_the_time_until_a_page_without_text_is_told)
{
    page.is_web = true;
    page.elements[""].text = "";
    int64_t told = 0;
    for (int second = 0; second < 60; ++second, clock.ms += SECOND_MS) {
        page.address = "https://example.org/" + std::to_string(second / 5);
        scene.title = "Photo " + std::string(size_t(second / 5 + 1), 'x');
        auto const sample = collector.sample();
        told += sample ? sample->seconds : 0;
        EXPECT_TRUE(!sample || sample->sampled_at_ms + sample->seconds * SECOND_MS == clock.ms + SECOND_MS);
    }
    EXPECT_EQ(told, 60);
}

TEST_F(ActivityCollectorTest, takes_back_each_of_two_pages_that_turn_out_so_at_once)
{
    page.is_web = true;
    scene.title = "News";
    page.address = "https://news.example/";
    ASSERT_TRUE(collector.sample());
    scene.title = "Ada Wick";
    page.address = "https://records.example/";
    page.elements[""].text = "Choose one of the records on the left";
    std::string const browser = collector.sample().value().app_name;
    page.elements[""].text = "DOB 1980-02-03\nDiagnosis: F32.1\nMedication: sertraline 50 mg";
    EXPECT_FALSE(collector.snapshot_window(7, browser, scene.title, 1000)); // beside the loop
    clock.ms += SECOND_MS;
    scene.title = "News";
    page.address = "https://news.example/";
    page.frames = {"https://vault.bitwarden.com/"};
    EXPECT_FALSE(collector.sample());
    std::string withdrawn;
    while (auto const taken = collector.take_withdrawn_page())
        withdrawn += taken->url + " ";
    EXPECT_EQ(withdrawn, "https://records.example/ https://news.example/ ");
}

// What a browser's window tells of itself is the same in all languages.
TEST_F(ActivityCollectorTest, knows_private_windows_by_what_they_are)
{
    page.is_web = true;
    page.elements[""] = {.role = "frame", .is_showing = true, .text = "Lampen", .children = {{"", "tabs"}}};
    page.elements["tabs"] = {.role = "tool bar", .is_showing = true, .children = {{"", "mark"}}};
    page.elements["mark"] = {.role = "label", .is_showing = true, .attributes = "class=toolbarbutton "};
    Page const open = page;
    struct Case {
        char const* shown;
        char const* told;
        char const* mark;
        bool is_private;
    };
    for (auto const& [shown, told, mark, is_private] : std::initializer_list<Case> {
             {"Lampen - Chromium", "Lampen - Chromium", "", false},
             {"Lampen - Chromium", "Lampen - Wiedergabe läuft - Chromium - Ada", "", false},
             {"Lampen - Chromium", "Lampen - Chromium (Inkognito)", "", true},
             {"ランプ - Chromium", "ランプ - Chromium（シークレット）", "", true},
             {"Lampen", "Lampen (Inkognito)", "", true}, // a window without bars
             {"Lampen - Chromium (anonym)", "Lampen - Chromium (anonym)", "", true}, // on Wayland
             {"Lampen - Chromium - Ada (Werkstatt)", "Lampen - Chromium - Ada (Werkstatt)", "", false},
             {"Lampen — Mozilla Firefox", "Lampen — Mozilla Firefox", "", false},
             {"Lampen — Mozilla Firefox Privater Modus", "Lampen — Mozilla Firefox Privater Modus",
                 "class=private-browsing-indicator-label ", true},
         }) {
        ++scene.window->id;
        scene.title = shown;
        page = open;
        page.window_name = told;
        page.elements["mark"].attributes = mark;
        page.elements[""].children[0].object = "tabs";
        EXPECT_EQ(title().has_value(), !is_private) << told;
        EXPECT_EQ(collector.capture_viewport(1000).has_value(), !is_private) << told;
    }

    ++scene.window->id;
    scene.title = "Lampen — Mozilla Firefox";
    page.elements["mark"].attributes = "";
    page.window_name = ""; // the browser is busy
    EXPECT_FALSE(title());
    page.window_name = scene.title;
    clock.ms += SECOND_MS;
    EXPECT_TRUE(title());

    test::TemporaryHome const profile; // of a browser that is told to remember nothing
    std::ofstream const lock(profile.path() / ".parentlock");
    std::ofstream(profile.path() / "prefs.js") << "user_pref(\"browser.privatebrowsing.autostart\", true);\n";
    ++scene.window->id;
    EXPECT_FALSE(title());
}

TEST_F(ActivityCollectorTest, reads_a_window_as_people_do)
{
    auto const children = [](std::initializer_list<char const*> names) {
        std::vector<platform::Element> elements;
        for (char const* name : names)
            elements.push_back({"", name});
        return elements;
    };
    page.elements = {
        {"",
            {.role = "frame",
                .is_showing = true,
                .children = children({"head", "bar", "title", "text", "form", "hidden"})}},
        {"head", {.role = "label", .is_showing = true, .text = scene.title}},
        {"bar", {.role = "menu bar", .is_showing = true, .text = "File"}},
        {"title", {.role = "heading", .is_showing = true, .name = "How to mend a lamp"}},
        {"text",
            {.role = "paragraph",
                .is_showing = true,
                .text = "Take the \ufffc\ufffc out.",
                .children = children({"link", "next"})}},
        {"next", {.role = "link", .is_showing = true, .text = "[1]"}},
        {"link", {.role = "link", .is_showing = true, .text = "old \u200bwick"}},
        {"form",
            {.role = "panel", .is_showing = true, .children = children({"gone", "typed", "shown", "words", "typed"})}},
        {"typed", {.role = "entry", .is_showing = true, .is_field = true, .text = " typed\tby  me "}},
        {"shown",
            {.role = "entry",
                .is_showing = true,
                .is_one_line = true,
                .is_field = true,
                .name = "Kennwort",
                .text = "hunter2"}},
        {"words",
            {.role = "entry", .is_showing = true, .is_field = true, .name = "Passphrase", .text = "hunter hunter"}},
        {"hidden", {.role = "paragraph", .text = "another page"}},
    };
    auto const capture = collector.capture_viewport(1000).value();
    EXPECT_EQ(capture.text, "How to mend a lamp\nTake the old wick [1] out.\ntyped by me");
    EXPECT_EQ(capture.heading, "How to mend a lamp");
    rules::publish_privacy_rules({{"mend", rules::PrivacyRuleKind::TitleKeyword}}); // a mail's subject, in a list
    EXPECT_FALSE(collector.capture_viewport(1000));
    rules::publish_privacy_rules({});
    page.elements[""] = {.role = "text", .is_showing = true, .text = "t\u00fcr"};
    EXPECT_EQ(collector.capture_viewport(2)->text, "t");

    // Somebody has come to the end of a long article.
    platform::ElementContent article {.role = "section", .is_showing = true};
    for (int i = 0; i < 500; ++i) {
        std::string const name = "paragraph " + std::to_string(i);
        article.children.push_back({"", name});
        page.elements[name] = {.role = "paragraph", .is_showing = i >= 485, .text = name};
    }
    page.elements[""] = article;
    std::string const end = collector.capture_viewport(1000)->text;
    EXPECT_TRUE(end.starts_with("paragraph 485\n") && end.ends_with("\nparagraph 499")) << end;
}

TEST_F(ActivityCollectorTest, reads_what_the_parts_of_a_page_are_called_that_can_be_opened)
{
    page.is_web = true;
    page.elements = {
        {"",
            {.role = "document web",
                .is_showing = true,
                .children = {{"", "question"}, {"", "answer"}, {"", "details"}, {"", "send"}}}},
        {"question", {.role = "heading", .is_showing = true, .text = "\ufffc", .children = {{"", "opener"}}}},
        {"opener", {.role = "push button", .is_showing = true, .text = "How long does a wick last?"}},
        {"answer", {.role = "paragraph", .is_showing = true, .text = "A month."}},
        {"details", {.role = "panel", .is_showing = true, .children = {{"", "summary"}, {"", "send"}}}},
        {"summary", {.role = "toggle button", .is_showing = true, .text = "Which oil?"}},
        {"send", {.role = "push button", .is_showing = true, .text = "Send"}},
    };
    EXPECT_EQ(collector.capture_viewport(1000)->text, "How long does a wick last?\nA month.\nWhich oil?");
}

// A password is known by the head of its column, and a value means nothing apart from its name.
TEST_F(ActivityCollectorTest, reads_a_table_row_by_row)
{
    page.is_web = true;
    page.elements.clear();
    int count = 0;
    std::function<platform::Element(std::string, std::vector<platform::Element>, std::string)> const add =
        [&](std::string role, std::vector<platform::Element> children, std::string text) {
            std::string const name = std::to_string(++count);
            page.elements[name] = {
                .role = std::move(role), .is_showing = true, .text = std::move(text), .children = std::move(children)};
            return platform::Element {"", name};
        };
    auto const row = [&](std::string const& role, std::string const& cell, std::initializer_list<char const*> texts) {
        std::vector<platform::Element> cells;
        for (char const* text : texts)
            cells.push_back(add(cell, {}, text));
        return add(role, std::move(cells), "");
    };
    std::string const story = "Long\nago\nthere was\na lamp";
    page.elements[""] = {.role = "document web",
        .is_showing = true,
        .children = {
            add("table",
                {row("table row", "column header", {"Service", "User", "Password"}),
                    row("table row", "table cell", {"Wifi", "", "lamp\noil"})},
                ""),
            add("section", {row("section", "section", {"Bo", "1980"}), row("section", "section", {"Ada", "1981"})}, ""),
            add("table", {row("table row", "table cell", {"Menu", story.c_str()})}, ""), // parts of a page
        }};
    EXPECT_EQ(collector.capture_viewport(1000)->text,
        "Service\tUser\tPassword\nWifi\t\tlamp oil\nBo\t1980\nAda\t1981\nMenu\n" + story);

    // Further down its head is out of sight.
    platform::Element const table = page.elements[""].children[0];
    page.elements[page.elements[table.object].children[0].object].is_showing = false;
    page.elements[""].children = {table};
    EXPECT_EQ(collector.capture_viewport(1000)->text, "Service\tUser\tPassword\nWifi\t\tlamp oil");
}

TEST(RealWindows, are_seen_as_people_see_them)
{
    if (auto const missing = test::DesktopSession::missing({"xterm", "mousepad", "atril", "keepassxc"});
        !missing.empty())
        GTEST_SKIP() << missing;
    test::DesktopSession desktop;
    auto const collector = ActivityCollector::create();
    EXPECT_FALSE(collector->sample());

    std::filesystem::create_directories(desktop.home() / "engine");
    std::ofstream(desktop.home() / "engine/mill.py") << "print('turn')\n";
    test::PdfFile tides;
    tides.add_page(test::pdf_lines({"High water at noon"}));
    std::ofstream(desktop.home() / "tides.pdf") << tides.bytes();

    // Waits until the program's window is in front.
    auto const seen = [&](std::string const& program, std::string const& word) {
        std::optional<ForegroundSample> sample;
        test::wait_until([&] {
            sample = collector->sample();
            return sample && sample->app_name == program && text::contains(sample->title, word);
        });
        return sample.value_or(ForegroundSample());
    };
    struct Work {
        std::vector<std::string> command;
        char const* shows;
        resolver::WindowClassification expected;
        std::optional<std::string> file;
    };
    std::string const home = desktop.home();
    using enum records::AppCategory;
    for (auto const& [command, shows, expected, file] : std::initializer_list<Work> {
             {{"xterm", "-T", "ada@box: ~/engine"}, "engine",
                 {.project = "engine", .document = home + "/engine", .path = home + "/engine", .category = Coding}},
             {{"mousepad", home + "/engine/mill.py"}, "mill",
                 {.project = "engine",
                 .document = "mill.py",
                 .path = home + "/engine",
                 .language = "Python",
                 .category = Coding},
                 home + "/engine/mill.py"},
             {{"atril", home + "/tides.pdf"}, "tides", {.document = "tides.pdf", .category = Research},
                 home + "/tides.pdf"},
         }) {
        pid_t const program = desktop.run(command);
        ForegroundSample const sample = seen(command[0], shows);
        EXPECT_EQ(sample.pid, uint32_t(program));
        auto const window = resolver::classify_window_title(sample.app_name, sample.title);
        EXPECT_EQ(window, expected) << sample.title;
        EXPECT_EQ(resolver::resolve_editor_document({window.document, sample.title, sample.pid}), file);
    }

    // A browser in a terminal calls the window like its page.
    std::filesystem::copy_file("/bin/sleep", desktop.home() / "w3m");
    pid_t const terminal = desktop.run({"xterm", "-T", "Ada's account", "-e", home + "/w3m", "60"});
    EXPECT_TRUE(test::wait_until([&] { return platform::run_in_terminal(uint32_t(terminal)).programs.size() == 1; }));
    EXPECT_TRUE(test::wait_until([&] { return !collector->sample(); }));

    // So does what must not be noted, also when it begins later.
    std::filesystem::copy_file("/bin/sleep", desktop.home() / "mutt");
    rules::publish_privacy_rules({{"mutt", rules::PrivacyRuleKind::Executable}});
    uint64_t const before = rules::BLOCKED_EVENTS_TOTAL;
    desktop.run({"xterm", "-T", "Letters", "-e", "sh", "-c", "sleep 1; " + home + "/mutt 60; true"});
    EXPECT_TRUE(test::wait_until([&] { return !collector->sample() && rules::BLOCKED_EVENTS_TOTAL > before; }));
    // tmux shows what a server of its own runs.
    std::filesystem::copy_file("/bin/sh", desktop.home() / "mux");
    desktop.run({"setsid", home + "/mux", "-c", "script -qc '" + home + "/mutt 60' /dev/null; true"});
    pid_t const window = desktop.run({"xterm", "-T", "Server", "-e", home + "/mux", "-c", "read line"});
    EXPECT_TRUE(
        test::wait_until([&] { return is_one_of("mutt", platform::run_in_terminal(uint32_t(window)).programs); },
            std::chrono::seconds(60)));
    // A script is what people know as the program that it starts.
    std::ofstream(home + "/letters") << "xterm -T Today -e sleep 60; true\n";
    rules::publish_privacy_rules({{"letters", rules::PrivacyRuleKind::Executable}});
    uint64_t const before_script = rules::BLOCKED_EVENTS_TOTAL;
    desktop.run({"sh", home + "/letters"});
    EXPECT_TRUE(test::wait_until([&] { return !collector->sample() && rules::BLOCKED_EVENTS_TOTAL > before_script; }));
    rules::publish_privacy_rules({});
    // Its window goes on naming the folder in which it was opened.
    std::filesystem::copy_file("/bin/sh", desktop.home() / "tmux");
    std::filesystem::create_directory(home + "/boat");
    desktop.run({"setsid", home + "/tmux", "-c", "cd " + home + "/boat; script -qc 'sleep 60' /dev/null; true"});
    pid_t const shared =
        desktop.run({"xterm", "-e", "sh", "-c", "cd " + home + "/engine; exec " + home + "/tmux -c 'read line'"});
    using Folders = std::vector<std::filesystem::path>;
    EXPECT_TRUE(test::wait_until([&] {
        auto const use = platform::use_of_terminal(uint32_t(shared));
        return use.now == Folders {home + "/boat"} && use.left == Folders {home + "/engine"};
    }));
    if (test::DesktopSession::missing({"tmux"}).empty()) { // tells which of its shells is in sight
        std::string const server = home + "/tmux.socket";
        pid_t const terminal = desktop.run({"xterm", "-e", "tmux", "-S", server, "new", "-c", home + "/boat", ";",
            "new-window", "-c", home + "/engine"});
        EXPECT_TRUE(test::wait_until(
            [&] { return platform::use_of_terminal(uint32_t(terminal), "engine").now == Folders {home + "/engine"}; }));
        ::waitpid(desktop.run({"tmux", "-S", server, "select-window", "-t", "0"}), nullptr, 0);
        EXPECT_EQ(platform::use_of_terminal(uint32_t(terminal), "boat").now, Folders {home + "/boat"});
        desktop.run({"tmux", "-S", server, "kill-server"});
    }

    // Programs for secrets are known by what the desktop says of them.
    EXPECT_TRUE(platform::keeps_secrets("keepassxc"));
    EXPECT_FALSE(platform::keeps_secrets("mousepad"));
    uint64_t const blocked = rules::BLOCKED_EVENTS_TOTAL;
    desktop.run({"keepassxc"});
    EXPECT_TRUE(test::wait_until([&] { return !collector->sample() && rules::BLOCKED_EVENTS_TOTAL > blocked; }));
}

TEST(RealWindows, are_seen_on_wayland_too)
{
    if (auto const missing = test::DesktopSession::missing({"weston", "mousepad"}); !missing.empty())
        GTEST_SKIP() << missing;
    test::DesktopSession desktop;
    desktop.run({"weston", "--backend=x11-backend.so", "--socket=wayland-test", "--idle-time=0"});
    ASSERT_TRUE(test::wait_until([&] { return std::filesystem::exists(desktop.home() / "run/wayland-test"); }));
    ::setenv("WAYLAND_DISPLAY", "wayland-test", 1);
    ::unsetenv("DISPLAY"); // which shows the compositor itself
    ::setenv("GDK_BACKEND", "wayland", 1);
    auto const collector = ActivityCollector::create();
    EXPECT_FALSE(collector->sample());

    std::ofstream(desktop.home() / "plan.md") << "Mend the lamp\n";
    pid_t const editor = desktop.run({"mousepad", desktop.home() / "plan.md"});
    std::optional<ForegroundSample> sample;
    ASSERT_TRUE(test::wait_until([&] { return (sample = collector->sample()).has_value(); }));
    EXPECT_EQ(sample->app_name, "mousepad");
    EXPECT_EQ(sample->pid, uint32_t(editor));
    EXPECT_TRUE(test::wait_until([&] {
        auto const capture = collector->capture_viewport(1000);
        return capture && text::contains(capture->text, "Mend the lamp");
    }));

    // It says which of its windows is in front only once somebody has listened to it.
    if (test::DesktopSession::missing({"chromium"}).empty()) {
        std::ofstream(desktop.home() / "lamps.html") << "<title>Lamps</title><p>How to mend a lamp";
        desktop.run({"chromium", ::geteuid() == 0 ? "--no-sandbox" : "--no-first-run", "--no-first-run",
            "--ozone-platform=wayland", "file://" + (desktop.home() / "lamps.html").string()});
        EXPECT_TRUE(test::wait_until(
            [&] { return (sample = collector->sample()) && sample->app_name == "chromium"; }, std::chrono::minutes(2)));
    }
    ::unsetenv("GDK_BACKEND");
}

// They don't tell which of their elements show, and have labels for all that could happen.
TEST(RealWindows, of_newer_programs_tell_what_is_written_there)
{
    if (auto const missing = test::DesktopSession::missing({"gnome-text-editor"}); !missing.empty())
        GTEST_SKIP() << missing;
    test::DesktopSession desktop;
    auto const collector = ActivityCollector::create();
    std::ofstream(desktop.home() / "plan.md") << "Mend the lamp\n";
    desktop.run({"gnome-text-editor", desktop.home() / "plan.md"});
    std::optional<ViewportCapture> capture;
    EXPECT_TRUE(test::wait_until([&] { return (capture = collector->capture_viewport(1000)).has_value(); }));
    EXPECT_EQ(capture.value_or(ViewportCapture()).text, "Mend the lamp");

    // What is typed in one line may be a password, and looks like any other text there.
    desktop.press("ctrl+f");
    desktop.type("hunter2 and hunter3");
    EXPECT_TRUE(test::wait_until([&] { return !collector->capture_viewport(1000); }));
}

// GTK tells a grid from its end on, where nobody knows yet that a password follows.
TEST(RealWindows, tell_a_grid_as_people_read_it)
{
    if (auto const missing = test::DesktopSession::missing({}); !missing.empty())
        GTEST_SKIP() << missing;
    test::DesktopSession desktop;
    auto const collector = ActivityCollector::create();
    desktop.run({VEMBRA_BIN_DIR "/form"});
    std::string text;
    EXPECT_TRUE(test::wait_until([&] {
        auto const capture = collector->capture_viewport(1000);
        return !(text = capture ? capture->text : "").empty();
    }));
    EXPECT_EQ(text, "Network\nlighthouse\nPassword\nwick7oil9"); // whoever stores it leaves out the last line
}

// Qt's browsers describe their windows, but not which page one shows.
TEST(RealWindows, of_a_browser_without_addresses_tell_only_that_it_is_used)
{
    if (auto const missing = test::DesktopSession::missing({"falkon"}); !missing.empty())
        GTEST_SKIP() << missing;
    test::DesktopSession desktop;
    ::setenv("QTWEBENGINE_DISABLE_SANDBOX", "1", 1); // a test may be root
    auto const collector = ActivityCollector::create();
    std::string const page = desktop.home() / "diary.html";
    std::ofstream(page) << "<title>Diary</title><p>Dear diary";
    desktop.run({"falkon", page});
    std::optional<ForegroundSample> sample;
    std::optional<ActivityCollector::SilentBrowser> silent;
    ASSERT_TRUE(test::wait_until([&] {
        desktop.press("Down");
        sample = collector->sample();
        silent = silent ? silent : collector->take_silent_browser();
        return sample && silent && desktop.is_in_front("Diary");
    }));
    EXPECT_EQ(sample->app_name + sample->title + sample->browser_url.value_or(""), "falkon");
    EXPECT_FALSE(silent->needs_restart);
    EXPECT_FALSE(collector->capture_viewport(1000));
}

TEST(RealWindows, tell_their_text_but_no_secrets)
{
    if (auto const missing = test::DesktopSession::missing({test::WebBrowser::PROGRAM}); !missing.empty())
        GTEST_SKIP() << missing;
    test::DesktopSession desktop;
    auto const collector = ActivityCollector::create();
    test::WebBrowser browser(desktop);

    std::optional<ForegroundSample> sample;
    auto const shows = [&](std::string const& title) {
        return test::wait_until([&] {
            sample = collector->sample();
            return sample && sample->title.starts_with(title) && sample->browser_url;
        });
    };
    auto const text = [&] {
        auto const capture = collector->snapshot_window(sample->window, sample->app_name, sample->title, 16384);
        return capture ? capture->text : "";
    };
    browser.open("http://lamps.example/mending?token=abcdef",
        "<title>Lamps</title><h1>How to mend a lamp</h1><p>Take the <a href=x>old wick</a> out.</p>"
        "<input type=password value=hunter2><input id=shown-Password value=hunter3><textarea>typed by me</textarea>"
        "<div contenteditable aria-label=Password>hunter4</div>");
    ASSERT_TRUE(shows("Lamps"));
    EXPECT_EQ(sample->browser_url, "http://lamps.example/mending?token=[REDACTED]");
    std::string read; // on a busy machine only a part
    EXPECT_TRUE(test::wait_until([&] { return text::contains(read = text(), "How to mend a lamp"); }));
    EXPECT_FALSE(text::contains(read, "hunter")) << read;

    browser.open("http://onlinebanking.example/accounts", "<title>Accounts</title><p>Your balance is 7</p>");
    ASSERT_TRUE(shows("Accounts"));
    EXPECT_EQ(text(), "");

    // Neither a blocked address nor a private window gives a sample, whatever the title says.
    auto const stays_unseen = [&](std::string const& title) {
        return test::wait_until(
                   [&] { return test::output_of("xdotool getactivewindow getwindowname").starts_with(title); })
            && !collector->sample() && !collector->capture_viewport(1000);
    };
    rules::publish_privacy_rules({{"diary.example", rules::PrivacyRuleKind::UrlDomain}});
    browser.open("http://diary.example/today", "<title>Today</title><p>Dear diary</p>");
    EXPECT_TRUE(stays_unseen("Today"));
    rules::publish_privacy_rules({});
    browser.open("http://gifts.example/", "<title>Gifts</title><p>A surprise</p>", true);
    EXPECT_TRUE(stays_unseen("Gifts"));
}

// Terminals tell folders in many ways, some only the last one's name.
TEST(RealWindows, of_terminals_name_no_forbidden_folder)
{
    for (std::vector<std::string> const& command : std::initializer_list<std::vector<std::string>> {
             {"konsole", "--separate"}, {"xterm", "-T", "letters"}, {"xfce4-terminal", "--disable-server"}}) {
        SCOPED_TRACE(command[0]);
        if (auto const missing = test::DesktopSession::missing({command[0]}); !missing.empty()) {
            std::printf("%s\n", missing.c_str());
            continue;
        }
        test::DesktopSession desktop;
        std::filesystem::path const letters = desktop.home() / "private/letters";
        std::filesystem::create_directories(letters);
        rules::publish_privacy_rules({{(desktop.home() / "private").native(), rules::PrivacyRuleKind::TitleKeyword}});
        auto const collector = ActivityCollector::create();
        auto const desk = platform::open_desktop();
        std::filesystem::current_path(letters);
        desktop.run(command);
        std::filesystem::current_path("/");
        ASSERT_TRUE(test::wait_until([&] {
            auto const window = desk->foreground_window();
            return window && platform::run_in_terminal(window->pid).folders == std::vector {letters};
        }));
        auto const is_told = [&] {
            auto const sample = collector->sample();
            EXPECT_TRUE(!sample || !text::contains(sample->title, "letters") || command[0] == "xterm") << sample->title;
            return sample.has_value();
        };
        EXPECT_FALSE(test::wait_until(is_told, std::chrono::seconds(2)));
        desktop.type("cd /usr/share");
        desktop.press("Return");
        EXPECT_TRUE(test::wait_until(is_told));
    }
    rules::publish_privacy_rules({});
}

TEST(RealWindows, of_one_title_are_told_apart)
{
    if (auto const missing = test::DesktopSession::missing({"chromium"}); !missing.empty())
        GTEST_SKIP() << missing;
    test::DesktopSession desktop;
    auto const collector = ActivityCollector::create();
    std::string first_window;
    for (std::string const name : {"wick", "oil"}) {
        std::string const file = desktop.home() / (name + ".html");
        std::ofstream(file) << "<title>Lamps</title><p>How to mend a lamp with its " << name;
        desktop.run({"chromium", ::geteuid() == 0 ? "--no-sandbox" : "--no-first-run", "--no-first-run", "--new-window",
            "file://" + file});
        std::optional<ForegroundSample> sample;
        ASSERT_TRUE(test::wait_until([&] {
            sample = collector->sample();
            return sample && sample->browser_url == "file://" + file;
        })) << name;
        if (first_window.empty())
            first_window = std::to_string(uint32_t(sample->window));
    }
    test::output_of("xdotool windowactivate " + first_window);
    EXPECT_TRUE(test::wait_until([&] {
        auto const sample = collector->sample();
        return sample && text::contains(sample->browser_url.value_or(""), "wick.html");
    }));
}

// Title, address and text are asked for one after the other, while somebody goes from tab to tab. All tabs of GNOME Web
// say that they show.
TEST(RealWindows, tell_only_of_one_tab_at_a_time)
{
    std::string const sandbox = ::geteuid() == 0 ? "--no-sandbox" : "--no-first-run"; // it doesn't start for root
    for (std::vector<std::string> command : std::initializer_list<std::vector<std::string>> {
             {"chromium", sandbox, "--no-first-run"}, {"firefox-esr"}, {"epiphany"}}) {
        std::string const program = command[0];
        SCOPED_TRACE(program);
        if (auto const missing = test::DesktopSession::missing({program}); !missing.empty()) {
            std::printf("%s\n", missing.c_str());
            continue;
        }
        test::DesktopSession desktop;
        std::set<std::string> const names {"Lamps", "Tides", "Crates"};
        for (std::string const& name : names) {
            std::string const file = desktop.home() / (name + ".html");
            std::ofstream(file) << "<!doctype html><title>" << name << "</title><p>All about " << name;
            command.push_back("file://" + file);
        }
        ::setenv("WEBKIT_DISABLE_SANDBOX_THIS_IS_DANGEROUS", "1", 1); // a test may be root
        auto const collector = ActivityCollector::create();
        desktop.run(command);
        std::set<std::string> told;
        auto const name_in = [](std::optional<std::string> const& address) {
            return std::filesystem::path(address.value_or("")).stem().native();
        };
        auto const look = [&] {
            if (auto const sample = collector->sample(); sample && sample->browser_url) {
                std::string const name(text::words(sample->title + " ?").at(0));
                std::string const shown = name_in(sample->browser_url);
                EXPECT_TRUE(name == shown || !(names.contains(name) || names.contains(shown))) << name << shown;
                if (name == shown)
                    told.insert(name);
            }
            auto const page = collector->capture_viewport(1000);
            if (page && names.contains(name_in(page->url))) {
                EXPECT_EQ(page->text, "All about " + name_in(page->url));
            }
        };
        constexpr std::chrono::seconds START_OF_A_BROWSER(120); // where many others want the processor
        std::atomic<int> tab = 0;
        auto const go_on = [&] { desktop.press(fmt::format("alt+{}", tab++ % 3 + 1)); };
        EXPECT_TRUE(test::wait_until(
            [&] {
                go_on();
                test::wait_until([&] { return look(), false; }, std::chrono::seconds(1));
                return told == names;
            },
            START_OF_A_BROWSER));
        std::jthread const hand([&](std::stop_token const& stop) {
            while (!stop.stop_requested()) {
                go_on();
                std::this_thread::sleep_for(std::chrono::milliseconds(tab * 37 % 400));
            }
        });
        test::wait_until([&] { return look(), false; }, std::chrono::seconds(8));
    }
}

// Each browser has its own way to say that a window is private, and says it in the user's language.
TEST(RealWindows, that_are_private_are_nobodys_business_in_any_browser)
{
    struct Browser {
        std::string program;
        std::vector<std::string> open;
        std::vector<std::string> open_privately;
    };
    // With its sandbox it doesn't start for root.
    std::string const sandbox = ::geteuid() == 0 ? "--no-sandbox" : "--no-first-run";
    std::initializer_list<Browser> const browsers {
        {"firefox-esr", {"--new-window"}, {"--private-window"}},
        {"chromium", {sandbox, "--no-first-run", "--new-window"}, {sandbox, "--incognito"}},
        {"epiphany", {"--new-window"}, {"--incognito-mode"}},
    };
    test::HttpServer diary;
    diary.set("/today", {.body = "<p>Dear diary", .headers = "Content-Type: text/html\r\n"});
    for (auto const& [program, open, open_privately] : browsers) {
        if (auto const missing = test::DesktopSession::missing({program}); !missing.empty()) {
            std::printf("%s\n", missing.c_str());
            continue;
        }
        test::DesktopSession desktop;
        ::setenv("LANGUAGE", "de", 1);
        ::setenv("WEBKIT_DISABLE_SANDBOX_THIS_IS_DANGEROUS", "1", 1); // a test may be root
        std::string const page = desktop.home() / "lamps.html";
        std::ofstream(page) << "<title>Lampen</title><h1>Lampen</h1><p>Der <b>Do</b>cht"
                               "<div style='display:flex'><span>Glas</span><span>12 Euro</span></div>";
        auto const collector = ActivityCollector::create();
        auto const open_page = [&](std::vector<std::string> command, std::string const& file) {
            command.insert(command.begin(), program);
            command.push_back("file://" + file);
            desktop.run(command);
        };
        open_page(open, page);
        std::optional<ForegroundSample> sample;
        constexpr std::chrono::seconds START_OF_A_BROWSER(120); // where many others want the processor
        ASSERT_TRUE(test::wait_until(
            [&] {
                desktop.press("Down");
                sample = collector->sample();
                return sample && sample->browser_url == "file://" + page;
            },
            START_OF_A_BROWSER))
            << program;
        uint64_t const seen = sample.value_or(ForegroundSample()).window;
        // WebKit says nothing of parts beside each other.
        std::string const expected = program == "epiphany" ? "Lampen\nDer Docht" : "Lampen\nDer Docht\nGlas\n12 Euro";
        std::string text;
        test::wait_until([&] {
            auto const capture = collector->capture_viewport(1000);
            text = capture ? capture->text : "";
            return text == expected;
        });
        EXPECT_EQ(text, expected) << program;
        auto const desk = platform::open_desktop();

        // What a page shows in a frame counts as well. Chromium keeps this machine's servers out of pages that are
        // files.
        std::string const frame = desktop.home() / "frame.html";
        std::ofstream(frame) << "<title>Rahmen</title><p>Heute:<iframe src='" << diary.url("/today") << "'></iframe>"
                             << text::replace_all(std::string(300, '.'), ".", "<p>Morgen");
        open_page(open, frame);
        EXPECT_TRUE(program == "chromium" || test::wait_until([&] {
            test::output_of("xdotool search --onlyvisible --name Rahmen windowactivate");
            rules::publish_privacy_rules({{"127.0.0.1", rules::PrivacyRuleKind::UrlDomain}}); // looks at all anew
            uint64_t const before = rules::BLOCKED_EVENTS_TOTAL;
            auto const front = desk->foreground_window();
            return front && text::contains(desk->window_title(front->id), "Rahmen") && !collector->sample()
                && rules::BLOCKED_EVENTS_TOTAL > before;
        })) << program;
        rules::publish_privacy_rules({});

        open_page(open_privately, page);
        EXPECT_TRUE(test::wait_until([&] {
            // It may have come up behind the other one.
            test::output_of("for window in $(xdotool search --onlyvisible --name Lampen); do [ $window = "
                + std::to_string(uint32_t(seen)) + " ] || xdotool windowactivate $window; done");
            auto const front = desk->foreground_window();
            return front && seen && uint32_t(front->id) != uint32_t(seen)
                && text::contains(desk->window_title(front->id), "Lampen");
        })) << program;
        for (int look = 0; look < 10; ++look) {
            desktop.press("Down");
            EXPECT_FALSE(collector->sample()) << program;
        }
        EXPECT_FALSE(collector->capture_viewport(1000)) << program;
        ::unsetenv("LANGUAGE");
    }
}
