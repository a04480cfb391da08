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
    std::function<bool()> const is_cancelled;
    bool checks_own_files; // whether what was sent is still there
};

struct RoundOutcome {
    SyncResultReport report;
    std::vector<std::string> unopened_devices;
    std::optional<Error> failure; // of some files or computers; the others were done
};

Result<RoundOutcome> run_sync_round(RoundContext const&);

// Takes over the key of the computers whose files lie in the store.
Result<void> join_devices(RoundContext const&, std::string_view passphrase);

} // namespace vembra::sync
