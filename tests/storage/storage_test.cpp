#include "storage/storage.h"

#include "storage/vaults/isolated_vaults.h"
#include "support/temporary_storage.h"

#include <gtest/gtest.h>
#include <thread>

using namespace vembra;
using namespace vembra::storage;

static Result<int64_t> add_project(Storage& storage, VaultId const& vault, std::string const& name)
{
    return storage.write(vault, [&](Connection& db) {
        return db.run(
            "INSERT INTO projects (id, vault_id, name, created_at) VALUES (?1, ?2, ?1, 1)", name, vault.text());
    });
}

static std::vector<std::string> project_names(Storage& storage, VaultId const& vault)
{
    return storage
        .read(vault,
            [&](Connection& db) -> Result<std::vector<std::string>> {
                std::vector<std::string> names;
                TRY(db.each("SELECT name FROM projects ORDER BY name",
                    [&](Row const& row) { names.emplace_back(row.text(0)); }));
                return names;
            })
        .value();
}

TEST(Storage, opens_again_with_what_was_written_and_sealed)
{
    test::TemporaryStorage storage;
    VaultId const vault;
    std::string const sealed = storage->cipher(vault).value().seal("row", "a plan").value();
    ASSERT_TRUE(add_project(*storage, vault, "lighthouse"));
    storage.reopen();
    EXPECT_EQ(project_names(*storage, vault), std::vector<std::string> {"lighthouse"});
    EXPECT_EQ(storage->cipher(vault).value().open("row", sealed).value(), "a plan");
}

TEST(Storage, organisation_and_space_vaults_live_in_files_of_their_own)
{
    test::TemporaryStorage storage;
    VaultId const organisation("org:acme"), space("space:team/1");
    EXPECT_TRUE(project_names(*storage, organisation).empty());
    ASSERT_TRUE(add_project(*storage, organisation, "mast"));
    ASSERT_TRUE(add_project(*storage, space, "keel"));
    storage.reopen();
    EXPECT_EQ(project_names(*storage, organisation), std::vector<std::string> {"mast"});
    EXPECT_EQ(project_names(*storage, space), std::vector<std::string> {"keel"});
    EXPECT_TRUE(project_names(*storage, VaultId()).empty());
    EXPECT_EQ(storage->list_vault_ids().value(), (std::vector {VaultId(), organisation, space}));
    EXPECT_TRUE(std::filesystem::exists(storage.database_path().parent_path() / "vaults" / "org_acme.db"));
}

TEST(Storage, a_lost_system_database_is_not_replaced_while_vaults_need_its_keys)
{
    test::TemporaryStorage storage;
    std::string const sealed = storage->cipher(VaultId()).value().seal("row", "a plan").value();
    std::filesystem::path const elsewhere = storage.home() / "elsewhere.db";
    storage.close();
    std::filesystem::rename(storage.database_path(), elsewhere);
    EXPECT_EQ(Storage::open({.database = storage.database_path()}).error().code, ErrorCode::Unreadable);
    std::filesystem::rename(elsewhere, storage.database_path());
    storage.reopen();
    EXPECT_EQ(storage->cipher(VaultId()).value().open("row", sealed).value(), "a plan");
}

TEST(Storage, serves_more_vaults_than_can_be_open_at_once)
{
    test::TemporaryStorage storage;
    constexpr size_t COUNT = 80;
    auto const vault = [](size_t i) { return VaultId("org:" + std::to_string(i)); };
    for (size_t i = 0; i < COUNT; ++i)
        ASSERT_TRUE(add_project(*storage, vault(i), std::to_string(i)));
    EXPECT_EQ(storage->list_vault_ids().value().size(), COUNT + 1);
    EXPECT_LT(storage->isolated_vaults().opened().size(), COUNT);
    for (size_t i = 0; i < COUNT; ++i)
        EXPECT_EQ(project_names(*storage, vault(i)), std::vector {std::to_string(i)});
}

TEST(Storage, upkeep_goes_on_after_a_step_that_fails)
{
    std::vector<std::string> served;
    UpkeepStep const broken {"Broken step", [](Storage&) -> Result<void> { return fail("on purpose"); }};
    UpkeepStep const each_vault {"Visit of the vaults", [&](Storage& storage) {
                                     return storage.write_each_vault([&](VaultId const& vault, Connection&) {
                                         served.push_back(vault.text());
                                         return Result<void>();
                                     });
                                 }};
    test::TemporaryStorage storage(StorageOptions {.upkeep = {broken, each_vault}});
    ASSERT_TRUE(add_project(*storage, VaultId("org:acme"), "mast"));
    storage.reopen();
    EXPECT_EQ(served, (std::vector<std::string> {"personal", "personal", "org:acme"}));
}

TEST(Storage, a_write_inside_a_write_is_part_of_it)
{
    test::TemporaryStorage storage;
    VaultId const vault;
    auto const failed = storage->write(vault, [&](Connection&) -> Result<void> {
        TRY(add_project(*storage, vault, "inner"));
        return fail("on purpose");
    });
    EXPECT_FALSE(failed);
    ASSERT_TRUE(storage->write(vault, [&](Connection&) { return add_project(*storage, vault, "kept"); }));
    EXPECT_EQ(project_names(*storage, vault), std::vector<std::string> {"kept"});
}

TEST(Storage, threads_that_make_the_same_vault_share_it)
{
    test::TemporaryStorage storage;
    VaultId const vault("org:acme");
    {
        std::vector<std::jthread> threads;
        for (int i = 0; i < 8; ++i)
            threads.emplace_back([&, i] { EXPECT_TRUE(add_project(*storage, vault, std::to_string(i))); });
    }
    storage.reopen();
    EXPECT_EQ(project_names(*storage, vault).size(), 8u);
}
