#include "enterprise/leaving/remote_shred.h"

#include "auth/accounts.h"
#include "base/text.h"
#include "crypto/hash.h"
#include "crypto/labels.h"
#include "records/record.h"
#include "storage/program/enterprise_access.h"
#include "storage/program/enterprise_state.h"
#include "storage/program/legal_holds.h"
#include "support/temporary_storage.h"

#include <fmt/format.h>
#include <fstream>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::enterprise;
using namespace vembra::protocol;
using namespace vembra::storage;
using testing::HasSubstr;

namespace {

crypto::SigningKey key_of(uint8_t number)
{
    return crypto::SigningKey::from_seed(Bytes(32, number)).value();
}

// A device with a memory of its own, in two organisations that have a team space each.
class RemoteShredding : public testing::Test {
protected:
    RemoteShredding()
    {
        for (char const* vault : {"personal", "org:acme", "space:rockets", "org:globex", "space:a.b"})
            add_note(vault);
        system("INSERT INTO local_enterprise_state (tenant_id, registered_device_uuid) VALUES ('acme', 'uuid_1'); "
               "INSERT INTO local_enterprise_state (tenant_id) VALUES ('globex'); "
               "INSERT INTO local_team_spaces (space_id, tenant_id, slug, display_name, created_at_ms) VALUES "
               "('rockets', 'acme', '', '', 1), ('a.b', 'globex', '', '', 1)");
    }

    void system(std::string const& sql)
    {
        ASSERT_TRUE(storage->write_system([&](Connection& system) -> Result<void> {
            TRY(ensure_local_enterprise_state_table(system));
            return system.execute(sql);
        }));
    }
    void add_note(std::string_view vault)
    {
        ASSERT_TRUE(storage->write(VaultId(vault), [](Connection& db) {
            return db.run("INSERT INTO decisions_and_notes (id, created_at) VALUES (lower(hex(randomblob(8))), 1)");
        }));
    }
    std::string notes(std::string_view vault)
    {
        auto const count = storage->read(VaultId(vault),
            [](Connection& db) { return db.one<std::optional<int>>("SELECT count(*) FROM decisions_and_notes"); });
        return !count ? "closed" : *count ? std::to_string(**count) : "gone";
    }

    // All that an order could change.
    std::string everything()
    {
        std::vector<std::string> files;
        for (auto const& file : std::filesystem::recursive_directory_iterator(vaults))
            files.push_back(file.path().string());
        std::ranges::sort(files);
        std::string found = text::join(files, "\n");
        for (char const* vault : {"personal", "org:acme", "space:rockets", "org:globex", "space:a.b"})
            found += notes(vault);
        EXPECT_TRUE(storage->read_system([&](Connection& system) -> Result<void> {
            std::vector<std::string> tables;
            TRY(system.each("SELECT name FROM sqlite_master WHERE type = 'table' AND name NOT LIKE '%fts%'",
                [&](Row const& row) { tables.emplace_back(row.text(0)); }));
            for (std::string const& table : tables) {
                std::string columns;
                TRY(system.each(
                    "SELECT group_concat('quote(' || name || ')', '||') FROM pragma_table_info(?1)",
                    [&](Row const& row) { columns = row.text(0); }, table));
                TRY(system.each(fmt::format("SELECT {} FROM {}", columns, table),
                    [&](Row const& row) { found += fmt::format("\n{} {}", table, row.text(0)); }));
            }
            return {};
        }));
        return found;
    }

    RemoteShredCommand order(std::function<void(RemoteShredCommand&)> const& change = {}) const
    {
        RemoteShredCommand command {.command_id = "c1",
            .tenant_id = "acme",
            .target_user_id = "ada",
            .target_device_id = "dev_1",
            .reason = "left the company",
            .issued_at_unix = 1000};
        if (change)
            change(command);
        command.ed25519_sig_hex = hex_encode(authority.sign(bytes_of(command.signed_text())));
        return command;
    }
    Result<RemoteShredOutcome> give(RemoteShredCommand const& command)
    {
        return handle_remote_shred(
            {.storage = *storage, .authority_keys = authority_keys, .device_key = device, .device_id = "dev_1"},
            command);
    }

    test::TemporaryStorage storage;
    std::filesystem::path const vaults = storage.database_path().parent_path() / "vaults";
    crypto::SigningKey const authority = key_of(1);
    crypto::SigningKey const admin = key_of(2);
    crypto::SigningKey const device = key_of(3);
    std::vector<std::string> authority_keys {"zz", hex_encode(authority.public_key())};
};

} // namespace

