#pragma once

#include "base/result.h"
#include "net/http_client.h"
#include "protocol/control_plane.h"

#include <functional>
#include <memory>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

namespace vembra::storage {
class Storage;
}

namespace vembra::enterprise {

// One thing that an organisation's control plane does, and how its failures are told.
struct Operation {
    std::string_view method;
    std::string_view path;
    std::string_view no_answer; // "Enterprise heartbeat request failed: "
    std::string_view refusal; // "Enterprise heartbeat failed": the status and what the other side wrote follow
    std::string_view unreadable; // "Invalid EnterpriseHeartbeatResponse: "
    bool tells_posture = false; // the device says what it is, and signs that
    bool carries_files = false; // which takes as long as something moves
};

namespace operation {
inline constexpr Operation HEARTBEAT {"GET", "/v1/enterprise/heartbeat",
    "Enterprise heartbeat request failed: ", "Enterprise heartbeat failed",
    "Invalid EnterpriseHeartbeatResponse: ", true};
inline constexpr Operation POLICY_SYNC {"GET", "/v1/enterprise/policy/sync",
    "Policy sync request failed: ", "Policy sync failed", "Invalid SignedPolicyEnvelope JSON: "};
inline constexpr Operation ENROLL {"POST", "/v1/enterprise/devices/enroll",
    "Device enrollment request failed: ", "Device enrollment failed", "Invalid DeviceEnrollResponse: ", true};
inline constexpr Operation PUSH {"POST", "/v1/enterprise/sync/push",
    "Enterprise sync push failed: ", "Enterprise sync push failed", "Invalid MeshSyncPushResponse: ", true, true};
inline constexpr Operation PULL {"GET", "/v1/enterprise/sync/pull",
    "Enterprise sync pull failed: ", "Enterprise sync pull failed", "Invalid MeshSyncPullResponse: ", true, true};
inline constexpr Operation DELETE_SEGMENT {"DELETE", "/v1/enterprise/sync/segments",
    "Enterprise segment delete request failed: ", "Enterprise segment delete failed", "", true};
inline constexpr Operation SEARCH {"POST", "/v1/enterprise/rag/query",
    "Enterprise RAG query failed: ", "Enterprise RAG query failed", "Invalid EnterpriseRagQueryResponse: ", true};
inline constexpr Operation CREATE_SPACE {"POST", "/v1/team/spaces",
    "Create team space request failed: ", "Create team space failed", "Invalid TeamSpaceDto response: "};
inline constexpr Operation SHOW_SPACE {
    "GET", "/v1/team/spaces/", "Team space request failed: ", "Team space failed", "Invalid TeamSpaceDto response: "};
inline constexpr Operation ADD_MEMBER {"POST", "/v1/team/spaces/",
    "Add space member request failed: ", "Add space member failed", "Invalid SpaceMemberDto response: "};
inline constexpr Operation ACKNOWLEDGE_SHRED {
    "POST", "/v1/enterprise/shred/", "SHRED ack request failed: ", "SHRED ack failed", ""};
} // namespace operation

// The address that may be asked: https, or plain http on this machine. Its error says what is wrong with it.
Result<std::string> validate_control_plane_url(std::string_view);

inline constexpr std::string_view CONTROL_PLANE_URL_SETTING = "enterprise_control_plane_url";
inline constexpr std::string_view CONTROL_PLANE_TOKEN_SETTING = "enterprise_control_plane_token"; // a protected one

struct Question {
    std::string rest = {}; // follows the operation's path; the caller percent-encodes each part and value whole
    std::string body = {}; // JSON
    std::string_view device = {}; // whose posture is told; this one's when it is empty
};

// An organisation's control plane, as this device speaks to it. Values are cheap: each piece of work makes one, so that
// a changed setting counts from the next one on. Calls wait for their answer, 20 s at most unless it is files; nothing
// is tried twice.
class ControlPlane {
public:
    // The headers by which a device says what it is. None are sent without it.
    using Posture = std::function<std::vector<net::HttpHeader>(std::string_view device_id)>;

    static Result<ControlPlane> from_settings(storage::Storage&, std::shared_ptr<net::HttpClient>, Posture = {});
    // For a device that isn't set up yet. A blank token is none.
    static Result<ControlPlane> at(
        std::string_view url, std::string_view token, std::shared_ptr<net::HttpClient>, Posture = {});

    std::string const& url() const { return m_url; }
    std::string const& device_id() const { return m_device_id; }
    net::HttpClient& client() const { return *m_client; } // for what others are asked
    void set_device_id(std::string id) { m_device_id = std::move(id); }

    Result<net::HttpRequest> request(Operation const&, Question const& = {}) const;

    // The body of a successful answer.
    Result<std::string> send(Operation const&, Question const& = {}, std::stop_token = {}) const;

    template <typename Answer>
    Result<Answer> ask(Operation const& operation, Question const& question = {}, std::stop_token stop = {}) const
    {
        std::string const body = TRY(send(operation, question, std::move(stop)));
        Result<Answer> answer = records::deserialize<Answer>(body);
        if (!answer)
            return fail(ErrorCode::Invalid, std::string(operation.unreadable) + answer.error().message);
        return answer;
    }

private:
    std::string m_url;
    std::string m_token;
    std::string m_device_id;
    std::shared_ptr<net::HttpClient> m_client;
    Posture m_posture;
};

} // namespace vembra::enterprise
