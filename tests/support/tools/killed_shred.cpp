// An organisation's order to erase, killed on the way. "killed-shred make" fills this user's store. "killed-shred N"
// gives the order and dies half-way through its N-th change to the disk; with 0 it lives, and prints one letter for
// every change. "killed-shred again" gives it once more and prints what is left, and what the device says of it.
#include "crypto/signature.h"
#include "enterprise/leaving/remote_shred.h"
#include "storage/databases/vault_files.h"
#include "storage/program/enterprise_state.h"
#include "storage/storage.h"
#include "support/killed_on_the_way.h"

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <string>

using namespace vembra;
using namespace vembra::storage;

static constexpr char const* VAULTS[] = {"personal", "org:acme", "space:rockets", "org:globex"};

static Result<void> make(Storage& storage)
{
    for (char const* vault : VAULTS) {
        TRY(storage.write(VaultId(vault), [](Connection& db) {
            return db.run("INSERT INTO decisions_and_notes (id, created_at) VALUES ('note', 1)");
        }));
    }
    return storage.write_system([](Connection& system) -> Result<void> {
        TRY(ensure_local_enterprise_state_table(system));
        return system.execute("INSERT INTO local_enterprise_state (tenant_id) VALUES ('acme'), ('globex'); "
                              "INSERT INTO local_team_spaces (space_id, tenant_id, slug, display_name, created_at_ms) "
                              "VALUES ('rockets', 'acme', '', '', 1)");
    });
}

static Result<protocol::ShredReceipt> give_order(Storage& storage)
{
    auto const authority = TRY(crypto::SigningKey::from_seed(Bytes(32, 1)));
    auto const device = TRY(crypto::SigningKey::from_seed(Bytes(32, 2)));
    std::vector<std::string> const trusted {hex_encode(authority.public_key())};
    protocol::RemoteShredCommand order {.command_id = "c1", .tenant_id = "acme", .issued_at_unix = 1};
    order.ed25519_sig_hex = hex_encode(authority.sign(bytes_of(order.signed_text())));
    return *TRY(enterprise::handle_remote_shred(
                    {.storage = storage, .authority_keys = trusted, .device_key = device, .device_id = "d"}, order))
                .receipt;
}

static Result<void> tell(Storage& storage, protocol::ShredReceipt const& receipt)
{
    for (char const* vault : VAULTS) {
        auto const notes = storage.read(VaultId(vault), [](Connection& db) {
            return db.one<std::string>("SELECT 'here' FROM decisions_and_notes WHERE id = 'note'");
        });
        std::printf("%s %s\n", vault, !notes ? "closed" : notes->empty() ? "gone" : notes->c_str());
    }
    for (auto const& file : std::filesystem::recursive_directory_iterator(vaults_folder(storage.database_path()))) {
        std::string const name = file.path().filename().string();
        if (name.find("acme") != std::string::npos || name.find("rockets") != std::string::npos)
            std::printf("%s is left\n", name.c_str());
    }
    std::string wiped;
    for (std::string const& vault : receipt.wiped_vault_ids)
        wiped += " " + vault;
    std::printf("wiped%s, %s\n", wiped.c_str(), receipt.wiped_files_count >= 2 ? "with their files" : "nothing");
    return {};
}

static Result<void> run(std::string_view what)
{
    auto const storage = TRY(Storage::open({.database = default_workstream_db_path()}));
    if (what == "make")
        return make(*storage);
    test::changes.clear(); // opening the store isn't what is tried here
    test::last_change = size_t(std::atoi(what.data()));
    auto const receipt = TRY(give_order(*storage));
    if (what == "again")
        return tell(*storage, receipt);
    std::puts(test::changes.c_str());
    return {};
}

int main(int, char** arguments)
{
    auto const done = run(arguments[1]);
    if (!done)
        std::fprintf(stderr, "%s\n", done.error().message.c_str());
    return done ? 0 : 1;
}
