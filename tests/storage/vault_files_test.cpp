#include "storage/databases/vault_files.h"

#include "support/temporary_storage.h"

#include <fstream>
#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::storage;
namespace fs = std::filesystem;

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

TEST(VaultFiles, are_for_their_owner_only)
{
    test::TemporaryStorage storage;
    fs::path const data = storage.database_path().parent_path();
    auto const open_to_others = [&] {
        std::vector<std::string> found;
        for (fs::directory_entry const& entry : fs::recursive_directory_iterator(data)) {
            if ((entry.status().permissions() & (fs::perms::group_all | fs::perms::others_all)) != fs::perms::none)
                found.push_back(entry.path().filename());
        }
        return found;
    };
    ASSERT_TRUE(storage->sync_system());
    EXPECT_EQ(open_to_others(), std::vector<std::string>());

    storage.close();
    for (fs::path const& path :
        {storage.database_path(), vaults_folder(storage.database_path())}) // of earlier versions
        fs::permissions(path, fs::perms(0755));
    storage.reopen();
    EXPECT_EQ(open_to_others(), std::vector<std::string>());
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
