#include "enterprise/leaving/remote_shred.h"

#include "base/log.h"
#include "base/text.h"
#include "crypto/labels.h"
#include "enterprise/control_plane.h"
#include "enterprise/leaving/escrow.h"
#include "enterprise/leaving/shredding.h"
#include "enterprise/policy_sync.h"
#include "net/url.h"
#include "records/record.h"
#include "storage/program/enterprise_access.h"
#include "storage/storage.h"

#include <algorithm>
#include <fmt/format.h>
#include <mutex>
#include <nlohmann/json.hpp>

namespace vembra::enterprise {

using protocol::RemoteShredCommand;
using protocol::ShredMode;
using protocol::ShredReceipt;

static bool is_signed_by_one_of(std::vector<std::string> const& keys, std::string_view message, ByteView signature)
{
    return std::ranges::any_of(keys, [&](std::string const& trusted) {
        auto const key = hex_decode(trusted);
        return key && crypto::verify_signature(*key, bytes_of(message), signature);
    });
}

static std::optional<Bytes> signature_in(std::string_view hex)
{
    constexpr size_t SIGNATURE_SIZE = 64;
    auto signature = hex_decode(hex);
    return signature && signature->size() == SIGNATURE_SIZE ? std::move(signature) : std::nullopt;
}

// Erasing what isn't saved needs two people.
static Result<void> check_approval(ShredContext const& context, RemoteShredCommand const& command)
{
    auto const admins = TRY(context.storage.read_system(
        [&](storage::Connection& system) { return storage::security_admin_keys(system, command.tenant_id); }));
    if (admins.empty())
        return fail(ErrorCode::Invalid,
            "EmergencyOverrideSkipFlush rejected: no trusted SecurityAdmin Ed25519 public keys configured");
    auto const signature = signature_in(command.mode.admin_approval_sig_hex);
    if (!signature)
        return fail(ErrorCode::Invalid, "Invalid admin_approval_sig_hex in EmergencyOverrideSkipFlush");
    std::string const message = fmt::format("{}{}:{}:{}", crypto::labels::ADMIN_APPROVES_SHRED, command.tenant_id,
        command.command_id, command.target_user_id);
    if (!is_signed_by_one_of(admins, message, *signature))
        return fail(ErrorCode::Invalid, "EmergencyOverrideSkipFlush rejected: SecurityAdmin Ed25519 signature invalid");
    return {};
}

static constexpr Operation ACKNOWLEDGE_ARCHIVE {"POST", "/v1/enterprise/shred/",
    "WORM flush ack request failed: ", "WORM flush ack failed", "Invalid WormFlushAckResponse JSON: "};

static Question about(RemoteShredCommand const& command, std::string_view what, std::string body)
{
    return {.rest = net::percent_encoded(command.command_id) + std::string(what), .body = std::move(body)};
}

namespace {
struct Upload {
    std::string etag;
    std::optional<std::string> version_id;
};
} // namespace

static Result<Upload> put_worm_archive(ControlPlane const& plane, ShredMode const& mode, Bytes const& archive)
{
    auto const answer = plane.client().send({
        .url = mode.worm_upload_presigned_url,
        .method = "PUT",
        .body = std::string(text_of(archive)),
        .time_limit = std::chrono::seconds(std::clamp<int>(mode.flush_timeout_secs, 5, 15)),
    });
    if (!answer)
        return fail(answer.error().prefixed("Offline or WORM S3 PUT error: "));
    if (!answer->is_success())
        return fail(ErrorCode::Network, fmt::format("WORM S3 PUT returned HTTP {}", answer->status));
    std::string_view const version = answer->header("x-amz-version-id");
    return Upload {std::string(text::trim_chars(answer->header("etag"), "\"")),
        version.empty() ? std::nullopt : std::optional(std::string(version))};
}

// The part of an object's name that tells whose it is: ".../tenants/acme/...".
static std::string tenant_in(std::string const& object_key)
{
    constexpr std::string_view BEFORE = "/tenants/";
    size_t const at = object_key.find(BEFORE);
    if (at == std::string::npos)
        return {};
    std::string const rest = object_key.substr(at + BEFORE.size());
    size_t const end = rest.find('/');
    return end == std::string::npos ? std::string() : rest.substr(0, end);
}

// Only its authority can say that the organisation has the archive.
static Result<void> check_acknowledgement(ShredContext const& context, RemoteShredCommand const& command,
    WormEscrowArchive const& archive, std::string const& text)
{
    using Json = nlohmann::json;
    Json const answer = Json::parse(text, nullptr, false);
    if (answer.is_discarded())
        return fail(ErrorCode::Invalid, std::string(ACKNOWLEDGE_ARCHIVE.unreadable) + "it isn't JSON");
    auto const text_at = [&](char const* key) {
        auto const found = answer.is_object() ? answer.find(key) : answer.end();
        return found != answer.end() && found->is_string() ? found->get<std::string>() : std::string();
    };
    if (!answer.is_object() || answer.value("wormFlushAck", Json()) != Json(true))
        return fail(ErrorCode::Invalid, "Server rejected WORM flush ack");
    auto const signature = signature_in(text_at("serverSigHex"));
    if (!signature)
        return fail(ErrorCode::Invalid, "Invalid serverSigHex in WormFlushAckResponse");
    Json const time = answer.value("ackAtUnix", Json());
    std::string const message = fmt::format("{}{}:{}:{}:{}:{}", crypto::labels::ARCHIVE_ARRIVED, command.command_id,
        tenant_in(text_at("s3ObjectKey")), text_at("etag"), archive.blake3_hex,
        time.is_number_integer() ? time.get<int64_t>() : 0);
    if (!is_signed_by_one_of(context.authority_keys, message, *signature))
        return fail(ErrorCode::Invalid, "WormFlushAckResponse Ed25519 signature verification failed");
    return {};
}

// Success means that the organisation has said to have it.
static Result<void> save_first(ShredContext const& context, RemoteShredCommand const& command)
{
    if (!context.control_plane)
        return fail(ErrorCode::Network, "The control plane isn't configured");
    WormEscrowArchive const archive = TRY(export_vault_archive(context.storage, command));
    Upload const upload = TRY(put_worm_archive(*context.control_plane, command.mode, archive.bytes));
    nlohmann::json const told {{"commandId", command.command_id}, {"etag", upload.etag},
        {"versionId", upload.version_id ? nlohmann::json(*upload.version_id) : nlohmann::json()},
        {"blake3Hex", archive.blake3_hex}, {"byteLen", archive.bytes.size()},
        {"unsyncedOpsCount", archive.unsynced_ops_count}};
    auto acknowledged =
        context.control_plane->send(ACKNOWLEDGE_ARCHIVE, about(command, "/worm-flush-ack", told.dump()));
    auto const checked = acknowledged ? check_acknowledgement(context, command, archive, *acknowledged)
                                      : Result<void>(fail(acknowledged.error()));
    return checked ? checked : fail(checked.error().prefixed("WORM flush ack deferred: "));
}

// The order is given again until the control plane has its receipt. After that there is nothing left to talk about.
static void send_receipt(ShredContext const& context, RemoteShredCommand const& command, ShredReceipt const& receipt)
{
    if (!context.control_plane)
        return;
    auto const told =
        context.control_plane->send(operation::ACKNOWLEDGE_SHRED, about(command, "/ack", records::serialize(receipt)));
    if (!told)
        return log::warn("vembra_enterprise", "The receipt of order '{}' hasn't arrived yet: {}", command.command_id,
            told.error().message);
    if (command.scope.spaces)
        return;
    if (auto const left = forget_control_plane(context.storage, text::trim(command.tenant_id)); !left)
        log::warn("vembra_enterprise", "The organisation's control plane is still asked: {}", left.error().message);
}

Result<RemoteShredOutcome> handle_remote_shred(ShredContext const& context, RemoteShredCommand const& command)
{
    using Kind = RemoteShredOutcome::Kind;
    static std::mutex one_at_a_time; // the same order may come in two ways at once
    std::scoped_lock const lock(one_at_a_time);

    Shredding shredding(context, command);
    TRY(shredding.check());
    RemoteShredOutcome outcome;
    outcome.receipt = shredding.earlier_receipt();
    switch (command.mode.kind) {
    case ShredMode::Kind::ImmediateShred:
        outcome.kind = Kind::ImmediateCompleted;
        if (!outcome.receipt)
            TRY(shredding.refuse_under_hold());
        break;
    case ShredMode::Kind::EmergencyOverrideSkipFlush:
        outcome.kind = Kind::EmergencyCompleted;
        if (!outcome.receipt)
            TRY(check_approval(context, command));
        break;
    case ShredMode::Kind::LegalHoldQuiesceAndShred:
        outcome.kind = Kind::LegalHoldCompleted;
        if (outcome.receipt || shredding.has_begun())
            break;
        TRY(shredding.quiesce());
        if (auto const saved = save_first(context, command); !saved) {
            log::warn("vembra_enterprise", "Order '{}' waits: {}", command.command_id, saved.error().message);
            return RemoteShredOutcome {.kind = Kind::LegalHoldDeferred, .reason = saved.error().message};
        }
        break;
    }
    if (!outcome.receipt)
        outcome.receipt = TRY(shredding.run());
    send_receipt(context, command, *outcome.receipt);
    return outcome;
}

} // namespace vembra::enterprise
