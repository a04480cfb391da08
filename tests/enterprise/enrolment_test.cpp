#include "enterprise/device/enrolment.h"

#include "support/temporary_home.h"

#include <fstream>
#include <gtest/gtest.h>
#include <unistd.h>

using namespace vembra;
using namespace vembra::enterprise;

TEST(Management, counts_only_when_its_user_cant_have_written_it)
{
    if (getuid() != 0)
        GTEST_SKIP() << "only the administrator can play the device management";
    test::TemporaryHome const home;
    std::filesystem::path const file = home.path() / "organisation.json";
    EXPECT_FALSE(find_enrollment(file).value());
    EXPECT_FALSE(is_managed_device(file));

    std::ofstream(file) << R"({"controlPlaneUrl": " https://control.example.org ", "orgEnrollToken": "t"})";
    using std::filesystem::perms;
    for (perms const writable : {perms::none, perms::group_write, perms::others_write}) {
        std::filesystem::permissions(file, perms::owner_read | writable);
        auto const found = find_enrollment(file);
        EXPECT_EQ(is_managed_device(file), writable == perms::none);
        ASSERT_EQ(found.has_value(), writable == perms::none);
        if (found) {
            EXPECT_EQ((*found)->control_plane_url, "https://control.example.org");
            EXPECT_TRUE((*found)->device_managed);
        }
    }
}

TEST(Management, isnt_what_the_environment_of_the_program_says)
{
    test::TemporaryHome const home;
    setenv("VEMBRA_MDM_CONTROL_PLANE_URL", "https://control.example.org", true);
    EXPECT_FALSE(find_enrollment(home.path() / "none").value()) << "without a token";
    setenv("VEMBRA_MDM_ORG_ENROLL_TOKEN", "t", true);
    EXPECT_FALSE(find_enrollment(home.path() / "none").value()->device_managed);
    unsetenv("VEMBRA_MDM_CONTROL_PLANE_URL");
    unsetenv("VEMBRA_MDM_ORG_ENROLL_TOKEN");
}
