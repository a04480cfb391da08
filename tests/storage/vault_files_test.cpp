#include "storage/databases/vault_files.h"

#include "support/temporary_home.h"

#include <fstream>
#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::storage;

TEST(VaultFiles, names_keep_different_vaults_apart)
{
    std::string const long_name(48, 'a');
    struct {
        std::string vault;
        std::string file;
    } const cases[] = {
        {" org:acme ", "org_acme.db"},
        {"org:", "org_default_af1349b9.db"}, // the hash of nothing
        {"space:team-1", "spaces/team-1.db"},
        {"space:a/b", "spaces/a_b_0da3cfa5.db"},
        {"org:" + long_name, "org_" + long_name + ".db"},
    };
    for (auto const& [vault, file] : cases)
        EXPECT_EQ(isolated_vault_file_name(VaultId(vault)), file);
    EXPECT_NE(isolated_vault_file_name(VaultId("org:caf\u00e9")), isolated_vault_file_name(VaultId("org:caf_")));
    EXPECT_NE(isolated_vault_file_name(VaultId("org:" + long_name + "b")),
        isolated_vault_file_name(VaultId("org:" + long_name + "c")));
    EXPECT_EQ(isolated_vault_file_name(VaultId("Org:acme")), std::nullopt);
}

TEST(VaultFiles, everything_lies_beside_the_system_database)
{
    EXPECT_EQ(vaults_folder("/data/vembra_workstream.db"), "/data/vaults");
    EXPECT_EQ(vaults_folder("/data/other.db"), "/data/other.vaults");
    EXPECT_EQ(vaults_folder("other.db"), "./other.vaults");
    EXPECT_EQ(vector_cache_folder("/data/other.db"), "/data/hnsw_cache");
    EXPECT_EQ(vector_cache_folder("other.db"), std::nullopt);
    EXPECT_EQ(database_key_file_path("/data/a.db"), "/data/a.db.key");
}

TEST(VaultFiles, a_database_is_deleted_with_what_lies_beside_it)
{
    test::TemporaryHome home;
    std::filesystem::path const kept = home.path() / "a.db-kept";
    for (char const* name : {"a.db", "a.db-wal", "a.db-kept"})
        std::ofstream(home.path() / name) << "text";
    std::filesystem::create_symlink(kept, home.path() / "a.db-journal"); // what a link leads to is somebody else's
    secure_delete_database_files(home.path() / "a.db");
    EXPECT_FALSE(std::filesystem::exists(home.path() / "a.db"));
    EXPECT_FALSE(std::filesystem::exists(home.path() / "a.db-wal"));
    EXPECT_EQ(std::filesystem::file_size(kept), 4u);
}
