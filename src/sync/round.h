#pragma once

#include "sync/engine.h"

#include <functional>

// One round of one vault with its store.
namespace vembra::sync {

struct RoundContext {
    storage::Storage& storage;
    VaultId const vault;
    std::shared_ptr<SyncProvider> const provider;
    std::function<Result<void>()> const renew_token; // once the store has refused the one it had
    std::function<void()> const note_refusal; // of the credentials, also of new ones
    std::function<bool()> const is_cancelled;
    bool checks_own_files; // whether what was sent is still there
};

struct RoundOutcome {
    SyncResultReport report;
    std::vector<std::string> unopened_devices;
    bool must_join = false; // them, before it shares anything
    std::optional<Error> failure; // of some files or computers; the others were done
};

Result<RoundOutcome> run_sync_round(RoundContext const&);

// The vault's owner has chosen where its files lie. An empty place is filled from now on.
Result<void> begin_with_new_store(storage::Storage&, VaultId const&);

// This computer doesn't share the vault any more. What it left stays for the others that do; without any it is taken
// away.
Result<void> leave_store(RoundContext const&);

// Takes over the key of the computers whose files lie in the store.
Result<void> join_devices(RoundContext const&, std::string_view passphrase);

} // namespace vembra::sync
