#include "platform/file_watch.h"

#include "platform/files.h"
#include "support/temporary_home.h"

#include <gtest/gtest.h>
#include <semaphore>
#include <sys/resource.h>
#include <vector>

using namespace vembra;

// Whether the system tells of them, or refuses to because too much is watched already.
TEST(FileWatch, hears_of_every_change)
{
    test::TemporaryHome home;
    rlimit usual {};
    ASSERT_EQ(::getrlimit(RLIMIT_NOFILE, &usual), 0);
    std::vector<rlimit> limits {usual};
#ifndef __SANITIZE_ADDRESS__ // which needs a file of its own now and then
    limits.push_back({0, usual.rlim_max});
#endif
    for (rlimit const& allowed : limits) {
        std::filesystem::path const file = home.path() / "token";
        std::counting_semaphore<> changes(0);
        ASSERT_EQ(::setrlimit(RLIMIT_NOFILE, &allowed), 0);
        platform::FileWatch const watch(file, [&] { changes.release(); });
        ASSERT_EQ(::setrlimit(RLIMIT_NOFILE, &usual), 0);
        EXPECT_TRUE(changes.try_acquire());
        std::function<void()> const makes[] = {
            [&] { EXPECT_TRUE(platform::replace_file(file, bytes_of("a"))); },
            [&] { std::filesystem::permissions(file, std::filesystem::perms::owner_read); },
            [&] { std::filesystem::remove(file); },
        };
        for (auto const& change : makes) {
            while (changes.try_acquire()) { }
            change();
            EXPECT_TRUE(changes.try_acquire_for(std::chrono::seconds(10))) << &change - makes;
        }
    }
}
