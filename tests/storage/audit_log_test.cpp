#include "storage/program/audit_log.h"

#include "crypto/aead.h"
#include "records/record.h"
#include "storage/program/settings.h"
#include "storage/vaults/audit_keys.h"
#include "storage/vaults/vault_keys.h"
#include "support/temporary_storage.h"

#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::storage;

class AuditLogTest : public testing::Test {
protected:
    AuditChainVerification verify()
    {
        SecretBytes const key = storage->audit_key(vault).value();
        return verify_audit_chain(
            key, storage->read(vault, [&](Connection& db) { return read_audit_chain(db, vault); }).value());
    }
    void change(char const* sql)
    {
        ASSERT_TRUE(storage->write(vault, [&](Connection& db) { return db.execute(sql); }));
    }

    test::TemporaryStorage storage;
    VaultId vault {"org:acme"};
};

TEST_F(AuditLogTest, the_chain_notices_a_changed_removed_or_foreign_row)
{
    EXPECT_EQ(verify().head_hash, std::string(64, '0'));
    ASSERT_TRUE(ensure_vault_audit_genesis(*storage, vault));
    ASSERT_TRUE(ensure_vault_audit_genesis(*storage, vault));
    ASSERT_TRUE(append_audit_event(*storage, vault, "DATA_EXPORTED", "one"));
    storage.reopen();
    AuditEntry const last = append_audit_event(*storage, vault, "DATA_EXPORTED", "two").value();
    EXPECT_EQ(last.seq, 3);
    EXPECT_EQ(verify().head_hash, last.entry_hash);
    EXPECT_TRUE(verify().valid);

    struct Case {
        char const* change;
        char const* undo;
        int64_t broken_at;
        uint64_t checked;
    };
    Case const cases[] = {
        {"UPDATE compliance_audit_log SET summary = 'One' WHERE seq = 2",
            "UPDATE compliance_audit_log SET summary = 'one' WHERE seq = 2", 2, 1},
        {"UPDATE compliance_audit_log SET seq = 4 WHERE seq = 3",
            "UPDATE compliance_audit_log SET seq = 3 WHERE seq = 4", 4, 2},
        {"UPDATE compliance_audit_log SET entry_hash = upper(entry_hash) WHERE seq = 1",
            "UPDATE compliance_audit_log SET entry_hash = lower(entry_hash) WHERE seq = 1", 1, 0},
    };
    for (Case const& example : cases) {
        change(example.change);
        EXPECT_FALSE(verify().valid) << example.change;
        EXPECT_EQ(verify().broken_at_seq, example.broken_at) << example.change;
        EXPECT_EQ(verify().checked_entries, example.checked) << example.change;
        change(example.undo);
        ASSERT_TRUE(verify().valid);
    }
    vault = VaultId("notes");
    ASSERT_TRUE(append_audit_event(*storage, vault, "DATA_EXPORTED", "elsewhere"));
    EXPECT_TRUE(verify().valid);
    change("UPDATE compliance_audit_log SET vault_id = 'letters' WHERE vault_id = 'notes'");
    vault = VaultId("letters");
    EXPECT_EQ(verify().broken_at_seq, 1);
}

TEST_F(AuditLogTest, questions_and_names_are_taken_out_and_the_chain_holds)
{
    for (char const* summary : {"tool=search query='tax return'", "no question", "Query = \"the will\" limit=5",
             "3 words from document 'Ann's will' (id: d1)", "asked=\"the will's date\" refused=\"No 'will'\" bytes=5"})
        ASSERT_TRUE(append_audit_event(*storage, vault, "MCP_TOOL_INVOKED", summary));
    change("UPDATE compliance_audit_log SET timestamp_ms = seq * 10"); // and so the chain no longer holds
    SecretBytes const key = storage->audit_key(vault).value();
    auto scrub = [&](std::optional<int64_t> from, std::optional<int64_t> until) {
        return storage
            ->write(vault, [&](Connection& db) { return scrub_audit_log_queries(db, key, vault, from, until); })
            .value();
    };
    EXPECT_EQ(scrub(11, 30), 0u);
    EXPECT_FALSE(verify().valid);
    EXPECT_EQ(scrub(30, std::nullopt), 3u);
    EXPECT_TRUE(verify().valid);
    EXPECT_EQ(scrub(std::nullopt, std::nullopt), 1u);
    auto const chain = storage->read(vault, [&](Connection& db) { return read_audit_chain(db, vault); }).value();
    EXPECT_EQ(chain[0].summary, "tool=search query='[REDACTED]'");
    EXPECT_EQ(chain[2].summary, "query='[REDACTED]' limit=5");
    EXPECT_EQ(chain[3].summary, "3 words from document '[REDACTED]' (id: d1)");
    EXPECT_EQ(chain[4].summary, "asked='[REDACTED]' refused='[REDACTED]' bytes=5");
}

TEST_F(AuditLogTest, a_key_that_cannot_be_opened_is_never_replaced)
{
    ASSERT_TRUE(append_audit_event(*storage, vault, "DATA_EXPORTED", "one"));
    ASSERT_TRUE(storage->write_system([](Connection& db) {
        return db.execute("UPDATE daemon_kv_settings SET setting_value = 'dpapi:v1:00' WHERE setting_key = "
                          "'audit_mac_key:org:acme'");
    }));
    storage.reopen();
    EXPECT_EQ(append_audit_event(*storage, vault, "DATA_EXPORTED", "two").error().code, ErrorCode::Unreadable);
}

TEST_F(AuditLogTest, a_key_sealed_by_an_earlier_version_opens_with_either_vaults_key)
{
    SecretBytes const key = SecretBytes::random(32);
    ASSERT_TRUE(append_audit_event(*storage, vault, "DATA_EXPORTED", "one"));
    for (VaultId const& owner : {vault, VaultId::personal()}) {
        SecretBytes const vault_key = storage->keys().of(owner).value();
        Bytes const frame =
            crypto::aead_seal_with_aad(vault_key.view(), key.view(), bytes_of("audit_mac_key:org:acme")).value();
        ASSERT_TRUE(set_setting(*storage, "audit_mac_key:org:acme", "vault_dek:v1:" + hex_encode(frame)));
        storage.reopen();
        EXPECT_EQ(storage->audit_key(vault).value(), key) << owner.text();
        ASSERT_TRUE(storage->audit_keys().free_from_vault_keys());
        EXPECT_TRUE(get_setting(*storage, "audit_mac_key:org:acme").value()->starts_with("dpapi:v1:"));
        storage.reopen();
        EXPECT_EQ(storage->audit_key(vault).value(), key) << owner.text();
    }
}
