#include "resolver/window_classifier.h"
#include "support/temporary_home.h"

#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::resolver;
using enum records::AppCategory;

static void PrintTo(WindowClassification const& found, std::ostream* out)
{
    auto const text = [](auto const& value) { return value.value_or("-"); };
    *out << text(found.project) << " | " << text(found.document) << " | " << text(found.path) << " | "
         << text(found.language) << " | " << text(found.site) << " | " << records::name_of(found.category);
}

namespace vembra::resolver {
void PrintTo(WindowClassification const& found, std::ostream* out)
{
    ::PrintTo(found, out);
}
} // namespace vembra::resolver

using Text = std::optional<std::string>;
constexpr std::nullopt_t NO = std::nullopt;

struct Window {
    char const* app;
    char const* title;
    Text address;
    WindowClassification expected;
};

static void expect_all(std::initializer_list<Window> windows)
{
    for (Window const& window : windows)
        EXPECT_EQ(classify_window_title(window.app, window.title, window.address), window.expected)
            << window.app << ": " << window.title;
}

TEST(WindowClassifier, tells_the_work_in_editors_and_documents)
{
    expect_all({
        {R"(C:\Apps\VS Code\Code.exe)", "● main.py - apollo [SSH: box] - Visual Studio Code", NO,
            {"apollo", "main.py", NO, "Python", NO, Coding}},
        {"Code.Exe", "main.py - apollo - Visual Studio Code", NO, {NO, NO, NO, NO, NO, General}},
        {"code", "apollo - Visual Studio Code", NO, {"apollo", NO, NO, NO, NO, Coding}},
        {"code", "Welcome - Visual Studio Code", NO, {NO, NO, NO, NO, NO, Coding}},
        {"code", "report.pdf - apollo - Visual Studio Code", NO, {"apollo", "report.pdf", NO, NO, NO, Research}},
        {"jetbrains-idea", "engine – src/Mill.java [engine.core]", NO,
            {"engine", "src/Mill.java", NO, "Java", NO, Coding}},
        {"datagrip64", "orders – console.sql", NO, {"orders", "console.sql", NO, "SQL", NO, Coding}},
        {"zed", "engine — mill.rs", NO, {"engine", "mill.rs", NO, "Rust", NO, Coding}},
        {"geany", "mill-2.c - /home/ada/engine - Geany", NO, {"engine", NO, "/home/ada/engine", NO, NO, Coding}},
        {"notepad", "plan.txt - Notepad", NO, {NO, "plan.txt", NO, "Plain Text", NO, Writing}},
        {"notepad", "mill.py - Notepad", NO, {NO, "mill.py", NO, "Python", NO, Coding}},
        {"mousepad", "/home/ada/notes/plan.md - Mousepad", NO,
            {"notes", "plan.md", "/home/ada/notes", "Markdown", NO, Writing}},
        {"libreoffice-calc", "budget.xlsx - LibreOffice Calc", NO, {NO, "budget.xlsx", NO, NO, NO, DataAnalytics}},
        {"winword", "Microsoft Word", NO, {NO, NO, NO, NO, NO, Writing}},
        {"obsidian", "Lamps - Harbour - Obsidian v1.5", NO, {"Harbour", "Lamps.md", NO, "Markdown", NO, Writing}},
        {"acrobat", "Tide tables - Adobe Acrobat", NO, {NO, "Tide tables.pdf", NO, NO, NO, Research}},
        {"gedit", "gedit", NO, {NO, NO, NO, NO, NO, Writing}},
        {"mousepad", "Unbenannt 1 - Mousepad", NO, {NO, NO, NO, NO, NO, Writing}},
        {"evince", "Tide tables", NO, {NO, "Tide tables.pdf", NO, NO, NO, Research}},
        {"inkscape", "Roof plan.svg - Inkscape", NO, {NO, "Roof plan.svg", NO, NO, NO, Design}},
        {"gimp-2.10", "*night-sky.xcf-1.0 (RGB color 8-bit linear integer, 2 layers) 640x400 – GIMP", NO,
            {NO, "night-sky.xcf", NO, NO, NO, Design}},
        {"gimp-2.10", "[night sky] (imported)-2.0 (RGB color, 1 layer) 640x400 – GIMP", NO,
            {NO, NO, NO, NO, NO, Design}},
        {"krita", "Night sky.kra (2.3 MiB)  — Krita", NO, {NO, "Night sky.kra", NO, NO, NO, Design}},
        {"figma", "Design-System – Figma", NO, {"Design", NO, NO, NO, "figma.com", Design}},
    });
}

