#include "commands/open_target.h"
#include "support/temporary_home.h"

#include <fstream>
#include <gtest/gtest.h>

namespace vembra::commands {

TEST(OpenTarget, opens_addresses_and_documents_but_no_programs)
{
    test::TemporaryHome const home;
    std::string const folder = std::filesystem::canonical(home.path());
    for (char const* const name : {"Plan 10:30 é.txt", "setup.EXE", "run.desktop", "README"})
        std::ofstream(folder + "/" + name) << "x";
    std::filesystem::create_directory(folder + "/build.exe");
    std::filesystem::create_symlink("/usr/bin/env", folder + "/notes");

    struct Case {
        std::string target;
        Result<OpenTarget> result;
    };
    Case const cases[] = {
        {" HTTPS://museum.example/a?b#c ", OpenTarget {TargetKind::WebUrl, "HTTPS://museum.example/a?b#c"}},
        {"vscode://file/x", OpenTarget {TargetKind::EditorLink, "vscode://file/x"}},
        {"vembra://tab/docs", OpenTarget {TargetKind::ApplicationLink, "vembra://tab/docs"}},
        {folder + "/Plan 10:30 é.txt", OpenTarget {TargetKind::LocalPath, folder + "/Plan 10:30 é.txt"}},
        {"file://" + folder + "/Plan%2010:30%20%C3%A9.txt",
            OpenTarget {TargetKind::LocalPath, folder + "/Plan 10:30 é.txt"}},
        {folder + "/README", OpenTarget {TargetKind::LocalPath, folder + "/README"}},
        {folder + "/build.exe", OpenTarget {TargetKind::LocalPath, folder + "/build.exe"}},
        {"  ", fail("Target path or URL cannot be empty.")},
        {"https://a.example/\"x", fail("Invalid characters in URI: https://a.example/\"x")},
        {"https://", fail("Invalid URI 'https://': it can't be read")},
        {"ftp://a.example/x", fail("Blocked unsafe executable or system path: ftp://a.example/x")},
        {folder + "/setup.EXE", fail("Blocked unsafe executable or system path: " + folder + "/setup.EXE")},
        {folder + "/run.desktop", fail("Blocked unsafe executable or system path: " + folder + "/run.desktop")},
        {folder + "/notes", fail("Blocked unsafe executable or system path: " + folder + "/notes")}, // leads elsewhere
        {"c:\\Windows\\System32\\notepad.exe",
            fail("Blocked unsafe executable or system path: c:\\Windows\\System32\\notepad.exe")},
        {"/missing.txt", fail("Path does not exist: /missing.txt")},
    };
    for (auto const& [target, expected] : cases) {
        auto const found = normalize_target_path_or_url(target);
        ASSERT_EQ(found.has_value(), expected.has_value()) << target;
        if (expected)
            EXPECT_TRUE(*found == *expected) << target << " gives " << found->text;
        else
            EXPECT_EQ(found.error().message, expected.error().message);
    }
}

} // namespace vembra::commands
