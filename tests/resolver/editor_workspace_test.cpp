#include "base/text.h"
#include "resolver/editor_workspace.h"
#include "rules/privacy.h"
#include "support/git_repository.h"
#include "support/server_process.h"
#include "support/temporary_home.h"

#include <fmt/format.h>
#include <fstream>
#include <gtest/gtest.h>
#include <sqlite3.h>
#include <sys/wait.h>
#include <unistd.h>

using namespace vembra;
using namespace vembra::resolver;
namespace fs = std::filesystem;

namespace {
struct EditorWorkspaceTest : testing::Test {
    fs::path file(fs::path const& name, std::string_view content = "x")
    {
        fs::path const path = home.path() / name;
        fs::create_directories(path.parent_path());
        std::ofstream(path) << content;
        return path;
    }
    std::optional<std::string> folder_of(WindowClassification const& window)
    {
        auto const found = resolve_editor_workspace(caches, window).workspace_path;
        return found ? std::optional(fs::path(*found).lexically_relative(home.path()).string()) : std::nullopt;
    }
    std::optional<std::string> document(ShownDocument const& shown)
    {
        auto const found = resolve_editor_document(shown);
        return found ? std::optional(fs::path(*found).lexically_relative(home.path()).string()) : std::nullopt;
    }

    test::TemporaryHome home;
    git::ResolverCaches caches;
};
} // namespace

TEST_F(EditorWorkspaceTest, finds_the_folder_that_a_title_names)
{
    file("Desktop/engine/notes.txt");
    file("code/engine/mill.c");
    test::GitRepository repository(home.path() / "projects/ada/harbour");
    file("projects/ada/harbour/src/lamp.c");

    EXPECT_EQ(folder_of({.project = "Engine"}), "code/engine"); // of equals the last
    EXPECT_EQ(folder_of({.project = "engine", .document = "notes.txt"}), "code/engine"); // known by now
    EXPECT_EQ(folder_of({.project = "harbour"}), "projects/ada/harbour");

    // A path says more than a name. It leads to the whole repository.
    auto const found =
        resolve_editor_workspace(caches, {.project = "lamps", .path = home.path() / "projects/ada/harbour/src/lamp.c"});
    EXPECT_EQ(found.workspace_path, home.path() / "projects/ada/harbour");
    EXPECT_EQ(found.project_name, "harbour");
    EXPECT_EQ(found.repository->branch, "main");
    EXPECT_EQ(folder_of({.project = "Lamps"}), "projects/ada/harbour");

    // Twice, because the second time the search is spared.
    for (int i = 0; i < 2; ++i) {
        auto const by_document =
            resolve_editor_workspace(caches, {.project = "nowhere", .document = home.path() / "code/engine/mill.c"});
        EXPECT_EQ(by_document.workspace_path, home.path() / "code/engine");
        EXPECT_EQ(by_document.project_name, "nowhere");
    }
}

TEST_F(EditorWorkspaceTest, lets_no_title_lead_out_of_the_users_projects)
{
    file("secret/key.txt");
    file("Documents/plan.md");
    for (auto const* name : {"../secret", "/secret", "..", "."})
        EXPECT_EQ(folder_of({.project = name}), std::nullopt) << name;
    fs::current_path(home.path());
    EXPECT_EQ(folder_of({.document = "secret/key.txt", .path = "secret"}), std::nullopt);

    std::string const workspace = home.path() / "Documents";
    EXPECT_EQ(document({.file_hint = "plan.md", .workspace = workspace}), "Documents/plan.md");
    file("yard/plan.md");
    file("yard/old/plan.md");
    EXPECT_EQ(document({.file_hint = "plan.md",
                  .window_title = "plan.md (~/yard/old) - Editor",
                  .workspace = home.path() / "yard"}),
        "yard/old/plan.md");
    for (auto const* hint : {"../secret/key.txt", "secret/key.txt"})
        EXPECT_EQ(document({.file_hint = hint, .workspace = workspace}), std::nullopt) << hint;

    // A web page may be called like a document, and a terminal shows what another machine writes.
    EXPECT_EQ(document({.window_title = "plan"}), "Documents/plan.md");
    EXPECT_EQ(document({.window_title = "plan", .page_address = "https://example.org/"}), std::nullopt);
    std::string const plan = home.path() / "Documents/plan.md";
    EXPECT_EQ(document({.file_hint = plan, .page_address = "https://example.org/"}), std::nullopt);
    fs::copy_file("/bin/sleep", home.path() / "xterm");
    test::ServerProcess const terminal(home.path() / "xterm", {"60"});
    EXPECT_EQ(document({.file_hint = plan, .window_title = plan, .pid = uint32_t(terminal.id())}), std::nullopt);
    EXPECT_EQ(document({.file_hint = plan, .window_title = plan}), "Documents/plan.md");
}

