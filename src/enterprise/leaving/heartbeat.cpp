#include "enterprise/leaving/heartbeat.h"

#include "base/log.h"
#include "base/text.h"
#include "enterprise/device/device.h"
#include "enterprise/leaving/receipt_key.h"
#include "enterprise/leaving/remote_shred.h"
#include "net/url.h"
#include "records/record.h"
#include "storage/program/device_id.h"
#include "storage/program/enterprise_access.h"
#include "storage/program/enterprise_state.h"
#include "storage/program/legal_holds.h"
#include "storage/program/settings.h"
#include "storage/storage.h"

#include <algorithm>

namespace vembra::enterprise {

using protocol::EnterpriseHeartbeatResponse;
using protocol::RemoteShredCommand;
using protocol::ShredReceipt;
using storage::Connection;

// A device that isn't the organisation's own is turned away where only those are admitted.
static Result<void> check_admission(
    storage::Storage& storage, Device const& device, protocol::SignedPolicyEnvelope const& policy)
{
    if (policy.byod_policy_mode != protocol::ByodPolicyMode::ManagedOnly || device.is_managed())
        return {};
    TRY(storage.write_system(
        [&](Connection& system) { return storage::lock_tenant_read_access(system, policy.tenant_id); }));
    return fail(ErrorCode::Locked, "ManagedOnly BYOD policy requires an MDM-managed corporate device");
}

// An order to save and then to erase is handed out until it is done. One that isn't for a whole day was withdrawn, or
// forgotten, and would keep the organisation's vaults closed for good.
static Result<void> end_withdrawn_order(
    storage::Storage& storage, std::string_view tenant, std::vector<RemoteShredCommand> const& given)
{
    std::string const setting = "enterprise_order_missed_since:" + std::string(tenant);
    int64_t const now = storage.clock().now_ms();
    return storage.write_system([&](Connection& system) -> Result<void> {
        auto const access = TRY(storage::find_tenant_access(system, tenant));
        if (!access || !access->pending_shred_command_id)
            return {};
        std::string const& order = *access->pending_shred_command_id;
        auto const missed_since = text::number<int64_t>(TRY(storage::get_setting(system, setting)).value_or(""));
        bool const is_missed = std::ranges::find(given, order, &RemoteShredCommand::command_id) == given.end()
            && !TRY(storage::find_remote_shred(system, tenant, order)); // what has begun is finished
        if (!is_missed || !missed_since)
            return storage::set_setting(system, setting, is_missed ? std::to_string(now) : "");
        if (now - *missed_since < DAY_MS)
            return {};
        for (std::string const& held : TRY(storage::list_held_vaults(system)))
            TRY(storage::release_shred_legal_hold(system, order, VaultId(held)));
        TRY(storage::clear_pending_shred(system, tenant));
        return storage::set_setting(system, setting, "");
    });
}

Result<std::vector<ShredReceipt>> run_enterprise_heartbeat(
    storage::Storage& storage, Device const& device, std::stop_token stop)
{
    ControlPlane const plane = TRY(device.control_plane());
    auto const answer = TRY(plane.ask<EnterpriseHeartbeatResponse>(
        operation::HEARTBEAT, {.rest = "?device_id=" + net::percent_encoded(plane.device_id())}, stop));
    auto const& policy = answer.policy_envelope;
    TRY(refuse_other_organisation(storage, policy));
    TRY(apply_policy_envelope(storage, policy, device.anchors(), {plane.url()}, NotNewer::SameSaysNothingNew));
    TRY(storage.write_system([&](Connection& system) {
        return storage::record_user_authz_epoch(system, policy.tenant_id, answer.min_user_authz_epoch);
    }));
    TRY(check_admission(storage, device, policy));

    std::vector<ShredReceipt> receipts;
    for (RemoteShredCommand const& command : answer.pending_shred_commands) {
        if (stop.stop_requested())
            break;
        if (text::trim(command.tenant_id) != text::trim(policy.tenant_id)) {
            log::warn("vembra_enterprise", "Order '{}' is about another organisation", command.command_id);
            continue;
        }
        auto receipt = follow_order(storage, device, command);
        if (!receipt) // one that isn't for this device must not stand in the way of one that is
            log::warn(
                "vembra_enterprise", "Order '{}' isn't carried out: {}", command.command_id, receipt.error().message);
        else if (*receipt)
            receipts.push_back(std::move(**receipt));
    }
    TRY(end_withdrawn_order(storage, text::trim(policy.tenant_id), answer.pending_shred_commands));
    return receipts;
}

Result<std::optional<ShredReceipt>> follow_order(
    storage::Storage& storage, Device const& device, RemoteShredCommand const& command)
{
    auto const trusted = TRY(authority_keys_of(storage, device.anchors(), command.tenant_id));
    auto const key = TRY(load_device_signing_key(storage));
    // Another organisation's control plane hears nothing of it.
    bool const is_asked = TRY(configured_tenant(storage)) == text::trim(command.tenant_id);
    auto const plane = is_asked ? device.control_plane() : fail(ErrorCode::NotFound, "It isn't asked any more");
    RemoteShredOutcome outcome =
        TRY(handle_remote_shred({.storage = storage,
                                    .authority_keys = trusted,
                                    .device_key = key,
                                    .device_id = TRY(storage::get_or_create_device_id(storage)),
                                    .control_plane = plane ? &*plane : nullptr},
            command));
    return std::move(outcome.receipt);
}

Result<std::vector<ShredReceipt>> finish_pending_order(storage::Storage& storage, Device const& device)
{
    std::vector<ShredReceipt> receipts;
    for (std::string const& text : TRY(storage.read_system(storage::list_pending_shreds))) {
        auto const order = TRY(records::deserialize<RemoteShredCommand>(text));
        bool const has_begun = TRY(storage.read_system([&](Connection& system) {
            return storage::find_remote_shred(system, order.tenant_id, order.command_id);
        })).has_value();
        // What isn't saved yet waits for the control plane, which gives a fresh address for it.
        if (!has_begun && order.mode.kind == protocol::ShredMode::Kind::LegalHoldQuiesceAndShred)
            continue;
        if (auto receipt = TRY(follow_order(storage, device, order)))
            receipts.push_back(std::move(*receipt));
    }
    return receipts;
}

} // namespace vembra::enterprise
