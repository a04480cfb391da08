#pragma once

#include "storage/storage.h"

namespace vembra::storage {

// What the first vault that has it says; find() is as for Storage::read() and gives an optional. A vault that can't be
// read hides nothing: its error counts only when no other vault has what is looked for.
template <typename Find> auto find_in_vaults(Storage& storage, Find&& find) -> decltype(storage.read(VaultId(), find))
{
    decltype(storage.read(VaultId(), find)) answer = std::nullopt;
    for (VaultId const& vault : TRY(storage.list_vault_ids())) {
        auto found = storage.read(vault, find);
        if (found && *found)
            return found;
        if (!found && answer)
            answer = std::move(found);
    }
    return answer;
}

} // namespace vembra::storage
