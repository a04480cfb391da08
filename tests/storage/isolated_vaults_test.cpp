#include "storage/vaults/isolated_vaults.h"

#include "storage/documents/embeddings.h"
#include "storage/program/enterprise_state.h"
#include "storage/search/vector_search.h"
#include "storage/vaults/organisation_leases.h"
#include "support/temporary_storage.h"

#include <future>
#include <gtest/gtest.h>
#include <map>

using namespace vembra;
using namespace vembra::storage;

namespace {

// An organisation whose leases the test decides.
class Leases : public OrganisationLeases {
public:
    Result<void> resolve_org_db_key(Storage&, std::string_view, int64_t, uint64_t) override
    {
        if (expired)
            return fail(ErrorCode::Locked, "the lease ran out");
        resolved = true;
        return {};
    }
    std::optional<SecretBytes> held_organisation_key(std::string_view) override
    {
        return organisation_key.empty() || !resolved ? std::nullopt : std::optional(organisation_key.copy());
    }
    std::optional<SpaceKey> held_space_key(std::string_view space) override
    {
        auto const found = space_keys.find(std::string(space));
        if (found == space_keys.end())
            return std::nullopt;
        return SpaceKey {found->second.key.copy(), found->second.expires_at_unix};
    }
    void forget_space_key(std::string_view space) override { space_keys.erase(std::string(space)); }
    std::optional<SecretBytes> stored_organisation_key(Storage&, std::string_view) override { return std::nullopt; }

    bool expired = false;
    bool resolved = false; // a program that has just started holds no key yet
    SecretBytes organisation_key;
    std::map<std::string, SpaceKey> space_keys;
};

class IsolatedVault : public testing::Test {
protected:
    void enterprise(std::string const& changes)
    {
        ASSERT_TRUE(storage->write_system([&](Connection& system) -> Result<void> {
            TRY(ensure_local_enterprise_state_table(system));
            TRY(system.execute("INSERT OR IGNORE INTO local_enterprise_state (tenant_id) VALUES ('acme')"));
            return system.execute(changes);
        }));
    }
    Result<int64_t> add_note(VaultId const& vault)
    {
        return storage->write(vault, [](Connection& db) {
            return db.run("INSERT INTO decisions_and_notes (id, created_at) VALUES (lower(hex(randomblob(8))), 1)");
        });
    }
    Result<int> notes(VaultId const& vault)
    {
        return storage->read(
            vault, [](Connection& db) { return db.one<int>("SELECT count(*) FROM decisions_and_notes"); });
    }

    std::shared_ptr<Leases> leases = std::make_shared<Leases>();
    test::TemporaryStorage storage {StorageOptions {.leases = leases}};
    VaultId const vault {"org:acme"};
    std::filesystem::path const file = storage.database_path().parent_path() / "vaults" / "org_acme.db";
};

} // namespace

TEST_F(IsolatedVault, is_closed_while_its_organisation_says_so)
{
    ASSERT_TRUE(add_note(vault));
    struct {
        char const* change;
        bool open;
    } const cases[] = {
        {"UPDATE local_enterprise_state SET read_access_locked = 1", false},
        {"UPDATE local_enterprise_state SET read_access_locked = 0, pending_shred_command_id = 'c'", false},
        {"UPDATE local_enterprise_state SET pending_shred_command_id = NULL", true},
        {"INSERT INTO local_enterprise_state (tenant_id, read_access_locked) VALUES ('other', 1)", true},
    };
    vector::IndexKey const index {vault, "model", 384};
    storage->vector_indexes().put(index, {}, storage->vector_indexes().invalidations());
    for (auto const& [change, open] : cases) {
        enterprise(change);
        EXPECT_EQ(notes(vault).has_value(), open) << change;
        EXPECT_EQ(storage->list_vault_ids().value().size(), open ? 2 : 1) << change;
    }
    EXPECT_FALSE(storage->vector_indexes().find(index));
    EXPECT_TRUE(storage->isolated_vaults().open(vault, Missing::LeaveMissing, Gates::Bypass)) << "for an export";
}

TEST_F(IsolatedVault, is_closed_while_nobody_can_tell_what_its_organisation_says)
{
    ASSERT_TRUE(add_note(vault));
    enterprise("ALTER TABLE local_enterprise_state RENAME COLUMN read_access_locked TO lost");
    EXPECT_EQ(notes(vault).error().code, ErrorCode::Database);
}