TEST_F(EditorWorkspaceTest, reads_what_editors_remember)
{
    std::string const mill = file("code/engine/src/mill.c");
    file("code/engine/src/lamp.c");
    fs::path const settings = home.path() / ".config/Code/User";
    file(settings / "globalStorage/storage.json",
        fmt::format(R"({{"backupWorkspaces": {{"folders": [{{"folderUri": "file://{}/code/engine"}}, 7]}},
                        "profileAssociations": {{"workspaces": {{"file:///nowhere": "x"}}}}}})",
            home.path().string()));
    EXPECT_EQ(folder_of({.project = "engine"}), "code/engine");

    fs::path const storage = settings / "workspaceStorage/1a2b";
    file(storage / "workspace.json", fmt::format(R"({{"folder": "file://{}/code/engine"}})", home.path().string()));
    sqlite3* database = nullptr;
    ASSERT_EQ(sqlite3_open((storage / "state.vscdb").c_str(), &database), SQLITE_OK);
    std::string const inner = fmt::format(R"({{\"editors\": [{{\"fsPath\": \"{}\"}}]}})", mill);
    std::string const script = fmt::format(R"(CREATE TABLE ItemTable (key TEXT, value BLOB);
        INSERT INTO ItemTable VALUES ('history.entries', '[{{"resource": "file:///gone.c"}}, {{"value": "{}"}}]'))",
        inner);
    ASSERT_EQ(sqlite3_exec(database, script.c_str(), nullptr, nullptr, nullptr), SQLITE_OK);
    sqlite3_close(database);

    ShownDocument shown {.window_title = "● mill.c - Visual Studio Code"};
    EXPECT_EQ(document(shown), "code/engine/src/mill.c");
    shown.workspace = home.path() / "code/engine";
    EXPECT_EQ(document(shown), "code/engine/src/mill.c");
    shown.window_title = "lamp.c - engine - Visual Studio Code"; // which its storage doesn't name
    EXPECT_EQ(document(shown), "code/engine/src/lamp.c");
}

