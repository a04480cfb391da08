#pragma once

#include "base/secret_bytes.h"
#include "base/time.h"
#include "crypto/signature.h"
#include "protocol/control_plane.h"
#include "support/http_server.h"

#include <atomic>
#include <map>
#include <mutex>
#include <string>
#include <vector>

namespace vembra::test {

// An organisation's control plane on this machine, with keys of its own. It believes each device that has the token.
// What it answers is made at each request from what it holds, so a test changes that, or lies with server().
class ControlPlaneServer {
public:
    explicit ControlPlaneServer(Clock const& = system_clock(), std::string tenant = "acme");

    HttpServer& server() { return m_server; }
    std::string url() const { return m_server.url(); }
    std::string const& token() const { return m_token; }
    std::string const& tenant() const { return m_tenant; }
    std::string authority_key_hex() const; // for trust in what it signs

    // What a device must have been told to believe these.
    protocol::SignedPolicyEnvelope signed_policy(protocol::SignedPolicyEnvelope) const;
    protocol::RemoteShredCommand signed_command(protocol::RemoteShredCommand) const;

    void set_policy(protocol::SignedPolicyEnvelope); // signs it; epochs and times are the caller's
    void order(protocol::RemoteShredCommand); // signs it, and hands it out until it is acknowledged

    // What an enrolling device gets.
    struct Lent {
        SecretBytes organisation_key = SecretBytes::random(32);
        uint64_t max_offline_seconds = 3600;
        int64_t lasts_seconds = 30 * 24 * 3600;
        struct Space {
            std::string id;
            uint32_t epoch = 1;
            SecretBytes key = SecretBytes::random(32);
            protocol::SpaceRole role = protocol::SpaceRole::Member; // of everybody who asks
        };
        std::vector<Space> spaces;
    };
    Lent lent; // changed while nobody asks
    void lend(Lent::Space); // at any time
    std::atomic<bool> breaks_down = false; // it takes what is left there, but can't say so, and does nothing else
    protocol::DeviceEnrollResponse enrolment(protocol::DeviceEnrollRequest const&) const;
    protocol::DeviceEnrollRequest last_enrolment() const;

    std::vector<protocol::ShredReceipt> receipts() const;
    std::string archive_url() const { return m_server.url("/archive?signature=1"); } // for what is saved before it goes
    std::string archive() const; // the last one that arrived
    std::vector<protocol::MeshSyncPushRequest> segments(std::string const& space) const;
    void change_segments(std::string const& space, std::vector<protocol::MeshSyncPushRequest>);

private:
    HttpServer::Answer answer(std::string const& request);
    HttpServer::Answer push(std::string const& body);
    HttpServer::Answer pull(std::string const& target);
    HttpServer::Answer remove_segment(std::string const& target);
    HttpServer::Answer search(std::string const& body);
    HttpServer::Answer create_space(std::string const& body);
    HttpServer::Answer show_space(std::string const& id) const;
    HttpServer::Answer add_member(std::string const& space, std::string const& body);
    HttpServer::Answer acknowledge(std::string const& command_id, std::string const& body);
    HttpServer::Answer acknowledge_archive(std::string const& command_id, std::string const& body);

    Clock const& m_clock;
    std::string const m_token = "token-of-the-test";
    std::string const m_tenant;
    crypto::SigningKey m_authority;
    mutable std::mutex m_mutex;
    protocol::SignedPolicyEnvelope m_policy;
    protocol::DeviceEnrollRequest m_enrolled;
    std::vector<protocol::RemoteShredCommand> m_orders;
    std::vector<protocol::ShredReceipt> m_receipts;
    std::string m_archive;
    std::map<std::string, std::vector<protocol::MeshSyncPushRequest>> m_segments;
    HttpServer m_server; // last: it serves until it is gone
};

} // namespace vembra::test
