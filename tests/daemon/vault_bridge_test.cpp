#include "base/text.h"
#include "daemon/runtime/runtime_state.h"
#include "daemon/runtime/vault_bridge/client.h"
#include "daemon/runtime/vault_bridge/listener.h"
#include "platform/secret_protector.h"
#include "storage/erasure/purge.h"
#include "storage/vaults/vault_keys.h"
#include "storage/vaults/vault_profiles.h"
#include "support/stopped_clock.h"
#include "support/temporary_home.h"

#include <gmock/gmock.h>
#include <thread>

using namespace vembra;
using namespace vembra::daemon;

namespace {
constexpr uint32_t US = 100;
constexpr uint32_t OTHERS = 101;
constexpr char PASSPHRASE[] = "four ferries at the pier";

struct VaultBridge : ::testing::Test {
    VaultBridge()
    {
        EXPECT_TRUE(storage.keys().put_under_passphrase({}, PASSPHRASE));
        EXPECT_TRUE(bridge.start());
        auto const sealed = platform::read_file(bridge_token_file(storage.database_path())).value();
        token = text_of(storage.protector().unprotect(*sealed).value().view());
    }
    BridgeResponse ask(std::string_view op, std::optional<std::string> ticket = {}, uint32_t process = US,
        std::string const& vault = "personal")
    {
        BridgeRequest const request {token, std::string(op), vault, std::move(ticket)};
        return bridge.answer(records::serialize(request) + "\n", process);
    }
    std::string mint() { return ask(MINT).capability_token.value_or("none"); }

    test::TemporaryHome home;
    test::StoppedClock clock;
    std::shared_ptr<DaemonRuntimeState> const daemon =
        DaemonRuntimeState::open({.database = home.path() / "memory.db"}, clock).value();
    storage::Storage& storage = daemon->storage();
    VaultBridgeListener bridge {*daemon, std::chrono::milliseconds(300)};
    std::string token;
};
} // namespace

TEST_F(VaultBridge, gives_the_key_for_a_ticket_that_is_good_for_one_attempt)
{
    std::string const key = hex_encode(storage.keys().of({}).value().view());
    std::string const ticket = mint();
    EXPECT_EQ(ask(REDEEM, ticket).dek_hex, key);
    struct {
        char const* name;
        std::string ticket;
        uint32_t process;
        char const* vault;
        int64_t seconds_later;
        char const* error;
    } const cases[] = {
        {"spent", ticket, US, "personal", 0, "already redeemed"},
        {"of another process", mint(), OTHERS, "personal", 0, "client PID binding"},
        {"for another vault", mint(), US, " personal", 0, "vault binding"},
        {"old", mint(), US, "personal", 31, "expired"},
        {"forged", mint().replace(0, 1, "x"), US, "personal", 0, "signature"},
        {"without its seal", mint().substr(0, 60), US, "personal", 0, "MAC encoding"},
        {"missing", "", US, "personal", 0, "MAC encoding"},
    };
    for (auto const& [name, shown, process, vault, later, error] : cases) {
        clock.ms += later * 1000;
        BridgeResponse const answer = ask(REDEEM, shown, process, vault);
        clock.ms -= later * 1000;
        EXPECT_EQ(answer.code, "UNAUTHORIZED") << name;
        EXPECT_THAT(answer.error.value_or(""), testing::HasSubstr(error)) << name;
        EXPECT_FALSE(answer.dek_hex) << name;
        EXPECT_FALSE(ask(REDEEM, shown).ok) << name;
    }
}

