#include "storage/vaults/protected_settings.h"

#include "storage/program/settings.h"
#include "support/temporary_storage.h"

#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::storage;

TEST(ProtectedSettings, lie_sealed_and_open_after_a_restart)
{
    test::TemporaryStorage storage;
    std::string const key = "sync_secret_personal_webdav_password";
    EXPECT_FALSE(unprotect_sync_secret(*storage, VaultId(), "webdav_password").value());
    ASSERT_TRUE(set_protected_setting(*storage, key, bytes_of("pässword")));
    std::string const stored = get_setting(*storage, key).value().value();
    EXPECT_EQ(stored.find(hex_encode(bytes_of("ssword"))), std::string::npos);
    ASSERT_TRUE(set_setting(*storage, key, "dpapi:v1:" + stored));
    storage.reopen();
    EXPECT_EQ(text_of(unprotect_sync_secret(*storage, VaultId(), "webdav_password").value()->view()), "pässword");
    for (char const* damaged : {"no digits", "00"}) {
        ASSERT_TRUE(set_setting(*storage, key, damaged));
        EXPECT_EQ(unprotect_sync_secret(*storage, VaultId(), "webdav_password").error().code, ErrorCode::Unreadable);
    }
}
