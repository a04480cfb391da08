#include "sync/stores/folder.h"

#include "support/temporary_home.h"

#include <fstream>
#include <gmock/gmock.h>

namespace vembra::sync {

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::IsEmpty;

static constexpr std::string_view SEGMENT = "seg_018bcfe56800_0002_a1b2c3d4.vbz";

static std::vector<std::string> names(std::vector<RemoteSegment> const& segments)
{
    std::vector<std::string> result;
    for (RemoteSegment const& segment : segments)
        result.push_back(segment.file_name);
    return result;
}

TEST(FolderStore, files_of_two_computers_come_and_go)
{
    test::TemporaryHome const home;
    LocalFileSystemSyncProvider store(home.path() / "cloud");
    EXPECT_THAT(store.list_devices("org:acme").value(), IsEmpty());
    EXPECT_THAT(store.list_segments("org:acme", "dev_b").value(), IsEmpty());

    for (std::string_view name : {"seg_018bcfe56801_0000_a1b2c3d4.vbz", "snap_018bcfe56800_0002_a1b2c3d4.vbz",
             "seg_018bcfe56800_0002_a1b2c3d4.vbz", "archive_key.json"})
        ASSERT_TRUE(store.upload_segment("org:acme", "dev_b", name, bytes_of("old and longer")));
    ASSERT_TRUE(store.upload_segment("org:acme", "dev_b", SEGMENT, bytes_of("new")));
    ASSERT_TRUE(store.upload_segment("org:acme", "dev_a", SEGMENT, bytes_of("of another")));
    fs::create_directory(home.path() / "cloud/org_acme/devices/dev_b/seg_018bcfe56809_0000_a1b2c3d4.vbz");

    EXPECT_THAT(store.list_devices("org:acme").value(), ElementsAre("dev_a", "dev_b"));
    EXPECT_THAT(store.list_devices("personal").value(), IsEmpty());
    auto const segments = store.list_segments("org:acme", "dev_b").value();
    EXPECT_THAT(names(segments),
        ElementsAre("snap_018bcfe56800_0002_a1b2c3d4.vbz", SEGMENT, "seg_018bcfe56801_0000_a1b2c3d4.vbz"));
    EXPECT_EQ(segments[1].size, 3);
    EXPECT_EQ(text_of(store.download_segment("org:acme", "dev_b", SEGMENT).value()), "new");
    EXPECT_EQ(store.download_segment("org:acme", "dev_c", SEGMENT).error().code, ErrorCode::NotFound);

    auto const age = [&](std::string_view device) {
        fs::last_write_time(home.path() / "cloud/org_acme/devices" / device,
            fs::file_time_type::clock::now() - std::chrono::minutes(61));
    };
    age("dev_a");
    EXPECT_FALSE(store.remove_device("org:acme", "dev_a").value()) << "somebody may still have to read it";
    for (int time = 0; time < 2; ++time)
        EXPECT_TRUE(store.delete_segment("org:acme", "dev_a", SEGMENT));
    EXPECT_FALSE(store.remove_device("org:acme", "dev_a").value()) << "it may be about to write";
    age("dev_a");
    EXPECT_TRUE(store.remove_device("org:acme", "dev_a").value());
    EXPECT_FALSE(store.remove_device("org:acme", "dev_a").value());
    EXPECT_THAT(store.list_devices("org:acme").value(), ElementsAre("dev_b"));
}

TEST(FolderStore, is_not_made_anew_when_its_disk_is_taken_away)
{
    test::TemporaryHome const home;
    LocalFileSystemSyncProvider store(home.path() / "cloud");
    ASSERT_TRUE(store.upload_segment("personal", "dev_a", SEGMENT, bytes_of("x")));
    EXPECT_THAT(store.list_devices("personal").value(), ElementsAre("dev_a"));
    fs::remove_all(home.path() / "cloud");
    EXPECT_FALSE(store.upload_segment("personal", "dev_a", SEGMENT, bytes_of("x")));
    EXPECT_FALSE(fs::exists(home.path() / "cloud"));
}

TEST(FolderStore, no_name_leads_out_of_it)
{
    test::TemporaryHome const home;
    LocalFileSystemSyncProvider store(home.path() / "cloud");
    std::ofstream(home.path() / "private") << "mine";
    for (std::string const& name : {std::string("../../../../private"), (home.path() / "private").string()}) {
        EXPECT_FALSE(store.download_segment("personal", "dev_a", name));
        EXPECT_FALSE(store.upload_segment("personal", "dev_a", name, bytes_of("theirs")));
        EXPECT_FALSE(store.delete_segment("personal", "dev_a", name));
    }
    EXPECT_EQ(fs::file_size(home.path() / "private"), 4);
}

TEST(FolderStore, a_folder_that_cannot_be_read_is_not_an_empty_one)
{
    test::TemporaryHome const home;
    std::ofstream(home.path() / "cloud") << "a file";
    LocalFileSystemSyncProvider store(home.path() / "cloud");
    EXPECT_EQ(store.list_devices("personal").error().code, ErrorCode::Io);
    EXPECT_EQ(store.list_segments("personal", "dev_a").error().code, ErrorCode::Io);
    EXPECT_FALSE(store.upload_segment("personal", "dev_a", SEGMENT, bytes_of("x")));
}

} // namespace vembra::sync