TEST_F(RemoteShredding, erases_what_the_organisation_has_here_and_nothing_else)
{
    std::ofstream(vaults / "space_rockets.db") << "of an earlier version";
    std::ofstream(vaults / "org_acme.db.copy") << "of the day before";
    auto const outcome = give(order());
    ASSERT_TRUE(outcome) << outcome.error().message;

    EXPECT_EQ(notes("personal"), "1");
    EXPECT_EQ(notes("org:globex"), "1");
    EXPECT_EQ(notes("space:a.b"), "1");
    EXPECT_EQ(notes("org:acme"), "closed");
    EXPECT_EQ(notes("space:rockets"), "closed");
    for (auto const& file : std::filesystem::recursive_directory_iterator(vaults))
        EXPECT_THAT(
            file.path().filename().string(), testing::Not(testing::AnyOf(HasSubstr("acme"), HasSubstr("rockets"))));
    EXPECT_EQ(storage
                  ->read_system([](Connection& system) {
                      return system.one<std::string>(
                          "SELECT group_concat(vault_id) FROM vault_profiles WHERE vault_id LIKE '%:%'");
                  })
                  .value(),
        "org:globex,space:a.b");

    ShredReceipt receipt = *outcome->receipt;
    EXPECT_THAT(receipt.wiped_vault_ids, testing::ElementsAre("org:acme", "space:rockets"));
    EXPECT_GE(receipt.wiped_files_count, 4u);
    EXPECT_TRUE(receipt.personal_vault_intact);
    EXPECT_TRUE(crypto::verify_signature(
        device.public_key(), bytes_of(receipt.signing_payload()), *hex_decode(receipt.ed25519_sig_hex)));
    std::string const hash = std::exchange(receipt.receipt_blake3_hex, "");
    EXPECT_EQ(crypto::blake3_hex(bytes_of(receipt.signing_payload())), hash);
}

TEST_F(RemoteShredding, an_order_that_is_not_meant_for_this_device_changes_nothing)
{
    auto const spaces = [](std::string id) {
        return [id](RemoteShredCommand& order) { order.scope.spaces = {"rockets", id}; };
    };
    ASSERT_TRUE(auth::manager::save_auth_account(
        *storage, {.account_id = "oidc:acme:ada", .email = "ada@acme.example", .tenant_id = "acme"}));
    std::vector<std::pair<char const*, RemoteShredCommand>> orders = {
        {"for all devices of another member", order([](auto& order) {
             order.target_device_id.reset();
             order.target_user_id = "da";
         })},
        {"for another device", order([](auto& order) { order.target_device_id = "dev_2"; })},
        {"for a device without a name", order([](auto& order) { order.target_device_id = ""; })},
        {"of an organisation that isn't known here", order([](auto& order) { order.tenant_id = "initech"; })},
        {"of nobody", order([](auto& order) { order.tenant_id = " "; })},
        {"without an identifier", order([](auto& order) { order.command_id = " "; })},
        {"for another organisation's space", order(spaces("a.b"))},
        {"for the same, written otherwise", order(spaces(" space:a.b "))},
        {"for a space whose file is another one's",
            order(spaces("a_b_" + crypto::blake3_hex(bytes_of(std::string_view("a.b"))).substr(0, 8)))},
        {"for a space without a name", order(spaces("space: "))},
        {"an override that no administrator approved",
            order([](auto& order) { order.mode = {.kind = ShredMode::Kind::EmergencyOverrideSkipFlush}; })},
    };
    // Each part of a signed order, changed on its way.
    std::vector<std::pair<char const*, std::function<void(RemoteShredCommand&)>>> const changes = {
        {"command_id", [](auto& order) { order.command_id += "1"; }},
        {"tenant_id", [](auto& order) { order.tenant_id = "globex"; }},
        {"target_user_id", [](auto& order) { order.target_user_id = "bob"; }},
        {"target_device_id", [](auto& order) { order.target_device_id.reset(); }},
        {"mode", [](auto& order) { order.mode.kind = ShredMode::Kind::LegalHoldQuiesceAndShred; }},
        {"scope", [](auto& order) { order.scope.spaces = {"rockets"}; }},
        {"reason", [](auto& order) { order.reason.clear(); }},
        {"issued_at_unix", [](auto& order) { ++order.issued_at_unix; }},
        {"signature", [](auto& order) { order.ed25519_sig_hex[0] ^= 1; }},
        {"signer",
            [](auto& order) { order.ed25519_sig_hex = hex_encode(key_of(9).sign(bytes_of(order.signed_text()))); }},
        {"no signature", [](auto& order) { order.ed25519_sig_hex.clear(); }},
    };
    for (auto const& [part, change] : changes) {
        orders.emplace_back(part, order());
        change(orders.back().second);
    }
    std::string const before = everything();
    for (auto const& [what, order] : orders) {
        EXPECT_FALSE(give(order)) << what;
        EXPECT_EQ(everything(), before) << what;
    }
    authority_keys.clear();
    EXPECT_FALSE(give(order()));
    EXPECT_EQ(everything(), before);
}