TEST(WindowClassifier, tells_paths_in_titles)
{
    test::TemporaryHome const home;
    ::setenv("HOME", "/home/ada", 1);
    expect_all({
        {"gedit", "year-plan.md (~/notes) - gedit", NO,
            {"notes", "year-plan.md", "/home/ada/notes", "Markdown", NO, Writing}},
        {"gnome-text-editor", "plan.md (~/) - Text Editor", NO, {NO, "plan.md", NO, "Markdown", NO, Writing}},
        {"gnome-terminal-server", "ada@box: ~/engine", NO,
            {"engine", "/home/ada/engine", "/home/ada/engine", NO, NO, Coding}},
        {"gedit", "plan.md (~/my notes) - gedit", NO,
            {"my notes", "plan.md", "/home/ada/my notes", "Markdown", NO, Writing}},
        {"geany", "*mill.c - /home/ada/my engine - Geany", NO,
            {"my engine", "mill.c", "/home/ada/my engine", "C", NO, Coding}},
        {"kate", "mill.c  — Kate", NO, {NO, "mill.c", NO, "C", NO, Coding}},
        {"xterm", "ada@box: ~/my engine", NO,
            {"my engine", "/home/ada/my engine", "/home/ada/my engine", NO, NO, Coding}},
        {"xterm", "/srv/tools/run.sh", NO, {NO, "/srv/tools/run.sh", NO, "Shell", NO, Coding}},
        {"mintty", "MINGW64:/c/code/engine", NO, {"engine", R"(C:\code\engine)", R"(C:\code\engine)", NO, NO, Coding}},
        {"nautilus", R"(C:\code\engine - copy (2))", NO, {NO, NO, R"(C:\code\engine)", NO, NO, General}},
        {"unheard-of", "see https://home/a/b/c", "https://docs.example.org/x",
            {NO, NO, NO, NO, "docs.example.org", General}},
        {"unheard-of", "/home/a/b/c", NO, {NO, NO, "/home/a/b/c", NO, NO, General}},
    });
    ::setenv("HOME", "/data/people/ada", 1);
    expect_all({{"dolphin", "/data/people/ada/notes", NO, {NO, NO, "/data/people/ada/notes", NO, NO, General}}});
}

TEST(WindowClassifier, tells_what_pages_are_for)
{
    expect_all({
        {"firefox-esr", "ada/engine: A calculating machine — Mozilla Firefox",
            "https://github.com/ada/engine/blob/main/src/mill.c?plain=1#L3",
            {"engine", "src/mill.c", NO, "C", "github.com", Coding}},
        {"firefox", "Files", "https://gitlab.com/ada/engine.git/-/blob/main/src/mill.py",
            {"engine", "src/mill.py", NO, "Python", "gitlab.com", Coding}},
        {"firefox", "x", "https://github.com/ada/engine/blob/main", {"engine", NO, NO, NO, "github.com", Coding}},
        {"chrome", "People · ada/engine-2 · GitHub", "https://github.com/orgs/ada/people",
            {"engine-2", NO, NO, NO, "github.com", Coding}},
        {"chrome", "Introduction to linear algebra", NO, {NO, NO, NO, NO, "linear.app", ProjectManagement}},
        {"chrome", "Board", "https://acme.atlassian.net/jira",
            {NO, NO, NO, NO, "acme.atlassian.net", ProjectManagement}},
        {"chrome", "Search", "https://docs.github.com/rest", {NO, NO, NO, NO, "docs.github.com", Research}},
        {"chrome", "Year plan - Google Docs", "https://docs.google.com/document/d/1",
            {"Year plan", NO, NO, NO, "docs.google.com", Writing}},
        {"chrome", "Weather", "https://weather.example/", {NO, NO, NO, NO, "weather.example", Browsing}},
        {"msedge", "x", "file:///home/ada/my%20notes/budget.xlsx",
            {"my notes", "budget.xlsx", "/home/ada/my notes", "Spreadsheet", "local-file", DataAnalytics}},
    });
}

TEST(WindowClassifier, finds_a_page_address_in_the_title)
{
    struct Case {
        char const* app;
        char const* title;
        Text expected;
    };
    for (auto const& [app, title, expected] : std::initializer_list<Case> {
             {"firefox-esr", "Log in (https://example.org/login), please — Mozilla Firefox",
                 "https://example.org/login"},
             {"chrome", "Analytical  engine - Wikipedia - Google Chrome",
                 "https://en.wikipedia.org/wiki/Analytical_engine"},
             {"chrome", "Main Page - Wikipedia - Google Chrome", "https://en.wikipedia.org/"},
             {"firefox", "ada/engine.c: GitHub — Mozilla Firefox", "https://github.com/ada/engine.c"},
             {"firefox", "ada/engine/tree on GitHub", NO},
             {"firefox", "ada/engine", NO},
             {"gedit", "https://example.org/", NO},
         })
        EXPECT_EQ(window_parser::parse_browser_window(app, title), expected) << title;
}
