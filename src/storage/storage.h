#pragma once

#include "base/result.h"
#include "base/time.h"
#include "protocol/hlc.h"
#include "records/vault_id.h"
#include "storage/databases/connection.h"
#include "storage/databases/database.h"
#include "storage/databases/upkeep.h"
#include "storage/vaults/column_cipher.h"

#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <type_traits>
#include <utility>
#include <vector>

namespace vembra::vector {
class HnswIndexCache;
}

namespace vembra::storage {

class AuditKeys;
class IsolatedVaults;
class OrganisationLeases;
class Storage;
class VaultKeys;

template <typename T> struct ResultValue;
template <typename T> struct ResultValue<Result<T>> {
    using Type = T;
};

struct StorageOptions {
    std::filesystem::path database; // the system database; everything else lies beside it
    std::shared_ptr<platform::SecretProtector> protector; // seals the keys on disk; the user's own when empty
    std::shared_ptr<OrganisationLeases> leases; // without them the vaults of an enrolled organisation stay closed
    std::vector<UpkeepStep> upkeep = startup_upkeep();
    Clock const* clock = &system_clock();
};

// All databases of one data folder. It decides which file serves a vault, opens and keys it, and hands out its
// connections; nobody else does. One object serves all threads of a program.
class Storage {
public:
    static Result<std::shared_ptr<Storage>> open(StorageOptions);
    ~Storage();
    void do_upkeep(); // once more, for a vault that was locked when the store was opened

    // Runs fn on the database of a vault. fn is fn(Connection&) or fn(Connection&, ColumnCipher const&) and returns a
    // Result; with the second form the vault's key is found before the connection is locked, and a locked vault is the
    // error ErrorCode::Locked. A vault that has no database yet holds nothing: read() gives an empty value without
    // calling fn, write() creates it. read() sees the vault as it is at one moment. write() is one transaction: what fn
    // did is undone when it fails, and Connection::stamp() tells when its rows are written.
    //
    // A write inside a write of the same vault is part of it; a read inside a write needn't see it yet. Two threads
    // would wait for each other for ever if one wrote inside a read, or held a vault while it asks for another one or
    // for the system database: that comes first. The sanitizer build ends a program that does so.
    template <typename Function> auto read(VaultId const& vault, Function&& fn)
    {
        return on_vault(vault, Access::Read, std::forward<Function>(fn));
    }
    template <typename Function> auto write(VaultId const& vault, Function&& fn)
    {
        return on_vault(vault, Access::Write, std::forward<Function>(fn));
    }

    // The same for the system database: settings, vault profiles, accounts.
    template <typename Function> auto read_system(Function&& fn)
    {
        auto connection = lock_system(Access::Read);
        return in_snapshot(*connection, fn);
    }
    template <typename Function> auto write_system(Function&& fn)
    {
        auto connection = lock_system(Access::Write);
        return in_transaction(*connection, fn);
    }

    Result<std::vector<VaultId>> list_vault_ids(); // "personal" first; without those that can't be opened for now
    // Like write(), for rows that come together with what they refer to, or refer to what stayed behind.
    Result<void> write_unlinked(VaultId const&, std::function<Result<void>(Connection&)> const&);
    // Makes a vault's file as small as what it holds, so that nothing deleted is left in it. Not within a read or a
    // write.
    Result<void> compact(VaultId const&);
    Result<void> compact_system();
    Result<void> truncate_log(VaultId const&); // which has older states of the file; the same holds for it
    Result<void> clear_unused_logs(); // of the system database and the personal vault
    Result<bool> has_database(VaultId const&);
    // The first failing vault ends it.
    Result<void> write_each_vault(std::function<Result<void>(VaultId const&, Connection&)> const&);
    Result<ColumnCipher> cipher(VaultId const&);
    Result<SecretBytes> audit_key(VaultId const&); // of the vault's audit chain
    AuditKeys& audit_keys();
    Result<int64_t> schema_version(); // of the system database, from 1
    Result<void> sync_system(); // what was written to the system database now outlasts a power cut
    Result<void> sync(VaultId const&); // and to the vault's
    VaultKeys& keys();
    Clock const& clock() const;
    protocol::HlcClock& hlc(); // for messages to other devices; rows get their stamps from Connection::stamp()
    platform::SecretProtector& protector(); // for secrets that are kept in settings
    IsolatedVaults& isolated_vaults();

    std::filesystem::path const& database_path() const;
    vector::HnswIndexCache& vector_indexes();

private:
    enum class Access { Read, Write };

    void start_clock();
    Result<ColumnCipher> cipher_for_writing(VaultId const&); // makes the key of a new vault
    Database::Locked lock(Database&, Access);
    Database::Locked lock_system(Access);
    Result<Database::Locked> lock_vault(
        VaultId const&, Access); // empty when the vault has no database and Access is Read

    template <typename Function>
    static auto in_snapshot(Connection& connection, Function&& fn) -> decltype(fn(connection))
    {
        Transaction const snapshot = TRY(connection.snapshot());
        return fn(connection);
    }

    template <typename Function>
    static auto in_transaction(Connection& connection, Function&& fn) -> decltype(fn(connection))
    {
        Transaction transaction = TRY(connection.transaction());
        auto result = fn(connection);
        if (result)
            TRY(transaction.commit());
        return result;
    }

    // One read or write of a vault, and what it holds until it ends. What happens within it takes the vault's key from
    // here: nobody may ask the system database for it while he holds a vault.
    struct Visit {
        Visit(Storage const&, VaultId const&);
        ~Visit();

        Storage const& storage;
        VaultId const vault;
        Visit* const outer; // in which this thread is too
        std::optional<Result<ColumnCipher>> cipher;
        Database::Locked connection; // none when the vault has no database and isn't written
        std::optional<Transaction> transaction;

        static thread_local Visit* s_innermost;
    };
    Result<ColumnCipher> const* cipher_in_use(VaultId const&) const; // of a visit that this thread is in
    Result<std::unique_ptr<Visit>> begin_visit(VaultId const&, Access, bool needs_cipher);
    void follow_key_change(int32_t change);

    template <typename Function> auto on_vault(VaultId const& vault, Access access, Function&& fn)
    {
        if constexpr (std::is_invocable_v<Function, Connection&, ColumnCipher const&>) {
            return during_visit<std::invoke_result_t<Function, Connection&, ColumnCipher const&>>(
                vault, access, true, [&](Visit& visit) { return fn(*visit.connection, **visit.cipher); });
        } else {
            return during_visit<std::invoke_result_t<Function, Connection&>>(
                vault, access, false, [&](Visit& visit) { return fn(*visit.connection); });
        }
    }

    template <typename Answer, typename Function>
    Answer during_visit(VaultId const& vault, Access access, bool needs_cipher, Function&& fn)
    {
        std::unique_ptr<Visit> const visit = TRY(begin_visit(vault, access, needs_cipher));
        if (!visit->connection) {
            if constexpr (std::is_void_v<typename ResultValue<Answer>::Type>)
                return {};
            else
                return typename ResultValue<Answer>::Type();
        }
        Answer answer = fn(*visit);
        if (answer && access == Access::Write)
            TRY(visit->transaction->commit());
        return answer;
    }

    struct State;
    std::unique_ptr<State> m_state;
    explicit Storage(std::unique_ptr<State>);
};

} // namespace vembra::storage
