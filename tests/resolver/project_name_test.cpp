#include "resolver/project_name.h"

#include "support/temporary_home.h"

#include <fstream>
#include <gtest/gtest.h>

using vembra::resolver::is_plausible_project_name;

TEST(ProjectName, leaves_out_what_is_no_project)
{
    for (auto const* name : {"apollo", " Vembra ", "a1", "notes (draft)", "my.app"})
        EXPECT_TRUE(is_plausible_project_name(name)) << name;
    for (auto const* name : {"", "x", "Desktop", "setup.EXE", "C:", "D:\\", "Local Disk (C:)", "report (2)",
             "0123456789abcdef0123456789ABCDEF01234567", "models--x", "node_modules"})
        EXPECT_FALSE(is_plausible_project_name(name)) << name;

    vembra::test::TemporaryHome const home;
    EXPECT_FALSE(is_plausible_project_name(home.path().filename().native()));
    EXPECT_TRUE(is_plausible_project_name("Dokumente"));
    std::filesystem::create_directory(home.path() / ".config");
    std::ofstream(home.path() / ".config/user-dirs.dirs") << "# Made by the desktop\nXDG_DESKTOP_DIR=\"$HOME/\"\n"
                                                             "XDG_DOCUMENTS_DIR=\"$HOME/Dokumente\"\n";
    EXPECT_FALSE(is_plausible_project_name("Dokumente"));
}
