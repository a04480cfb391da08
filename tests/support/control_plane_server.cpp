#include "support/control_plane_server.h"

#include "base/base64.h"
#include "base/text.h"
#include "crypto/hash.h"
#include "crypto/hpke.h"
#include "crypto/labels.h"
#include "enterprise/device/device.h"
#include "net/url.h"

#include <algorithm>
#include <fmt/format.h>
#include <nlohmann/json.hpp>

namespace vembra::test {

using protocol::MeshSyncPushRequest;

static HttpServer::Answer ok(std::string body)
{
    return {.status = 200, .body = std::move(body)};
}

// "b" of "/path?a=1&b=2".
static std::string parameter(std::string const& target, std::string_view name)
{
    size_t at = target.find('?');
    while (at != std::string::npos) {
        size_t const end = target.find('&', at + 1);
        std::string_view const pair = std::string_view(target).substr(at + 1, end - at - 1);
        if (pair.starts_with(name) && pair.substr(name.size()).starts_with('='))
            return net::percent_decoded(pair.substr(name.size() + 1));
        at = end;
    }
    return {};
}

ControlPlaneServer::ControlPlaneServer(Clock const& clock, std::string tenant)
    : m_clock(clock)
    , m_tenant(std::move(tenant))
    , m_authority(crypto::SigningKey::from_seed(SecretBytes::random(crypto::SigningKey::SEED_SIZE).view()).value())
{
    int64_t const now = clock.now_ms() / SECOND_MS;
    m_policy = signed_policy({.tenant_id = m_tenant,
        .policy_epoch = 1,
        .allow_personal_vault = true,
        .issued_at_unix = now,
        .expires_at_unix = now + 30 * 24 * 3600,
        .policy_json = "{}",
        .issuer_key_id = "test"});
    m_server.answer_with("*", [this](std::string const& request) { return answer(request); });
}

std::string ControlPlaneServer::authority_key_hex() const
{
    return hex_encode(m_authority.public_key());
}

protocol::SignedPolicyEnvelope ControlPlaneServer::signed_policy(protocol::SignedPolicyEnvelope policy) const
{
    policy.ed25519_sig_hex = hex_encode(m_authority.sign(bytes_of(policy.signed_text())));
    return policy;
}

protocol::RemoteShredCommand ControlPlaneServer::signed_command(protocol::RemoteShredCommand command) const
{
    command.ed25519_sig_hex = hex_encode(m_authority.sign(bytes_of(command.signed_text())));
    return command;
}

void ControlPlaneServer::set_policy(protocol::SignedPolicyEnvelope policy)
{
    std::lock_guard const lock(m_mutex);
    m_policy = signed_policy(std::move(policy));
}

void ControlPlaneServer::order(protocol::RemoteShredCommand command)
{
    std::lock_guard const lock(m_mutex);
    m_orders.push_back(signed_command(std::move(command)));
}

void ControlPlaneServer::lend(Lent::Space space)
{
    std::lock_guard const lock(m_mutex);
    lent.spaces.push_back(std::move(space));
}

template <typename Lease>
static void seal(Lease& lease, std::string_view label, SecretBytes const& key, std::string const& device_key_hex)
{
    lease.hpke_ciphertext_b64 = base64_encode(crypto::hpke_seal(
        *hex_decode(device_key_hex), bytes_of(label), bytes_of(enterprise::lease_associated_data(lease)), key.view())
                                                  .value());
}

protocol::DeviceEnrollResponse ControlPlaneServer::enrolment(protocol::DeviceEnrollRequest const& device) const
{
    int64_t const now = m_clock.now_ms() / SECOND_MS;
    protocol::DeviceEnrollResponse answer {.tenant_id = m_tenant,
        .registered_device_uuid = "registered-" + device.device_id,
        .api_token = m_token,
        .policy_envelope = m_policy};
    if (!lent.organisation_key.empty()) {
        auto& lease = answer.org_lease.emplace();
        lease = {.tenant_id = m_tenant,
            .device_id = device.device_id,
            .issued_at_unix = now,
            .max_offline_seconds = lent.max_offline_seconds,
            .expires_at_unix = now + lent.lasts_seconds};
        seal(lease, crypto::labels::ORGANISATION_LEASE, lent.organisation_key, device.device_pubkey_x25519_hex);
    }
    for (Lent::Space const& space : lent.spaces) {
        auto& lease = answer.space_leases.emplace_back();
        lease = {.space_id = space.id, .key_epoch = space.epoch, .expires_at_unix = now + lent.lasts_seconds};
        seal(lease, crypto::labels::SPACE_LEASE, space.key, device.device_pubkey_x25519_hex);
    }
    return answer;
}

protocol::DeviceEnrollRequest ControlPlaneServer::last_enrolment() const
{
    std::lock_guard const lock(m_mutex);
    return m_enrolled;
}

std::vector<protocol::ShredReceipt> ControlPlaneServer::receipts() const
{
    std::lock_guard const lock(m_mutex);
    return m_receipts;
}

std::vector<MeshSyncPushRequest> ControlPlaneServer::segments(std::string const& space) const
{
    std::lock_guard const lock(m_mutex);
    auto const found = m_segments.find(space);
    return found == m_segments.end() ? std::vector<MeshSyncPushRequest>() : found->second;
}

void ControlPlaneServer::change_segments(std::string const& space, std::vector<MeshSyncPushRequest> segments)
{
    std::lock_guard const lock(m_mutex);
    m_segments[space] = std::move(segments);
}

HttpServer::Answer ControlPlaneServer::answer(std::string const& request)
{
    std::lock_guard const lock(m_mutex);
    std::string const line = request.substr(0, request.find("\r\n"));
    std::string const method = line.substr(0, line.find(' '));
    std::string const target = line.substr(method.size() + 1, line.rfind(' ') - method.size() - 1);
    std::string const path = target.substr(0, target.find('?'));
    std::string const body = request.substr(request.find("\r\n\r\n") + 4);
    if (method == "PUT" && path == "/archive") {
        m_archive = body;
        return {.headers = "ETag: \"archive-1\"\r\n"};
    }
    if (request.find("Authorization: Bearer " + m_token + "\r\n") == std::string::npos)
        return {.status = 401, .body = "who are you?"};

    if (breaks_down) {
        if (path == "/v1/enterprise/sync/push")
            push(body);
        return {.status = 500, .body = "out of order"};
    }
    if (path == "/v1/enterprise/devices/enroll") {
        auto device = records::deserialize<protocol::DeviceEnrollRequest>(body);
        if (!device)
            return {.status = 400, .body = device.error().message};
        m_enrolled = std::move(*device);
        return ok(records::serialize(enrolment(m_enrolled)));
    }
    if (path == "/v1/enterprise/heartbeat")
        return ok(records::serialize(protocol::EnterpriseHeartbeatResponse {
            .policy_envelope = m_policy, .min_policy_epoch = 0, .pending_shred_commands = m_orders}));
    if (path == "/v1/enterprise/policy/sync")
        return ok(records::serialize(m_policy));
    if (path == "/v1/enterprise/sync/push")
        return push(body);
    if (path == "/v1/enterprise/sync/pull")
        return pull(target);
    if (path == "/v1/enterprise/sync/segments" && method == "DELETE")
        return remove_segment(target);
    if (path == "/v1/enterprise/rag/query")
        return search(body);
    if (path == "/v1/team/spaces")
        return create_space(body);
    constexpr std::string_view SPACES = "/v1/team/spaces/", MEMBERS = "/members";
    if (path.starts_with(SPACES) && path.ends_with(MEMBERS))
        return add_member(net::percent_decoded(std::string_view(path).substr(
                              SPACES.size(), path.size() - SPACES.size() - MEMBERS.size())),
            body);
    if (path.starts_with(SPACES) && method == "GET")
        return show_space(net::percent_decoded(std::string_view(path).substr(SPACES.size())));
    constexpr std::string_view SHRED = "/v1/enterprise/shred/", ACK = "/ack", ARCHIVE_ACK = "/worm-flush-ack";
    if (path.starts_with(SHRED) && path.ends_with(ARCHIVE_ACK))
        return acknowledge_archive(net::percent_decoded(std::string_view(path).substr(
                                       SHRED.size(), path.size() - SHRED.size() - ARCHIVE_ACK.size())),
            body);
    if (path.starts_with(SHRED) && path.ends_with(ACK))
        return acknowledge(
            net::percent_decoded(std::string_view(path).substr(SHRED.size(), path.size() - SHRED.size() - ACK.size())),
            body);
    return {.status = 404, .body = "no such thing"};
}

static uint64_t size_of(std::string const& base64)
{
    return base64.size() / 4 * 3 - uint64_t(std::ranges::count(base64, '='));
}

HttpServer::Answer ControlPlaneServer::push(std::string const& body)
{
    auto segment = records::deserialize<MeshSyncPushRequest>(body);
    if (!segment)
        return {.status = 400, .body = segment.error().message};
    protocol::MeshSyncPushResponse const answer {.segment_id = segment->file_name,
        .space_id = segment->space_id,
        .s3_object_key = segment->space_id + "/" + segment->file_name,
        .blake3_hash = crypto::blake3_hex(bytes_of(segment->vbz_base64)),
        .byte_len = size_of(segment->vbz_base64),
        .indexed_count = segment->index_entries.size()};
    auto& all = m_segments[segment->space_id];
    std::erase_if(all, [&](MeshSyncPushRequest const& each) {
        return each.file_name == segment->file_name && each.origin_device_id == segment->origin_device_id;
    });
    all.push_back(std::move(*segment));
    return ok(records::serialize(answer));
}

HttpServer::Answer ControlPlaneServer::pull(std::string const& target)
{
    std::string const space = parameter(target, "space_id"), since = parameter(target, "since_hlc");
    protocol::MeshSyncPullResponse answer {.space_id = space};
    for (MeshSyncPushRequest const& each : m_segments[space]) {
        if (each.end_hlc <= since)
            continue;
        answer.segments.push_back({.segment_id = each.file_name,
            .space_id = space,
            .origin_device_id = each.origin_device_id,
            .file_name = each.file_name,
            .start_hlc = each.start_hlc,
            .end_hlc = each.end_hlc,
            .is_snapshot = each.is_snapshot,
            .blake3_hash = crypto::blake3_hex(bytes_of(each.vbz_base64)),
            .byte_len = size_of(each.vbz_base64),
            .vbz_base64 = each.vbz_base64});
    }
    return ok(records::serialize(answer));
}

HttpServer::Answer ControlPlaneServer::remove_segment(std::string const& target)
{
    size_t const gone = std::erase_if(m_segments[parameter(target, "spaceId")], [&](MeshSyncPushRequest const& each) {
        return each.file_name == parameter(target, "fileName")
            && each.origin_device_id == parameter(target, "deviceId");
    });
    return {.status = gone ? 204 : 404};
}

// Finds what holds the whole question.
HttpServer::Answer ControlPlaneServer::search(std::string const& body)
{
    auto const asked = records::deserialize<protocol::EnterpriseRagQueryRequest>(body);
    if (!asked)
        return {.status = 400, .body = asked.error().message};
    protocol::EnterpriseRagQueryResponse answer {.vector_search_mode = "none"};
    for (auto const& [space, segments] : m_segments) {
        if (asked->space_ids && std::ranges::find(*asked->space_ids, space) == asked->space_ids->end())
            continue;
        answer.authorized_space_ids.push_back(space);
        for (MeshSyncPushRequest const& segment : segments) {
            for (protocol::MeshIndexEntryDto const& entry : segment.index_entries) {
                if (entry.snippet.find(asked->query) != std::string::npos)
                    answer.hits.push_back({entry.external_id, space, entry.source_kind, entry.title,
                        entry.locator_label, entry.snippet, entry.project_name, 1, entry.updated_at_ms});
            }
        }
    }
    return ok(records::serialize(answer));
}

HttpServer::Answer ControlPlaneServer::create_space(std::string const& body)
{
    auto const wanted = records::deserialize<protocol::CreateTeamSpaceRequest>(body);
    if (!wanted)
        return {.status = 400, .body = wanted.error().message};
    return ok(records::serialize(protocol::TeamSpaceDto {.space_id = "space-" + wanted->slug,
        .tenant_id = m_tenant,
        .slug = wanted->slug,
        .display_name = wanted->display_name,
        .role = protocol::SpaceRole::Admin,
        .compliance_mode = wanted->compliance_mode.value_or("standard"),
        .retention_days = wanted->retention_days.value_or(365),
        .current_key_epoch = 1}));
}

HttpServer::Answer ControlPlaneServer::show_space(std::string const& id) const
{
    auto const space = std::ranges::find(lent.spaces, id, &Lent::Space::id);
    if (space == lent.spaces.end())
        return {.status = 404, .body = "no such space"};
    return ok(records::serialize(protocol::TeamSpaceDto {.space_id = id,
        .tenant_id = m_tenant,
        .slug = id,
        .display_name = "The " + id,
        .role = space->role,
        .compliance_mode = "standard",
        .retention_days = 365,
        .current_key_epoch = int32_t(space->epoch)}));
}

HttpServer::Answer ControlPlaneServer::add_member(std::string const& space, std::string const& body)
{
    auto const member = records::deserialize<protocol::AddSpaceMemberRequest>(body);
    if (!member)
        return {.status = 400, .body = member.error().message};
    return ok(records::serialize(protocol::SpaceMemberDto {.space_id = space,
        .member_id = member->member_id.value_or("member-1"),
        .email = member->email.value_or(""),
        .display_name = member->display_name.value_or(""),
        .role = member->role}));
}

HttpServer::Answer ControlPlaneServer::acknowledge(std::string const& command_id, std::string const& body)
{
    auto receipt = records::deserialize<protocol::ShredReceipt>(body);
    if (!receipt || receipt->command_id != command_id)
        return {.status = 400, .body = "no such receipt"};
    std::erase_if(m_orders, [&](protocol::RemoteShredCommand const& each) { return each.command_id == command_id; });
    m_receipts.push_back(std::move(*receipt));
    return ok("");
}

std::string ControlPlaneServer::archive() const
{
    std::lock_guard const lock(m_mutex);
    return m_archive;
}

// It signs for what it was told of the archive, as long as it has one of that length.
HttpServer::Answer ControlPlaneServer::acknowledge_archive(std::string const& command_id, std::string const& body)
{
    auto const told = nlohmann::json::parse(body, nullptr, false);
    if (told.value("commandId", "") != command_id || told.value("byteLen", size_t(0)) != m_archive.size())
        return {.status = 409, .body = "no such archive"};
    std::string const message = fmt::format("{}{}:{}:{}:{}:{}", crypto::labels::ARCHIVE_ARRIVED, command_id, m_tenant,
        told.value("etag", ""), told.value("blake3Hex", ""), 1000);
    nlohmann::json const answer {{"wormFlushAck", true}, {"etag", told.value("etag", "")}, {"ackAtUnix", 1000},
        {"s3ObjectKey", "worm/tenants/" + m_tenant + "/" + command_id},
        {"serverSigHex", hex_encode(m_authority.sign(bytes_of(message)))}};
    return ok(answer.dump());
}

} // namespace vembra::test
