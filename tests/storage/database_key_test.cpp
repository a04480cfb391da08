#include "storage/databases/database_key.h"

#include "platform/files.h"
#include "platform/secret_protector.h"
#include "support/temporary_home.h"

#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::storage;

TEST(DatabaseKey, is_made_only_for_a_database_that_needs_none_yet)
{
    test::TemporaryHome home;
    auto const protector = platform::user_secret_protector();
    std::filesystem::path const database = home.path() / "a.db", key_file = home.path() / "a.db.key";
    auto const key = [&] { return load_or_protect_sqlcipher_key(database, *protector); };

    SecretBytes const first = key().value();
    EXPECT_EQ(key().value(), first);

    ASSERT_TRUE(platform::replace_file(key_file, {}));
    SecretBytes const second = key().value();
    EXPECT_NE(second, first);

    ASSERT_TRUE(platform::replace_file(database, bytes_of("encrypted pages")));
    EXPECT_EQ(key().value(), second);
    ASSERT_TRUE(platform::replace_file(key_file, bytes_of("damaged")));
    EXPECT_EQ(key().error().code, ErrorCode::Unreadable);
    std::filesystem::remove(key_file);
    EXPECT_EQ(key().error().code, ErrorCode::Unreadable);
    EXPECT_FALSE(std::filesystem::exists(key_file));

    using namespace std::string_view_literals;
    ASSERT_TRUE(platform::replace_file(database, bytes_of("SQLite format 3\0pages of a version without keys"sv)));
    EXPECT_TRUE(key());
}