TEST_F(RemoteShredding, an_order_counts_once)
{
    auto const first = give(order([](auto& order) { order.target_device_id = "uuid_1"; }));
    ASSERT_TRUE(first) << first.error().message;
    // The organisation takes the device in again.
    system("UPDATE local_enterprise_state SET read_access_locked = 0 WHERE tenant_id = 'acme'");
    add_note("org:acme");
    std::string const before = everything();

    auto const again = give(order([](auto& order) { order.target_device_id = "uuid_1"; }));
    ASSERT_TRUE(again) << again.error().message;
    EXPECT_EQ(records::serialize(*again->receipt), records::serialize(*first->receipt));
    EXPECT_FALSE(give(order([](auto& order) { order.scope.spaces = {"rockets"}; }))) << "another order of that name";
    EXPECT_FALSE(give(order([](auto& order) {
        order.command_id = "c0";
        order.issued_at_unix = 999;
    }))) << "an earlier one that comes late";
    EXPECT_EQ(everything(), before);

    EXPECT_TRUE(give(order([](auto& order) {
        order.command_id = "c2";
        order.issued_at_unix = 2000;
    })));
    EXPECT_EQ(notes("org:acme"), "closed");
}

TEST_F(RemoteShredding, erases_only_the_spaces_that_are_listed)
{
    ASSERT_TRUE(auth::manager::save_auth_account(
        *storage, {.account_id = "oidc:acme:7", .email = "ada@acme.example", .tenant_id = "acme"}));
    auto const outcome = give(order([](auto& order) {
        order.target_device_id.reset(); // all those of the member
        order.target_user_id = "Ada@acme.example";
        order.scope.spaces = {" space:rockets "};
    }));
    ASSERT_TRUE(outcome) << outcome.error().message;
    EXPECT_THAT(outcome->receipt->wiped_vault_ids, testing::ElementsAre("space:rockets"));
    EXPECT_EQ(notes("space:rockets"), "gone");
    EXPECT_EQ(notes("org:acme"), "1");
    EXPECT_EQ(notes("personal"), "1");
}

TEST_F(RemoteShredding, a_legal_hold_stops_it_unless_an_administrator_overrides_that)
{
    auto const hold = [&](char const* id, char const* vault) {
        ASSERT_TRUE(
            storage->write_system([&](Connection& system) { return place_legal_hold(system, id, VaultId(vault), 1); }));
    };
    hold("court", "space:rockets");
    std::string const before = everything();
    EXPECT_THAT(give(order()).error().message, HasSubstr("LEGAL_HOLD_ACTIVE"));
    EXPECT_EQ(everything(), before);

    system(fmt::format(
        "UPDATE local_enterprise_state SET security_admin_pubkeys_json = '[\"{}\"]'", hex_encode(admin.public_key())));
    auto const approved_by = [&](crypto::SigningKey const& key, std::string const& text) {
        return order([&](auto& order) {
            order.mode = {.kind = ShredMode::Kind::EmergencyOverrideSkipFlush,
                .admin_approval_sig_hex =
                    hex_encode(key.sign(bytes_of(std::string(crypto::labels::ADMIN_APPROVES_SHRED) + text)))};
        });
    };
    EXPECT_FALSE(give(approved_by(admin, "acme:c0:ada"))) << "an approval of another order";
    EXPECT_FALSE(give(approved_by(authority, "acme:c1:ada")));
    EXPECT_EQ(notes("org:acme"), "1");
    hold("shred_c1_org:acme", "org:acme");
    auto const outcome = give(approved_by(admin, "acme:c1:ada"));
    ASSERT_TRUE(outcome) << outcome.error().message;
    EXPECT_EQ(notes("space:rockets"), "closed");
    EXPECT_THAT(storage->read_system(list_held_vaults).value(), testing::ElementsAre("space:rockets"))
        << "only its own holds end with it";
}
