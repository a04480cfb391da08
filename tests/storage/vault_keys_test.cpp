#include "storage/vaults/vault_keys.h"

#include "crypto/labels.h"
#include "platform/secret_protector.h"
#include "storage/erasure/purge.h"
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

namespace {
constexpr char PASSPHRASE[] = "Ein F\xc3\xa4hrschiff, 4 Kais "; // with the blank
constexpr char LATER[] = "four ferries at the pier";

Result<std::string> stored_key(storage::Storage& storage)
{
    return storage.read_system(
        [](Connection& db) { return db.one<std::string>("SELECT dek_wrapped_hex FROM vault_profiles"); });
}
} // namespace

// Made by another implementation of the same algorithms. With other costs nobody's memory would open any more.
TEST(VaultKeys, a_key_that_lies_under_a_passphrase_is_opened_in_its_place_only)
{
    test::TemporaryStorage storage;
    ASSERT_TRUE(storage->keys().of_or_new(VaultId("space:team")));
    storage->keys().forget_all();
    ASSERT_TRUE(storage->write_system([](Connection& db) {
        return db.execute(R"(UPDATE vault_profiles SET dek_wrapped_hex = 'PASSPHRASE_LOCKED';
            INSERT INTO wrapped_vault_keys SELECT vault_id, '', '000102030405060708090a0b0c0d0e0f',
                '000102030405060708090a0b0c0d0e0f1011121314151617', 'b3f704f642319910dcaed3df6d5607eef8026195b9a1b3f1'
                || '203fc51be91e8cbf6f18a1a0c1f2b35f30a1e54738223b60', 1, 1, 1, 0 FROM vault_profiles)");
    }));
    EXPECT_EQ(storage->keys().open_with_passphrase(VaultId("space:team"), PASSPHRASE).error().code, ErrorCode::Invalid);
    ASSERT_TRUE(storage->keys().open_with_passphrase(VaultId(), PASSPHRASE));
    EXPECT_EQ(hex_encode(storage->keys().of(VaultId()).value().view()),
        "a0a1a2a3a4a5a6a7a8a9aaabacadaeafb0b1b2b3b4b5b6b7b8b9babbbcbdbebf");
}

TEST(VaultKeys, only_the_newest_passphrase_opens_the_key_after_a_restart)
{
    test::TemporaryStorage storage;
    std::string const sealed = storage->cipher(VaultId()).value().seal("row", "plan").value();
    std::string const before = stored_key(*storage).value();
    EXPECT_FALSE(storage->keys().open_with_passphrase(VaultId(), PASSPHRASE));
    EXPECT_FALSE(storage->keys().put_under_passphrase(VaultId(), "too short"));
    EXPECT_EQ(stored_key(*storage).value(), before);

    ASSERT_TRUE(storage->keys().put_under_passphrase(VaultId(), PASSPHRASE));
    ASSERT_TRUE(storage->keys().put_under_passphrase(VaultId(), LATER));
    EXPECT_EQ(stored_key(*storage).value(), "PASSPHRASE_LOCKED");
    EXPECT_TRUE(storage->cipher(VaultId()));
    storage.reopen();

    VaultKeys& keys = storage->keys();
    EXPECT_EQ(keys.put_under_passphrase(VaultId(), PASSPHRASE).error().code, ErrorCode::Locked);
    EXPECT_EQ(keys.open_with_passphrase(VaultId(), PASSPHRASE).error().code, ErrorCode::Invalid);
    EXPECT_EQ(storage->cipher(VaultId()).error().code, ErrorCode::Locked);
    ASSERT_TRUE(keys.open_with_passphrase(VaultId(), LATER));
    EXPECT_EQ(storage->cipher(VaultId()).value().open("row", sealed).value(), "plan");
}

// It would take the place of the only one that opens what was stored since.
TEST(VaultKeys, a_key_that_another_program_has_replaced_is_never_put_under_a_passphrase)
{
    test::TemporaryStorage storage;
    auto const other_program = Storage::open({.database = storage.database_path()}).value();
    SecretBytes const former = other_program->keys().of(VaultId()).value();
    ASSERT_TRUE(crypto_shred(*storage, VaultId()));
    ASSERT_TRUE(storage->keys().put_under_passphrase(VaultId(), PASSPHRASE));
    EXPECT_EQ(other_program->keys().put_under_passphrase(VaultId(), LATER).error().code, ErrorCode::Locked);
    uint64_t const now = storage->keys().times_forgotten();
    EXPECT_EQ(storage->keys().remember_if_right(VaultId(), former.copy(), now).error().code, ErrorCode::Locked);
    storage.reopen();
    EXPECT_TRUE(storage->keys().open_with_passphrase(VaultId(), PASSPHRASE));
}

TEST(VaultKeys, a_key_stays_as_it_is_when_it_can_only_half_be_put_under_a_passphrase)
{
    test::TemporaryStorage storage;
    ASSERT_TRUE(storage->write_system([](Connection& db) {
        return db.execute("CREATE TRIGGER full BEFORE UPDATE ON vault_profiles BEGIN SELECT RAISE(FAIL, 'no'); END");
    }));
    std::string const before = stored_key(*storage).value();
    EXPECT_FALSE(storage->keys().put_under_passphrase(VaultId(), PASSPHRASE));
    storage.reopen();
    EXPECT_EQ(stored_key(*storage).value(), before);
    EXPECT_FALSE(storage->keys().open_with_passphrase(VaultId(), PASSPHRASE));
    EXPECT_TRUE(storage->cipher(VaultId()));
}

TEST(VaultKeys, older_vaults_share_the_personal_key_but_isolated_ones_never_do)
{
    test::TemporaryStorage storage;
    SecretBytes const personal = storage->cipher(VaultId()).value().key().copy();
    EXPECT_EQ(storage->cipher(VaultId("notes")).value().key(), personal);
    EXPECT_EQ(storage->keys().of(VaultId("notes")).error().code, ErrorCode::NoRow);
    EXPECT_EQ(storage->keys().of(VaultId("org:acme")).error().code, ErrorCode::NoRow);
}

TEST(VaultKeyRing, has_no_key_once_it_was_locked)
{
    SecretBytes const key = SecretBytes::random(32);
    VaultKeyRing ring(key.copy(), 0);
    EXPECT_EQ(ring.generation(), 1u);
    EXPECT_EQ(ring.get_dek().value(), key);
    EXPECT_TRUE(ring.lock());
    EXPECT_FALSE(ring.lock());
    EXPECT_EQ(ring.get_dek().error().code, ErrorCode::Locked);
    EXPECT_EQ(VaultKeyRing(std::nullopt, 3).get_dek().error().code, ErrorCode::Locked);
}
