#include "protocol/remote_shred.h"

#include "crypto/signature.h"

#include <algorithm>
#include <array>

namespace vembra::protocol {

static constexpr std::array<std::string_view, 3> MODES {
    "ImmediateShred", "LegalHoldQuiesceAndShred", "EmergencyOverrideSkipFlush"};
static constexpr std::string_view ALL_OF_IT = "AllOrgAndSpaces";
static constexpr std::string_view SOME_SPACES = "Spaces";

// The order of the members matters to a signature only, where they are sorted.
enum class MemberOrder { AsListed, Sorted };

static void write_mode(json::Writer& writer, ShredMode const& mode, MemberOrder order)
{
    std::string_view const name = MODES.at(size_t(mode.kind));
    if (mode.kind == ShredMode::Kind::ImmediateShred)
        return writer.write(name);
    writer.begin_object();
    writer.key(name);
    writer.begin_object();
    if (mode.kind == ShredMode::Kind::EmergencyOverrideSkipFlush) {
        writer.member("admin_approval_sig_hex", mode.admin_approval_sig_hex);
    } else {
        if (order == MemberOrder::AsListed)
            writer.member("worm_upload_presigned_url", mode.worm_upload_presigned_url);
        writer.member("flush_timeout_secs", mode.flush_timeout_secs);
        if (order == MemberOrder::Sorted)
            writer.member("worm_upload_presigned_url", mode.worm_upload_presigned_url);
    }
    writer.end_object();
    writer.end_object();
}

void write_value(json::Writer& writer, ShredMode const& mode)
{
    write_mode(writer, mode, MemberOrder::AsListed);
}

namespace {

struct FlushFields {
    std::string worm_upload_presigned_url;
    uint16_t flush_timeout_secs = 0;
    static records::RecordTable const& record()
    {
        static records::RecordTable const table("LegalHoldQuiesceAndShred", "",
            {records::field(&FlushFields::worm_upload_presigned_url, "").as("worm_upload_presigned_url"),
                records::field(&FlushFields::flush_timeout_secs, "").as("flush_timeout_secs")});
        return table;
    }
};

struct OverrideFields {
    std::string admin_approval_sig_hex;
    static records::RecordTable const& record()
    {
        static records::RecordTable const table("EmergencyOverrideSkipFlush", "",
            {records::field(&OverrideFields::admin_approval_sig_hex, "").as("admin_approval_sig_hex")});
        return table;
    }
};

} // namespace

// A variant is its name, or an object whose one member has that name.
template <typename Function>
static Result<void> read_variant(json::Reader& reader, std::string_view bare, Function&& read_fields)
{
    if (reader.peek() == json::Reader::Kind::String) {
        std::string name;
        TRY(reader.read(name));
        if (name != bare)
            return fail(ErrorCode::Invalid, "unknown variant");
        return {};
    }
    size_t members = 0;
    TRY(reader.object([&](std::string_view name) -> Result<void> {
        if (++members > 1)
            return fail(ErrorCode::Invalid, "expected a single variant");
        return read_fields(name);
    }));
    if (members == 0)
        return fail(ErrorCode::Invalid, "expected a variant");
    return {};
}

Result<void> read_value(json::Reader& reader, ShredMode& mode)
{
    mode = {};
    return read_variant(reader, MODES.front(), [&](std::string_view name) -> Result<void> {
        if (name == MODES[1]) {
            FlushFields fields;
            TRY(records::read_value(reader, fields));
            mode = {.kind = ShredMode::Kind::LegalHoldQuiesceAndShred,
                .worm_upload_presigned_url = std::move(fields.worm_upload_presigned_url),
                .flush_timeout_secs = fields.flush_timeout_secs};
            return {};
        }
        if (name != MODES[2])
            return fail(ErrorCode::Invalid, "unknown variant");
        OverrideFields fields;
        TRY(records::read_value(reader, fields));
        mode = {.kind = ShredMode::Kind::EmergencyOverrideSkipFlush,
            .admin_approval_sig_hex = std::move(fields.admin_approval_sig_hex)};
        return {};
    });
}

void write_value(json::Writer& writer, ShredScope const& scope)
{
    if (!scope.spaces)
        return writer.write(ALL_OF_IT);
    writer.begin_object();
    writer.member(SOME_SPACES, *scope.spaces);
    writer.end_object();
}

Result<void> read_value(json::Reader& reader, ShredScope& scope)
{
    scope = {};
    return read_variant(reader, ALL_OF_IT, [&](std::string_view name) -> Result<void> {
        if (name != SOME_SPACES)
            return fail(ErrorCode::Invalid, "unknown variant");
        return reader.read(scope.spaces.emplace());
    });
}

records::RecordTable const& RemoteShredCommand::record()
{
    using C = RemoteShredCommand;
    using records::field;
    static records::RecordTable const table("RemoteShredCommand", "",
        {
            field(&C::command_id, "").as("command_id"),
            field(&C::tenant_id, "").as("tenant_id"),
            field(&C::target_user_id, "").as("target_user_id"),
            field(&C::target_device_id, "").as("target_device_id"),
            field(&C::mode, "").as("mode"),
            field(&C::scope, "").as("scope"),
            field(&C::reason, "").as("reason"),
            field(&C::issued_at_unix, "").as("issued_at_unix"),
            field(&C::ed25519_sig_hex, "").as("ed25519_sig_hex"),
        });
    return table;
}

// Everything but the signature, with the keys in the order of their bytes.
std::string RemoteShredCommand::signed_text() const
{
    std::string text;
    json::Writer writer(text);
    writer.begin_object();
    writer.member("command_id", command_id);
    writer.member("issued_at_unix", issued_at_unix);
    writer.key("mode");
    write_mode(writer, mode, MemberOrder::Sorted);
    writer.member("reason", reason);
    writer.key("scope");
    write_value(writer, scope);
    writer.member("target_device_id", target_device_id);
    writer.member("target_user_id", target_user_id);
    writer.member("tenant_id", tenant_id);
    writer.end_object();
    return text;
}

Result<void> RemoteShredCommand::verify(std::string_view authority_key_hex) const
{
    auto const key = hex_decode(authority_key_hex);
    if (!key || key->size() != 32)
        return fail(ErrorCode::Invalid, "Invalid verifying key hex");
    if (!crypto::is_strong_public_key(*key))
        return fail(ErrorCode::Invalid, "Weak Ed25519 public key rejected");
    auto const signature = hex_decode(ed25519_sig_hex);
    if (!signature || signature->size() != 64)
        return fail(ErrorCode::Invalid, "Invalid signature hex");
    if (!crypto::verify_signature(*key, bytes_of(signed_text()), *signature))
        return fail(ErrorCode::Invalid, "RemoteShredCommand signature verification failed");
    return {};
}

records::RecordTable const& ShredReceipt::record()
{
    using R = ShredReceipt;
    using records::field;
    static records::RecordTable const table("ShredReceipt", "",
        {
            field(&R::command_id, "").as("commandId"),
            field(&R::tenant_id, "").as("tenantId"),
            field(&R::target_user_id, "").as("targetUserId"),
            field(&R::device_id, "").as("deviceId"),
            field(&R::wiped_vault_ids, "").as("wipedVaultIds"),
            field(&R::wiped_files_count, "").as("wipedFilesCount"),
            field(&R::personal_vault_intact, "").as("personalVaultIntact"),
            field(&R::completed_at_unix, "").as("completedAtUnix"),
            field(&R::receipt_blake3_hex, "").as("receiptBlake3Hex"),
            field(&R::device_pubkey_hex, "").as("devicePubkeyHex"),
            field(&R::ed25519_sig_hex, "").as("ed25519SigHex"),
        });
    return table;
}

std::string ShredReceipt::signing_payload() const
{
    std::string text;
    json::Writer writer(text);
    writer.begin_object();
    writer.member("command_id", command_id);
    writer.member("completed_at_unix", completed_at_unix);
    writer.member("device_id", device_id);
    writer.member("device_pubkey_hex", device_pubkey_hex);
    writer.member("personal_vault_intact", personal_vault_intact);
    writer.member("receipt_blake3_hex", receipt_blake3_hex);
    writer.member("target_user_id", target_user_id);
    writer.member("tenant_id", tenant_id);
    writer.member("wiped_files_count", wiped_files_count);
    writer.member("wiped_vault_ids", wiped_vault_ids);
    writer.end_object();
    return text;
}

} // namespace vembra::protocol
