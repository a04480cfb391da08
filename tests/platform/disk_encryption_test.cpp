#include "platform/disk_encryption.h"

#include "support/temporary_home.h"

#include <fmt/format.h>
#include <fstream>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>

using namespace vembra;
namespace fs = std::filesystem;

// The system's files as they are with a home on a logical volume, above an encrypted partition or a plain one.
TEST(DiskEncryption, is_seen_below_other_volumes)
{
    for (bool encrypted : {true, false}) {
        test::TemporaryHome const home;
        fs::path const system = home.path() / "system", blocks = system / "sys/class/block";
        fs::create_directories(blocks / "dm-1/dm");
        fs::create_directories(blocks / "dm-0/dm");
        fs::create_directories(blocks / "dm-0/slaves");
        fs::create_directories(blocks / "sda2");
        std::ofstream(blocks / "dm-0/dm/uuid") << "LVM-abc\n";
        std::ofstream(blocks / "dm-1/dm/uuid") << "CRYPT-LUKS2-abc-home\n";
        fs::path const below = encrypted ? "dm-1" : "sda2";
        fs::create_directory_symlink(blocks / below, blocks / "dm-0/slaves" / below);

        struct stat about;
        ASSERT_EQ(stat(home.path().c_str(), &about), 0);
        std::string const number = fmt::format("{}:{}", major(about.st_dev), minor(about.st_dev));
        fs::create_directories(system / "sys/dev/block");
        fs::create_directory_symlink(blocks / "dm-0", system / "sys/dev/block" / number);
        fs::create_directories(system / "dev/mapper");
        std::ofstream(system / "dev/dm-0");
        fs::create_symlink("../dm-0", system / "dev/mapper/home");
        fs::create_directories(system / "proc/self");
        std::ofstream(system / "proc/self/mountinfo")
            << "21 1 0:5 / /proc rw - proc proc rw\n22 1 " << number << " / /home rw - btrfs /dev/mapper/home rw\n";

        EXPECT_EQ(platform::is_disk_encrypted(home.path(), system), encrypted);
    }
}