TEST_F(IsolatedVault, keeps_nothing_on_the_disk_when_its_organisation_forbids_it)
{
    enterprise(
        "UPDATE local_enterprise_state SET byod_policy_mode = ' Zero_Disk_BYOD ', control_plane_url = 'https://a'");
    EXPECT_EQ(notes(vault).value(), 0);
    ASSERT_TRUE(add_note(vault));
    EXPECT_EQ(notes(vault).value(), 1);
    std::future<int> seen_by_others;
    EXPECT_FALSE(storage->write(vault, [&](Connection&) -> Result<void> {
        TRY(add_note(vault));
        EXPECT_EQ(notes(vault).value(), 2);
        seen_by_others = std::async(std::launch::async, [&] { return notes(vault).value(); });
        seen_by_others.wait_for(std::chrono::milliseconds(20));
        return fail("on purpose");
    }));
    EXPECT_EQ(seen_by_others.get(), 1);
    EXPECT_FALSE(std::filesystem::exists(file));
    storage->isolated_vaults().forget_vault(vault);
    EXPECT_EQ(notes(vault).value(), 0);

    // Nor what is made of it: from the first vector on, a team's vault has a graph.
    VaultId const team("space:team");
    vector::Int8Embedding const embedding {{1, 2}, 1};
    Int8EmbeddingRow const row {.target_id = "t", .vault = team, .model_name = "m", .embedding = embedding};
    ASSERT_TRUE(upsert_int8_embeddings(*storage, {&row, 1}));
    EXPECT_EQ(search_vectors_int8(*storage, team, "m", embedding.values, 1)->size(), 1u);
    storage->vector_indexes().wait_until_idle();
    EXPECT_TRUE(storage->vector_indexes().find({team, "m", 2})->index->has_graph());
    EXPECT_FALSE(std::filesystem::exists(file.parent_path() / "spaces"));
}

TEST_F(IsolatedVault, opens_only_while_its_lease_lasts)
{
    enterprise("UPDATE local_enterprise_state SET policy_epoch = 1");
    leases->organisation_key = SecretBytes::random(32);
    ASSERT_TRUE(add_note(vault));
    leases->expired = true;
    EXPECT_EQ(notes(vault).error().message, "the lease ran out");
    leases->expired = false;
    EXPECT_EQ(notes(vault).value(), 1);

    // The file belongs to the lease's key: neither another one nor the vault's own opens it or replaces it.
    storage->isolated_vaults().forget_vault(vault);
    SecretBytes const key = std::exchange(leases->organisation_key, SecretBytes::random(32));
    EXPECT_EQ(notes(vault).error().code, ErrorCode::Unreadable);
    leases->organisation_key = {};
    EXPECT_EQ(add_note(vault).error().code, ErrorCode::Locked);
    leases->organisation_key = key.copy();
    EXPECT_EQ(notes(vault).value(), 1);
}

TEST_F(IsolatedVault, keeps_its_own_key_when_its_organisation_lends_one_later)
{
    ASSERT_TRUE(add_note(vault));
    enterprise("UPDATE local_enterprise_state SET policy_epoch = 1");
    leases->organisation_key = SecretBytes::random(32);
    storage->isolated_vaults().forget_vault(vault);
    EXPECT_EQ(notes(vault).value(), 1);
}

TEST_F(IsolatedVault, seals_its_texts_with_the_lent_key_and_never_stores_it)
{
    enterprise("UPDATE local_enterprise_state SET policy_epoch = 1");
    leases->organisation_key = SecretBytes::random(32);
    auto const seal = [](Connection&, ColumnCipher const& cipher) { return cipher.seal("row", "plan"); };
    std::string const sealed = storage->write(vault, seal).value();
    EXPECT_EQ(storage->cipher(vault).value().open("row", sealed).value(), "plan");
    leases->organisation_key = {};
    EXPECT_EQ(storage->cipher(vault).error().code, ErrorCode::Locked);
}

TEST_F(IsolatedVault, of_a_space_closes_when_its_key_expires)
{
    enterprise("UPDATE local_enterprise_state SET policy_epoch = 1");
    VaultId const space("space:mast");
    leases->space_keys["mast"] = {SecretBytes::random(32), INT64_MAX};
    ASSERT_TRUE(add_note(space));
    leases->space_keys["mast"].expires_at_unix = 1;
    EXPECT_EQ(notes(space).error().code, ErrorCode::Locked);
    EXPECT_EQ(notes(space).error().code, ErrorCode::Locked); // and not as a vault that nobody lends a key
}

TEST_F(IsolatedVault, moves_from_where_earlier_versions_kept_it)
{
    VaultId const space("space:mast");
    ASSERT_TRUE(add_note(space));
    storage->isolated_vaults().forget_vault(space);
    std::filesystem::path const vaults = file.parent_path();
    std::filesystem::rename(vaults / "spaces" / "mast.db", vaults / "space_mast.db");
    EXPECT_EQ(notes(space).value(), 0);
    ASSERT_TRUE(add_note(space));
    EXPECT_EQ(notes(space).value(), 2);
}
