#include "platform/files.h"

#include "platform/data_folders.h"
#include "support/temporary_home.h"

#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::platform;

static std::string content(std::filesystem::path const& path)
{
    std::optional<Bytes> const bytes = read_file(path).value();
    return bytes ? std::string(text_of(*bytes)) : "no file";
}

TEST(FileReplacement, keeps_the_old_content_until_the_new_is_whole)
{
    test::TemporaryHome home;
    std::filesystem::path const path = home.path() / "settings";
    EXPECT_EQ(content(path), "no file");
    ASSERT_TRUE(replace_file(path, bytes_of("old")));
    {
        FileReplacement left = FileReplacement::start(path).value();
        ASSERT_TRUE(left.write(bytes_of("half")));
        EXPECT_EQ(content(path), "old");
    }
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(home.path()), {}), 1);
    ASSERT_TRUE(replace_file(path, bytes_of("new"), FileAccess::Readable));
    EXPECT_EQ(content(path), "new");
    EXPECT_EQ(std::filesystem::status(path).permissions(), std::filesystem::perms(0644));
    EXPECT_EQ(read_file(home.path()).error().code, ErrorCode::Io);
    std::filesystem::create_symlink(home.path() / "disk" / "not there now", home.path() / "link");
    EXPECT_EQ(read_file(home.path() / "link").error().code, ErrorCode::Io);
}

TEST(FileLock, is_held_by_one_at_a_time)
{
    test::TemporaryHome home;
    std::optional<FileLock> first = FileLock::acquire(home.path() / "lock").value();
    EXPECT_EQ(FileLock::acquire(home.path() / "lock", std::chrono::milliseconds(1)).error().code, ErrorCode::Busy);
    first.reset();
    EXPECT_TRUE(FileLock::acquire(home.path() / "lock", std::chrono::milliseconds(1)));
}

TEST(DataFolders, the_first_usable_variable_decides)
{
    test::TemporaryHome home;
    EXPECT_EQ(local_data_folder(), home.path() / ".local/share");
    EXPECT_EQ(secrets_folder(), home.path() / ".local/share/Vembra");
    ::setenv("XDG_DATA_HOME", "relative", 1);
    EXPECT_EQ(local_data_folder(), home.path() / ".local/share");
    ::setenv("XDG_DATA_HOME", "/data", 1);
    EXPECT_EQ(secrets_folder(), "/data/Vembra");
    ::setenv("USERPROFILE", "/profile", 1);
    EXPECT_EQ(local_data_folder(), "/profile/AppData/Local");
    EXPECT_EQ(secrets_folder(), "/profile/.vembra");
    ::setenv("LOCALAPPDATA", "  ", 1);
    EXPECT_EQ(local_data_folder(), "/profile/AppData/Local");
    ::setenv("LOCALAPPDATA", "/local ", 1);
    EXPECT_EQ(local_data_folder(), "/local ");
}

TEST(DataFolders, a_program_without_the_users_variables_follows_the_note_of_one_that_had_them)
{
    test::TemporaryHome home;
    std::filesystem::path const chosen = home.path() / "elsewhere";
    ::setenv("XDG_DATA_HOME", chosen.c_str(), 1);
    ASSERT_TRUE(note_data_home());
    ::unsetenv("XDG_DATA_HOME");
    EXPECT_EQ(follow_noted_data_home().error().code, ErrorCode::NotFound);
    ASSERT_TRUE(create_folders(chosen / "Vembra"));
    ASSERT_TRUE(follow_noted_data_home());
    EXPECT_EQ(local_data_folder(), chosen);
    ::unsetenv("XDG_DATA_HOME");
    ASSERT_TRUE(note_data_home());
    ASSERT_TRUE(follow_noted_data_home());
    EXPECT_EQ(local_data_folder(), home.path() / ".local/share");
}

TEST(Files, names_become_file_names_that_stay_apart)
{
    EXPECT_EQ(file_safe_component("personal"), "personal");
    EXPECT_EQ(file_safe_component("org:abc"), "org_abc_52ecc62e");
    EXPECT_EQ(file_safe_component(""), "default_af1349b9");
    EXPECT_EQ(file_safe_component(std::string(48, 'a')), std::string(48, 'a'));
    std::string const cut = file_safe_component(std::string(49, 'a'));
    EXPECT_EQ(cut.substr(0, 49), std::string(48, 'a') + "_");
    EXPECT_EQ(cut.size(), 57u);
    EXPECT_EQ(file_safe_component("\u00e9" + std::string(3, 'b')).substr(0, 5), "_bbb_");
}
