#pragma once

#include "auth/provider_sign_in.h"
#include "base/events.h"
#include "base/result.h"

#include <optional>
#include <string>

namespace vembra::daemon {
class DaemonRuntimeState;
}

// Who is signed in, and which vault is open.
namespace vembra::commands {

class CommandRegistry;
void add_account_commands(CommandRegistry&);
void add_organisation_sign_in_commands(CommandRegistry&);

void tell_of_state(EventSink&, daemon::DaemonRuntimeState&); // who is signed in, and which vault is open
void tell_of_login(EventSink&, daemon::DaemonRuntimeState&, records::AuthAccount const&);
// For sign-ins that go on in the browser when their command has long returned.
auth::SignInEnded tell_how_it_ended(daemon::DaemonRuntimeState&);
// The organisation that this device belongs to, if its members can sign in there.
std::optional<std::string> name_of_organisation_with_sign_in(daemon::DaemonRuntimeState&);

// A link that completes a sign-in: "vembra://auth/verify" or "vembra://auth/callback". Everybody hears who is signed in
// then.
Result<void> follow_auth_link(daemon::DaemonRuntimeState&, std::string const& link);

} // namespace vembra::commands
