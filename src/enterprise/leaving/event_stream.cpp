#include "enterprise/leaving/event_stream.h"

#include "base/log.h"
#include "base/text.h"
#include "enterprise/control_plane.h"
#include "enterprise/policy_sync.h"
#include "records/record.h"
#include "storage/program/enterprise_access.h"
#include "storage/storage.h"
#include "storage/vaults/isolated_vaults.h"

#include <limits>

namespace vembra::enterprise {

using storage::Connection;

records::EnumTexts const& texts_of(EnterpriseEventType)
{
    static records::EnumTexts const texts {.names = {"revoke_capability", "remote_shred", "policy_epoch_bumped"}};
    return texts;
}

records::RecordTable const& EnterpriseEventEnvelope::record()
{
    using E = EnterpriseEventEnvelope;
    using records::field;
    static records::RecordTable const table("EnterpriseEventEnvelope", "",
        {
            field(&E::event_id, "").as("eventId"),
            field(&E::event_type, "").as("eventType"),
            field(&E::tenant_id, "").as("tenantId"),
            field(&E::target_user_id, "").as("targetUserId"),
            field(&E::policy_epoch, "").as("policyEpoch"),
            field(&E::user_authz_epoch, "").as("userAuthzEpoch"),
            field(&E::shred_command, "").as("shredCommand"),
            field(&E::issued_at_unix, "").as("issuedAtUnix"),
        });
    return table;
}

// A line of the stream. Names of events, their numbers and signs of life say nothing here.
static std::optional<EnterpriseEventEnvelope> event_in(std::string_view line)
{
    constexpr std::string_view DATA = "data:";
    if (!line.starts_with(DATA))
        return std::nullopt;
    auto event = records::deserialize<EnterpriseEventEnvelope>(text::trim(line.substr(DATA.size())));
    return event ? std::optional(std::move(*event)) : std::nullopt;
}

Result<void> run_event_listener(storage::Storage& storage, ControlPlane const& plane,
    std::function<void(protocol::RemoteShredCommand const&)> const& on_shred, std::stop_token stop)
{
    static constexpr Operation EVENTS {"GET", "/v1/enterprise/events", "", "Enterprise event stream refused", ""};
    constexpr size_t LONGEST_LINE = 1 << 20;
    constexpr std::chrono::hours NO_END {24 * 365 * 100};
    net::HttpRequest request = TRY(plane.request(EVENTS));
    request.time_limit = std::chrono::milliseconds(0);
    request.stall_limit = NO_END;
    request.most_bytes = std::numeric_limits<uint64_t>::max();
    std::string begun;
    request.on_body = [&](ByteView piece) -> Result<void> {
        begun += text_of(piece);
        size_t from = 0;
        for (size_t end = 0; (end = begun.find('\n', from)) != std::string::npos; from = end + 1) {
            std::string_view const line = std::string_view(begun).substr(from, end - from);
            if (!text::is_valid(line))
                return fail(ErrorCode::Invalid, "The event stream isn't text");
            auto const event = event_in(line);
            auto const followed = event ? follow_event(storage, *event, on_shred) : Result<void>();
            if (!followed)
                log::warn(
                    "vembra_enterprise", "Event '{}' had no effect: {}", event->event_id, followed.error().message);
        }
        begun.erase(0, from);
        return begun.size() > LONGEST_LINE ? fail(ErrorCode::TooLarge, "An event has no end") : Result<void>();
    };
    auto const answer = TRY(plane.client().send(request, std::move(stop)));
    return answer.is_success()
        ? Result<void>()
        : fail(ErrorCode::Network, std::string(EVENTS.refusal) + ": " + net::status_text(answer.status));
}

Result<void> follow_event(storage::Storage& storage, EnterpriseEventEnvelope const& event,
    std::function<void(protocol::RemoteShredCommand const&)> const& on_shred)
{
    std::string const tenant = TRY(configured_tenant(storage));
    if (text::trim(event.tenant_id) != tenant
        || (event.shred_command && text::trim(event.shred_command->tenant_id) != tenant))
        return {}; // a control plane speaks for its own organisation only
    bool const is_ours = TRY(storage.write_system([&](Connection& system) -> Result<bool> {
        if (!TRY(storage::find_tenant_access(system, event.tenant_id)))
            return false;
        TRY(storage::record_user_authz_epoch(system, event.tenant_id, event.user_authz_epoch.value_or(0)));
        if (event.event_type == EnterpriseEventType::RevokeCapability)
            TRY(storage::lock_tenant_read_access(system, event.tenant_id));
        return true;
    }));
    if (!is_ours)
        return {};
    if (event.event_type == EnterpriseEventType::RevokeCapability)
        storage.isolated_vaults().forget_tenant_vaults(event.tenant_id);
    else if (event.event_type == EnterpriseEventType::RemoteShred && event.shred_command)
        on_shred(*event.shred_command);
    return {};
}

} // namespace vembra::enterprise
