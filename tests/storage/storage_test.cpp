#include "storage/storage.h"

#include "storage/documents/documents.h"
#include "storage/vaults/isolated_vaults.h"
#include "support/documents.h"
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

TEST(Storage, a_write_is_stamped_above_what_another_program_has_written)
{
    test::TemporaryStorage storage;
    auto const stamp_of_write = [&] { return storage->write({}, [](Connection& db) { return db.stamp(); }).value(); };
    std::string const first = stamp_of_write();
    std::string const ahead = protocol::format_hlc(uint64_t(now_ms()) + 30'000, 7, "a1b2c3d4");
    auto const other_program = Storage::open({.database = storage.database_path()}).value();
    ASSERT_TRUE(other_program->write({}, [&](Connection& db) {
        return db.run("INSERT INTO chat_threads (id, title, created_at_ms, updated_at_ms, hlc_timestamp) "
                      "VALUES ('t', '', 0, 0, ?1)",
            ahead);
    }));
    std::string const second = stamp_of_write();
    EXPECT_GT(second, ahead);
    EXPECT_GT(stamp_of_write(), second);
    EXPECT_GT(ahead, first);
    EXPECT_FALSE(storage->read({}, [](Connection& db) { return db.stamp(); }));
}

TEST(Storage, a_read_sees_one_moment)
{
    test::TemporaryStorage storage;
    auto const before_and_after = storage->read({}, [&](Connection& db) -> Result<std::pair<int, int>> {
        constexpr char COUNT[] = "SELECT count(*) FROM projects";
        int const before = TRY(db.one<int>(COUNT));
        std::jthread([&] { EXPECT_TRUE(add_project(*storage, {}, "keel")); }).join();
        return std::pair(before, TRY(db.one<int>(COUNT)));
    });
    EXPECT_EQ(before_and_after.value(), std::pair(0, 0));
    EXPECT_EQ(project_names(*storage, {}), std::vector<std::string> {"keel"});
}

TEST(Storage, passages_are_found_when_compacting_gave_them_other_numbers)
{
    test::TemporaryStorage storage;
    ASSERT_TRUE(save_document(
        *storage, test::artifact("doc"), {test::chunk("doc", 0, "apple"), test::chunk("doc", 1, "pear")}));
    ASSERT_TRUE(storage->write({}, [](Connection& db) {
        // The engine keeps the numbers of rows that have an index.
        return db.execute("DROP TRIGGER document_artifacts_renamed; "
                          "CREATE TABLE copied AS SELECT * FROM document_chunks_v2; DROP TABLE document_chunks_v2; "
                          "ALTER TABLE copied RENAME TO document_chunks_v2; "
                          "DELETE FROM document_chunks_fts_v2 WHERE rowid = 1; "
                          "DELETE FROM document_chunks_v2 WHERE rowid = 1");
    }));
    ASSERT_TRUE(storage->compact({}));
    EXPECT_EQ(storage
                  ->read({},
                      [](Connection& db) {
                          return db.one<std::string>("SELECT chunk_id FROM document_chunks_v2 c "
                                                     "JOIN document_chunks_fts_v2 f ON f.rowid = c.rowid "
                                                     "WHERE document_chunks_fts_v2 MATCH 'pear'");
                      })
                  .value(),
        "doc#1");
}

TEST(Storage, locks_taken_out_of_order_end_a_checked_program)
{
#ifdef VEMBRA_CHECK_LOCK_ORDER
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    test::TemporaryStorage storage;
    auto const nothing = [](Connection&) { return Result<void>(); };
    EXPECT_DEATH((void)storage->read({}, [&](Connection&) { return storage->write({}, nothing); }), "out of order");
    EXPECT_DEATH((void)storage->write({}, [&](Connection&) { return storage->read_system(nothing); }), "out of order");
    EXPECT_TRUE(storage->write_system(
        [&](Connection&) { return storage->write({}, [&](Connection&) { return storage->read({}, nothing); }); }));
#else
    GTEST_SKIP() << "Only the sanitizer build checks it.";
#endif
}