TEST_F(EditorWorkspaceTest, knows_documents_used_lately)
{
    std::string const tides = file("far/away/tide tables.pdf", "%PDF /Title (High and low water)");
    std::string const plan = file("far/away/plan.md");
    std::string entries;
    for (std::string const& path : {tides, plan})
        entries += fmt::format(
            R"(<bookmark href="file://{}" modified="2024-05-01T08:30:00Z"/>)", text::replace_all(path, " ", "%20"));
    file(".local/share/recently-used.xbel", "<xbel>" + entries + "</xbel>");

    for (auto const* title : {"*plan.md - Editor", "plan.md"})
        EXPECT_EQ(document({.window_title = title}), "far/away/plan.md") << title;
    EXPECT_EQ(document({.window_title = "High and low water"}), "far/away/tide tables.pdf");
    EXPECT_EQ(document({.window_title = "report.md"}), std::nullopt);
    for (auto const* title :
        {"garden plan.md", "my-plan.md", "plan.md.old", "tide.pdf"}) // whose names only hold another
        EXPECT_EQ(document({.window_title = title}), std::nullopt) << title;
    EXPECT_EQ(document({.window_title = "plan.md (~/far/away) - gedit"}), "far/away/plan.md");
    file("list.md");
    EXPECT_EQ(document({.window_title = "list.md (~/) - Text Editor"}), "list.md");
    file("far/home/lamp.md");
    EXPECT_EQ(document({.window_title = "plan.md (~/far/home) - gedit"}), std::nullopt); // it was moved since

    file("Documents/spring/beds.txt");
    EXPECT_EQ(document({.window_title = "beds.txt - Editor"}), "Documents/spring/beds.txt");
    file("Documents/autumn/beds.txt");
    EXPECT_EQ(document({.window_title = "beds.txt - Editor"}), std::nullopt);
    EXPECT_EQ(document({.window_title = "beds.txt - autumn - Editor"}), "Documents/autumn/beds.txt");

    std::string const readme = file("far/away/README.md");
    file(".local/share/recently-used.xbel",
        fmt::format(R"(<xbel><bookmark href="file://{}"><info><metadata><bookmark:applications>)"
                    R"(<bookmark:application exec="'geany %u'"/></bookmark:applications></metadata></info></bookmark>)"
                    "</xbel>",
            readme));
    EXPECT_EQ(document({.window_title = "README.md - Emacs"}), std::nullopt); // which has another one
}

// Editors name the folder only then, and may have got the second file long after their start.
TEST_F(EditorWorkspaceTest, tells_files_of_one_name_apart_or_names_none)
{
    fs::current_path("/");
    std::string const open = file("Documents/notes.txt");
    std::string const diary = file("Private/notes.txt");
    std::string const old = file("Private/old/notes.txt");
    std::string const budget = file("Documents/budget final.xlsx");
    std::string const tides = file("Documents/tides.pdf", "%PDF /Title (High water)");
    std::string const may = file("far/may.ods");
    std::string const first_of_may = file("far/first of may.ods");
    std::string const book = file("Documents/book.pdf", "%PDF /Title (Node.js in Use)");
    fs::path const reader = home.path() / "okular";
    fs::copy_file("/bin/sh", reader);
    fs::create_directory_symlink(home.path() / "Documents", home.path() / "papers");
    struct Case {
        std::vector<std::string> started_with;
        std::string title;
        std::optional<std::string> document;
        std::string opened_later = ""; // and both are held open
    };
    for (auto const& [started_with, title, expected, opened_later] : std::initializer_list<Case> {
             {{open}, "notes.txt  — Kate", "Documents/notes.txt"},
             {{open}, "notes.txt", std::nullopt, diary},
             {{may}, "first of may.ods - Calc", std::nullopt},
             {{may}, "first of may.ods - Calc", "far/first of may.ods", first_of_may},
             {{may}, "first of may - Calc", "far/first of may.ods", first_of_may},
             {{open}, "budget.xlsx - Calc", "Documents/budget final.xlsx", budget}, // renamed since
             {{open}, "offer.odt - Writer", std::nullopt, budget},
             {{open}, "High water — Okular", "Documents/tides.pdf", tides},
             {{open}, "Low water — Okular", std::nullopt, tides},
             {{open}, "Node.js in Use — Okular", "Documents/book.pdf", book},
             {{open, diary}, "notes.txt - Private  — Kate", "Private/notes.txt"},
             {{open, diary}, "notes.txt - Documents  — Kate", "Documents/notes.txt"},
             {{open, diary}, "notes.txt  — Kate", std::nullopt},
             {{open, diary, old}, "notes.txt - Private/old  — Kate", "Private/old/notes.txt"},
             {{open}, "notes.txt - Private  — Kate", "Private/notes.txt"},
             {{open}, "notes.txt (~/Private) - Editor", "Private/notes.txt"},
             {{open}, "notes.txt (~/papers) - Editor", "Documents/notes.txt", open},
             {{open}, "~/Private/old/notes.txt - Editor", "Private/old/notes.txt"},
         }) {
        pid_t const program = ::fork();
        if (program == 0) {
            ::close_range(3, ~0U, 0); // whoever started the tests may have files open
            std::vector<char const*> arguments {
                "sh", "-c", "[ ! \"$0\" ] || exec 7<\"$0\" 8<\"$1\"; kill -STOP $$", opened_later.c_str()};
            for (std::string const& argument : started_with)
                arguments.push_back(argument.c_str());
            arguments.push_back(nullptr);
            ::execv(title.ends_with("Okular") ? reader.c_str() : "/bin/sh", const_cast<char* const*>(arguments.data()));
        }
        ::waitpid(program, nullptr, WUNTRACED);
        EXPECT_EQ(document({.window_title = title, .pid = uint32_t(program)}), expected) << title;
        ::kill(program, SIGKILL);
        ::waitpid(program, nullptr, 0);
    }
}

TEST_F(EditorWorkspaceTest, knows_what_a_program_was_started_with)
{
    std::string const diary = file("far/away/diary.txt");
    std::string const other_diary = file("far/from/here/diary.txt");
    file(".local/share/gvfs-metadata/home.log");
    fs::current_path(home.path() / "far");
    for (std::string const& argument : {diary, std::string("away/diary.txt")}) {
        pid_t const program = ::fork();
        if (program == 0) {
            ::close_range(3, ~0U, 0);
            ::execl("/bin/sh", "sh", "-c", "exec 7<~/.local/share/gvfs-metadata/home.log; kill -STOP $$", "sh",
                argument.c_str(), nullptr);
        }
        ::waitpid(program, nullptr, WUNTRACED); // it holds still, and no file open but one of the desktop's
        for (auto const* title : {"diary.txt - Editor", "sh diary.txt"})
            EXPECT_EQ(document({.window_title = title, .pid = uint32_t(program)}), "far/away/diary.txt") << title;
        EXPECT_EQ(document({.window_title = "other.txt - Editor", .pid = uint32_t(program)}), std::nullopt);
        for (auto const& [day, expected] : // a later one of the same name, opened by the same process or an earlier one
            {std::pair("2999-01-01", std::optional<std::string>()), {"2020-01-01", "far/away/diary.txt"}}) {
            file(".local/share/recently-used.xbel",
                fmt::format(R"(<xbel><bookmark href="file://{}" modified="{}T08:30:00Z"/></xbel>)", other_diary, day));
            EXPECT_EQ(document({.window_title = "diary.txt - Editor", .pid = uint32_t(program)}), expected) << day;
        }
        ::kill(program, SIGKILL);
        ::waitpid(program, nullptr, 0);
    }
    fs::current_path("/");
}

// Programs hold files open whose names their windows don't show.
TEST_F(EditorWorkspaceTest, takes_no_new_document_for_one_that_is_open_too)
{
    std::string const letter = file("far/away/letter.odt");
    std::string const budget = file("far/away/budget.ods");
    std::string const tides = file("far/away/tides.pdf", "%PDF /Title (High and low water)");
    std::string const depths = file("far/away/depths.pdf", "%PDF /Title (Depths of the bay)");
    std::string const other_budget = file("far/from/here/budget.ods");
    file(".local/share/recently-used.xbel",
        fmt::format(R"(<xbel><bookmark href="file://{}" modified="2024-05-01T08:30:00Z"/></xbel>)", other_budget));
    struct Case {
        std::string open;
        std::string also_open;
        char const* title;
        std::optional<std::string> document;
    };
    for (auto const& [open, also_open, title, expected] : std::initializer_list<Case> {
             {letter, "/dev/null", "Dear Ada - LibreOffice Writer", "far/away/letter.odt"},
             {letter, "/dev/null", "Adsız 2 - LibreOffice Writer", std::nullopt},
             {letter, budget, "غير معنون 2 - LibreOffice Writer", std::nullopt},
             {letter, budget, "budget.ods - LibreOffice Calc", "far/away/budget.ods"},
             {other_budget, budget, "budget.ods - LibreOffice Calc", std::nullopt},
             {tides, "/dev/null", "Chapter 3", "far/away/tides.pdf"},
             {tides, depths, "High and low water", "far/away/tides.pdf"},
             {tides, depths, "Chapter 3", std::nullopt},
         }) {
        pid_t const program = ::fork();
        if (program == 0) {
            ::close_range(3, ~0U, 0);
            ::execl("/bin/sh", "sh", "-c", "exec 7<\"$1\" 8<\"$2\"; kill -STOP $$", "sh", open.c_str(),
                also_open.c_str(), nullptr);
        }
        ::waitpid(program, nullptr, WUNTRACED);
        EXPECT_EQ(document({.window_title = title, .pid = uint32_t(program)}), expected) << title << " " << also_open;
        ::kill(program, SIGKILL);
        ::waitpid(program, nullptr, 0);
    }
}

// Titles tell a film's or a book's own name, a part of the file's, or nothing of it.
TEST_F(EditorWorkspaceTest, knows_what_must_not_be_noted_whatever_kind_of_file_it_is)
{
    std::string const film = file("diary/2027/feast.mp4");
    std::string const lamp = file("lamps/lamp.mp4");
    rules::publish_privacy_rules({{home.path() / "diary", rules::PrivacyRuleKind::TitleKeyword}});
    struct Case {
        std::string open;
        std::string started_with;
        char const* title;
        bool is_blocked;
    };
    for (auto const& [open, started_with, title, is_blocked] : std::initializer_list<Case> {
             {film, "", "Our wedding - mpv", true},
             {lamp, "", "Our wedding - mpv", false},
             {lamp, film, "Our wedding - mpv", false},
             {"/dev/null", film, "Our wedding", true},
             {"/dev/null", film, "[feast] (imported) – GIMP", true},
             {"/dev/null", film, "lamp.png", false}, // opened later, in the same program
             {"/dev/null", "", "feast.mp4 — Ark", true},
             {"/dev/null", "", "lamp.mp4 — Ark", false},
         }) {
        pid_t const program = ::fork();
        if (program == 0) {
            ::close_range(3, ~0U, 0);
            ::execl("/bin/sh", "sh", "-c", "exec 7<\"$1\"; kill -STOP $$", "sh", open.c_str(), started_with.c_str(),
                nullptr);
        }
        ::waitpid(program, nullptr, WUNTRACED);
        auto const shown = document({.window_title = title, .pid = uint32_t(program)});
        EXPECT_EQ(shown && rules::is_file_blocked(home.path() / *shown), is_blocked) << title << " " << open;
        ::kill(program, SIGKILL);
        ::waitpid(program, nullptr, 0);
    }
    rules::publish_privacy_rules({});
}
