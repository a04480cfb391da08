#pragma once

#include "base/result.h"

#include <string>

namespace vembra::daemon {
class DaemonRuntimeState;
}

// Who is signed in, and which vault is open.
namespace vembra::commands {

class CommandRegistry;
void add_account_commands(CommandRegistry&);

// A link that completes a sign-in: "vembra://auth/verify" or "vembra://auth/callback". Everybody hears who is signed in
// then.
Result<void> follow_auth_link(daemon::DaemonRuntimeState&, std::string const& link);

} // namespace vembra::commands
