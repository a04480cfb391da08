#pragma once

#include "storage/databases/record_rows.h"
#include "storage/storage.h"

#include <map>
#include <span>

namespace vembra::storage {

// Stores records of any vaults, each vault's all together or not at all, in the order of the vaults' texts.
// `write_one(db, cipher, record)` gives the row's number as upsert() does.
//
// Several vaults may share a file. A record whose table says so stays in the vault where it was first stored, and is
// sealed for that one.
template <typename T, typename WriteOne>
Result<void> save_records(Storage& storage, std::span<T const> records, WriteOne&& write_one)
{
    std::map<VaultId, std::vector<T const*>> vaults;
    for (T const& record : records)
        vaults[VaultId(record.vault_id)].push_back(&record);
    for (auto const& [vault, own] : vaults) {
        std::vector<T const*> kept_elsewhere;
        TRY(storage.write(vault, [&](Connection& db, ColumnCipher const& cipher) -> Result<void> {
            for (T const* record : own) {
                if (!TRY(write_one(db, cipher, *record)))
                    kept_elsewhere.push_back(record);
            }
            return {};
        }));
        for (T const* record : kept_elsewhere) {
            auto const home = TRY(storage.read(vault, [&](Connection& db) { return vault_of(db, *record); }));
            if (home && *home != vault)
                TRY(storage.write(
                    *home, [&](Connection& db, ColumnCipher const& cipher) { return write_one(db, cipher, *record); }));
        }
    }
    return {};
}

template <typename T> Result<void> save_records(Storage& storage, std::span<T const> records)
{
    return save_records(storage, records,
        [](Connection& db, ColumnCipher const& cipher, T const& record) { return upsert(db, cipher, record); });
}

} // namespace vembra::storage
