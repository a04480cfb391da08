#pragma once

#include "daemon/runtime/vault_bridge/capabilities.h"
#include "daemon/runtime/vault_bridge/messages.h"
#include "platform/local_socket.h"

#include <chrono>
#include <thread>

namespace vembra::daemon {

class DaemonRuntimeState;

// The end of the bridge that has the keys. It gives them away only while the vault is open here.
class VaultBridgeListener {
public:
    // A program that connects and says nothing keeps all others waiting, for as long as `patience`.
    explicit VaultBridgeListener(DaemonRuntimeState&, std::chrono::milliseconds patience = std::chrono::seconds(2));
    ~VaultBridgeListener();
    VaultBridgeListener(VaultBridgeListener const&) = delete;
    VaultBridgeListener& operator=(VaultBridgeListener const&) = delete;

    // Serves on a thread of its own from then on. Fails while another program serves this database.
    Result<void> start();

    BridgeResponse answer(std::string_view request, uint32_t process); // for one thread at a time

private:
    DaemonRuntimeState& m_daemon;
    std::chrono::milliseconds const m_patience;
    SecretBytes const m_token; // another one at each start
    Capabilities m_capabilities;
    std::optional<platform::LocalListener> m_listener;
    std::thread m_thread;
};

} // namespace vembra::daemon
