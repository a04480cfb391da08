#include "storage/vaults/vault_profiles.h"

#include "storage/vaults/vault_keys.h"
#include "support/temporary_storage.h"

#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::storage;
using records::VaultProfile;

TEST(VaultProfiles, a_vault_made_again_keeps_its_key_and_its_age)
{
    test::TemporaryStorage storage;
    VaultId const vault("space:mast");
    SecretBytes const key = SecretBytes::random(32);
    VaultProfile profile {.vault_id = " space:mast ",
        .display_name = "Mast",
        .kind = records::VaultKind::Organization,
        .compliance_mode = ComplianceMode::GdprStrict,
        .retention_days = 365,
        .allow_cloud_llm = false,
        .sync_provider = "enterpriseMesh",
        .key_generation = 3,
        .created_at_ms = INT64_MAX - 1,
        .updated_at_ms = 5};
    ASSERT_TRUE(upsert_vault_profile(*storage, profile, key.copy()));
    profile.vault_id = "space:mast";
    EXPECT_EQ(get_vault_profile(*storage, vault).value(), profile);
    EXPECT_EQ(records::serialize(profile),
        R"({"vaultId":"space:mast","displayName":"Mast","kind":"organization","complianceMode":"gdprStrict",)"
        R"("retentionDays":365,"allowCloudLlm":false,"syncProvider":"enterpriseMesh","keyGeneration":3,)"
        R"("createdAtMs":9223372036854775806,"updatedAtMs":5})");

    VaultProfile again = profile;
    again.display_name = "Main mast";
    again.key_generation = 1;
    again.created_at_ms = again.updated_at_ms = 9;
    ASSERT_TRUE(upsert_vault_profile(*storage, again));
    storage.reopen();
    again.key_generation = 3;
    again.created_at_ms = profile.created_at_ms;
    EXPECT_EQ(list_vault_profiles(*storage).value().back(), again);
    EXPECT_EQ(storage->keys().of(vault).value(), key);
    EXPECT_EQ(storage->list_vault_ids().value(), (std::vector {VaultId(), vault}));
}

TEST(VaultProfiles, rows_of_other_versions_are_read_leniently)
{
    test::TemporaryStorage storage;
    ASSERT_TRUE(storage->write_system([](Connection& db) {
        return db.execute("UPDATE vault_profiles SET vault_kind = ' Enterprise ', compliance_mode = 'HIPAA', "
                          "retention_days = -5, key_generation = 0");
    }));
    VaultProfile const profile = get_vault_profile(*storage, VaultId()).value();
    EXPECT_EQ(profile.kind, records::VaultKind::Organization);
    EXPECT_EQ(profile.compliance_mode, ComplianceMode::HipaaStrict);
    EXPECT_EQ(profile.retention_days, 0u);
    EXPECT_EQ(profile.key_generation, 1u);
    EXPECT_EQ(get_vault_profile(*storage, VaultId("notes")).error().code, ErrorCode::NoRow);
}

TEST(VaultProfiles, an_older_vault_in_the_personal_database_stays_readable_when_it_gets_a_profile)
{
    test::TemporaryStorage storage;
    VaultId const vault("notes");
    std::string const sealed = storage->cipher(vault).value().seal("row", "plan").value();
    ASSERT_TRUE(upsert_vault_profile(*storage, {.vault_id = "notes"}, SecretBytes::random(32)));
    EXPECT_EQ(storage->cipher(vault).value().open("row", sealed).value(), "plan");
}
