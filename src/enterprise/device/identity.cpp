#include "enterprise/device/identity.h"

#include "base/path_text.h"
#include "crypto/hpke.h"
#include "crypto/signature.h"
#include "platform/files.h"
#include "records/record.h"

#include <algorithm>
#include <fmt/format.h>

namespace fs = std::filesystem;

namespace vembra::enterprise {

namespace {
constexpr char const* FILE_NAME = "device_identity.sealed";
constexpr size_t KEY_SIZE = 32;

struct SealedDeviceIdentityDisk {
    int32_t version = 1;
    std::string attestation_kind;
    bool hardware_attested = false;
    std::optional<std::string> tpm_ek_fingerprint;
    std::string x25519_pubkey_hex;
    std::string ed25519_pubkey_hex;
    std::string sealed_secrets_hex; // the private X25519 key, and then the seed of the Ed25519 key

    static records::RecordTable const& record()
    {
        using D = SealedDeviceIdentityDisk;
        using records::field;
        static records::RecordTable const table("SealedDeviceIdentityDisk", "",
            {field(&D::version, "version"), field(&D::attestation_kind, "attestation_kind"),
                field(&D::hardware_attested, "hardware_attested"), field(&D::tpm_ek_fingerprint, "tpm_ek_fingerprint"),
                field(&D::x25519_pubkey_hex, "x25519_pubkey_hex"), field(&D::ed25519_pubkey_hex, "ed25519_pubkey_hex"),
                field(&D::sealed_secrets_hex, "sealed_secrets_hex")});
        return table;
    }
};

Result<std::string> normal_public_key(std::string_view hex, std::string_view name)
{
    auto const key = hex_decode(hex);
    if (!key || key->size() != KEY_SIZE)
        return fail(ErrorCode::Unreadable, fmt::format("Corrupted {} in existing device identity", name));
    return hex_encode(*key);
}
} // namespace

Result<std::optional<DeviceIdentity>> DeviceIdentity::load(fs::path const& data_folder)
{
    fs::path const file = data_folder / FILE_NAME;
    auto const content = platform::read_file(file);
    if (!content)
        return fail(content.error().prefixed(
            fmt::format("Failed to read existing device identity '{}': ", text_of_path(file))));
    if (!*content)
        return std::nullopt;
    auto const stored = records::deserialize<SealedDeviceIdentityDisk>(text_of(**content));
    if (!stored)
        return fail(ErrorCode::Unreadable,
            fmt::format(
                "Failed to parse existing device identity '{}': {}", text_of_path(file), stored.error().message));
    DeviceIdentity identity;
    identity.m_attestation_kind = stored->attestation_kind;
    identity.m_tpm_ek_fingerprint = stored->tpm_ek_fingerprint;
    identity.m_x25519_pubkey_hex = TRY(normal_public_key(stored->x25519_pubkey_hex, "x25519_pubkey_hex"));
    identity.m_ed25519_pubkey_hex = TRY(normal_public_key(stored->ed25519_pubkey_hex, "ed25519_pubkey_hex"));
    auto secrets = hex_decode(stored->sealed_secrets_hex);
    if (!secrets)
        return fail(ErrorCode::Unreadable, "Corrupted sealed_secrets_hex in existing device identity");
    identity.m_sealed_secrets = std::move(*secrets);
    return identity;
}

Result<DeviceIdentity> DeviceIdentity::load_or_create(fs::path const& data_folder, Sealing const& sealing)
{
    std::optional<DeviceIdentity> known = TRY(load(data_folder));
    if (!known)
        return create(data_folder / FILE_NAME, sealing);
    if (auto const secrets = known->secrets(sealing); !secrets)
        return fail(secrets.error().prefixed(
            fmt::format("Hardware unseal failed for existing device identity '{}' (refusing overwrite): ",
                text_of_path(data_folder / FILE_NAME))));
    return std::move(*known);
}

Result<DeviceIdentity> DeviceIdentity::create(fs::path const& file, Sealing const& sealing)
{
    SecretBytes const secrets = SecretBytes::random(2 * KEY_SIZE);
    SealedSecret sealed = TRY(sealing.seal_secret(secrets.view()));
    DeviceIdentity identity;
    identity.m_x25519_pubkey_hex = hex_encode(TRY(crypto::x25519_public_key(secrets.view().first(KEY_SIZE))));
    identity.m_ed25519_pubkey_hex =
        hex_encode(TRY(crypto::SigningKey::from_seed(secrets.view().subspan(KEY_SIZE))).public_key());
    identity.m_attestation_kind = sealed.attestation_kind;
    identity.m_tpm_ek_fingerprint = sealed.tpm_ek_fingerprint;
    identity.m_sealed_secrets = std::move(sealed.sealed_bytes);

    std::string const content = records::serialize(SealedDeviceIdentityDisk {
        .attestation_kind = identity.m_attestation_kind,
        .hardware_attested = identity.hardware_backed(),
        .tpm_ek_fingerprint = identity.m_tpm_ek_fingerprint,
        .x25519_pubkey_hex = identity.m_x25519_pubkey_hex,
        .ed25519_pubkey_hex = identity.m_ed25519_pubkey_hex,
        .sealed_secrets_hex = hex_encode(identity.m_sealed_secrets),
    });
    if (auto const written = platform::replace_file(file, bytes_of(content)); !written)
        return fail(written.error().prefixed("Failed to persist sealed device identity: "));
    return identity;
}

Result<SecretBytes> DeviceIdentity::secrets(Sealing const& sealing) const
{
    SecretBytes secrets = TRY(sealing.unseal_secret(m_attestation_kind, m_sealed_secrets));
    if (secrets.size() != 2 * KEY_SIZE)
        return fail(ErrorCode::Unreadable, "Corrupted sealed device identity length");
    return secrets;
}

Result<std::string> DeviceIdentity::sign(Sealing const& sealing, std::string_view message) const
{
    SecretBytes const both = TRY(secrets(sealing));
    auto const key = TRY(crypto::SigningKey::from_seed(both.view().subspan(KEY_SIZE)));
    return hex_encode(key.sign(bytes_of(message)));
}

Result<SecretBytes> DeviceIdentity::open_with_device_key(
    Sealing const& sealing, std::string_view info, std::string_view associated_data, ByteView message) const
{
    SecretBytes const both = TRY(secrets(sealing));
    return crypto::hpke_open(both.view().first(KEY_SIZE), bytes_of(info), bytes_of(associated_data), message);
}

} // namespace vembra::enterprise
