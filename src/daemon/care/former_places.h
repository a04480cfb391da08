#pragma once

#include "daemon/care/sync_provider.h"

#include <functional>

// What this computer left at a place where it doesn't share a vault any more. The others find at the new one all that
// it knows, and what is forgotten from then on would stay at the old one. So that is remembered until its files are
// gone there, or for a month: then the audit log tells where they may still lie.
namespace vembra::daemon::sync {

// Before the vault gets the next one, or another password.
Result<void> remember_present_place(DaemonRuntimeState&, VaultId const&, records::SyncConfiguration const& next);
Result<void> remember_present_secret(DaemonRuntimeState&, VaultId const&, std::string_view name);

// After an exchange. `token` opens a cloud of the user's account. Whoever stops sharing gives up at once.
enum class Patience { Month, None };
Result<void> leave_former_places(DaemonRuntimeState&, VaultId const&, vembra::sync::SyncProvider& present,
    std::function<Result<std::string>(records::SyncProviderKind)> const& token, Patience = Patience::Month);

} // namespace vembra::daemon::sync
