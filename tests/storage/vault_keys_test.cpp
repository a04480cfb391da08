#include "storage/vaults/vault_keys.h"

#include "crypto/labels.h"
#include "platform/secret_protector.h"
#include "storage/vaults/vault_key_ring.h"
#include "support/temporary_storage.h"

#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::storage;

TEST(ColumnCipher, a_vaults_text_is_sealed_and_opened_again_only_in_its_place)
{
    test::TemporaryStorage storage;
    std::vector<std::string> sealed;
    std::string const texts[] = {"", "a plan", "enc:v1:how sealed columns begin", "naïve café"};
    VaultId const vault("org:acme");
    auto const seal = [&](std::string const& text) {
        return storage->write(vault, [&](Connection&, ColumnCipher const& cipher) { return cipher.seal("row", text); });
    };
    auto const open_nothing = [](Connection&, ColumnCipher const&) -> Result<int> { return 1; };
    EXPECT_EQ(storage->read(vault, open_nothing).value(), 0);
    for (std::string const& text : texts) {
        sealed.push_back(seal(text).value());
        EXPECT_EQ(sealed.back().size(), 63 + 2 * text.size());
    }
    storage.reopen();

    ColumnCipher const cipher = storage->cipher(VaultId(" org:acme ")).value();
    for (size_t i = 0; i < sealed.size(); ++i) {
        EXPECT_EQ(cipher.open("row", sealed[i]).value(), texts[i]);
        EXPECT_EQ(cipher.seal("row", sealed[i]).value(), sealed[i]);
        EXPECT_FALSE(cipher.open("other row", sealed[i]));
        EXPECT_FALSE(storage->cipher(VaultId()).value().open("row", sealed[i]));
    }
    for (char const* damaged : {"", "a plan", "enc:v1:abc", "enc:v1:00"})
        EXPECT_EQ(cipher.open("row", damaged).error().code, ErrorCode::Unreadable) << damaged;
}

TEST(ColumnCipher, a_name_is_found_whatever_its_case)
{
    test::TemporaryStorage storage;
    ColumnCipher const cipher = storage->cipher(VaultId()).value();
    using namespace crypto::labels;
    std::string const hash = cipher.lookup_hmac(LOOKUP_ENTITY_NAME, "ada lovelace");
    EXPECT_EQ(cipher.lookup_hmac(LOOKUP_ENTITY_NAME, "  Ada LOVELACE\n"), hash);
    EXPECT_NE(cipher.lookup_hmac(LOOKUP_FACT_SUBJECT, "ada lovelace"), hash);
    EXPECT_NE(cipher.lookup_hmac(LOOKUP_ENTITY_NAME, "Ädа"), cipher.lookup_hmac(LOOKUP_ENTITY_NAME, "ädа"));
}

TEST(VaultKeys, a_key_that_cannot_be_opened_is_an_error_and_stays)
{
    test::TemporaryStorage storage;
    VaultId const vault("space:team");
    SecretBytes const key = storage->keys().of_or_new(vault).value();
    auto store = [&](char const* form) {
        storage->keys().forget_all();
        EXPECT_TRUE(storage->write_system([&](Connection& db) {
            return db.run("UPDATE vault_profiles SET dek_wrapped_hex = ?1 WHERE vault_id = 'space:team'", form);
        }));
    };
    struct Case {
        char const* form;
        ErrorCode error;
    };
    Case const cases[] = {
        {"PASSPHRASE_LOCKED", ErrorCode::Locked},
        {"ENTERPRISE_LEASE_BOUND", ErrorCode::Locked},
        {"passphrase_locked", ErrorCode::Unreadable},
        {"", ErrorCode::Unreadable},
        {"0000000000000000000000000000000000000000000000000000000000000000", ErrorCode::Unreadable},
    };
    for (Case const& example : cases) {
        store(example.form);
        EXPECT_EQ(storage->keys().of_or_new(vault).error().code, example.error) << example.form;
        auto const nothing = [](Connection&) { return Result<void>(); };
        EXPECT_EQ(storage->write(vault, nothing).error().code, example.error) << example.form;
    }
    storage->keys().remember(vault, key.copy());
    EXPECT_EQ(storage->cipher(vault).value().key(), key);
}

TEST(VaultKeys, older_vaults_share_the_personal_key_but_isolated_ones_never_do)
{
    test::TemporaryStorage storage;
    SecretBytes const personal = storage->cipher(VaultId()).value().key().copy();
    EXPECT_EQ(storage->cipher(VaultId("notes")).value().key(), personal);
    EXPECT_EQ(storage->keys().of(VaultId("notes")).error().code, ErrorCode::NoRow);
    EXPECT_EQ(storage->keys().of(VaultId("org:acme")).error().code, ErrorCode::NoRow);
}

TEST(VaultKeyRing, has_no_key_while_the_workstation_is_locked)
{
    test::TemporaryHome home;
    SecretBytes const key = SecretBytes::random(32);
    VaultKeyRing ring(key.copy(), 0, platform::user_secret_protector());
    EXPECT_EQ(ring.generation(), 1u);
    Bytes const frame = ring.seal(bytes_of("plan"), {}).value();
    EXPECT_TRUE(ring.lock());
    EXPECT_FALSE(ring.lock());
    EXPECT_EQ(ring.open(frame, {}).error().code, ErrorCode::Locked);
    EXPECT_TRUE(ring.unlock().value());
    EXPECT_EQ(text_of(ring.open(frame, {}).value()), "plan");

    VaultKeyRing empty(std::nullopt, 3, platform::user_secret_protector());
    EXPECT_EQ(empty.seal(bytes_of("plan"), {}).error().code, ErrorCode::Locked);
    EXPECT_EQ(empty.unlock().error().code, ErrorCode::Locked);
}