TEST_F(VaultBridge, refuses_whoever_has_no_right_and_everybody_while_the_vault_is_locked)
{
    ASSERT_TRUE(storage::upsert_vault_profile(storage, {.vault_id = "org:acme"}));
    EXPECT_EQ(ask(MINT, {}, US, "org:acme").code, "UNAUTHORIZED");
    EXPECT_EQ(ask(MINT, {}, US, " ").code, "UNAUTHORIZED");
    EXPECT_EQ(ask(MINT, {}, 0).code, "UNAUTHORIZED");
    EXPECT_EQ(ask("give").code, "UNSUPPORTED_OP");
    EXPECT_EQ(bridge.answer("{}", US).code, "BAD_REQUEST");
    std::string const ticket = mint();
    daemon->active_vault().key->lock();
    EXPECT_EQ(ask(MINT).code, "VAULT_LOCKED");
    EXPECT_EQ(ask(REDEEM, ticket).code, "VAULT_LOCKED");
    token.back() ^= 1;
    EXPECT_EQ(ask(MINT).code, "UNAUTHORIZED");
}

TEST_F(VaultBridge, serves_on_although_somebody_connects_and_says_nothing)
{
    auto const silent = platform::LocalConnection::open(bridge_name(storage.database_path()));
    ASSERT_TRUE(silent);
    EXPECT_FALSE(VaultBridgeListener(*daemon).start());
    auto const other = storage::Storage::open({.database = storage.database_path()}).value();
    EXPECT_EQ(other->cipher({}).error().code, ErrorCode::Locked);
    auto const fetched = fetch_vault_key(*other, {});
    ASSERT_TRUE(fetched) << fetched.error().message;
    EXPECT_EQ(other->keys().of({}).value(), storage.keys().of({}).value());
}

TEST_F(VaultBridge, a_server_learns_that_the_key_was_replaced)
{
    auto const server = DaemonRuntimeState::open({.database = storage.database_path()}, clock).value();
    ASSERT_TRUE(fetch_vault_key(server->storage(), {}));
    ASSERT_TRUE(server->open_vault());
    ASSERT_TRUE(storage::crypto_shred(storage, {}));
    ASSERT_TRUE(storage.keys().put_under_passphrase({}, PASSPHRASE));
    EXPECT_EQ(server->open_vault().error().code, ErrorCode::Locked);
    auto const fetched = fetch_vault_key(server->storage(), {});
    ASSERT_TRUE(fetched) << fetched.error().message;
    EXPECT_EQ(server->open_vault()->key->get_dek().value(), storage.keys().of({}).value());
}

// The user locks the memory, or the desktop program is killed, just when a server gets the key.
TEST(LentKeys, a_key_that_is_called_back_on_its_way_is_not_kept)
{
    test::TemporaryHome home;
    std::filesystem::path const database = home.path() / "memory.db";
    auto const desktop = DaemonRuntimeState::open({.database = database}).value();
    ASSERT_TRUE(desktop->storage().keys().put_under_passphrase({}, PASSPHRASE));
    std::string const key = hex_encode(desktop->storage().keys().of({}).value().view());
    auto lender = platform::LocalListener::claim(bridge_name(database)).value();
    ASSERT_TRUE(lender.listen());
    ASSERT_TRUE(platform::replace_file(
        bridge_token_file(database), desktop->storage().protector().protect(bytes_of("token")).value()));

    auto const server = DaemonRuntimeState::open({.database = database}).value();
    storage::VaultKeys& keys = server->storage().keys();
    LentKeys const lent(*server);
    std::jthread const lending([&] {
        bool is_lent = false;
        while (auto client = lender.accept()) {
            auto const request = records::deserialize<BridgeRequest>(
                text::trim(client->read_line(LONGEST_BRIDGE_MESSAGE, std::chrono::seconds(2))));
            if (!request) // it only looks who is there
                continue;
            BridgeResponse answer {.ok = !is_lent, .capability_token = "ticket"};
            if (request->op == REDEEM) {
                is_lent = true;
                answer.dek_hex = key;
                uint64_t const before = keys.times_forgotten();
                call_keys_back(database);
                for (int tries = 0; tries < 5000 && keys.times_forgotten() == before; ++tries)
                    std::this_thread::sleep_for(std::chrono::milliseconds(1));
            }
            client->write(records::serialize(answer) + "\n");
        }
    });
    auto const fetched = fetch_vault_key(server->storage(), {});
    lender.stop();
    EXPECT_FALSE(fetched);
    EXPECT_FALSE(keys.held({}));
}
