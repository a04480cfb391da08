#include "enterprise/device/sealing.h"

#include "crypto/aead.h"
#include "crypto/hash.h"
#include "crypto/labels.h"
#include "records/record.h"

#include <chrono>
#include <cstring>
#include <thread>

namespace vembra::enterprise {

static constexpr size_t KEY_SIZE = 32;
static constexpr size_t LENGTH_SIZE = 4; // of the wrapped key, before it; the least significant byte first
static constexpr uint8_t NONCE[crypto::AEAD_NONCE_SIZE] = {}; // each secret has a key of its own

// The chip serves one program after the other, and may be busy.
template <typename Ask> static auto twice(Ask&& ask) -> decltype(ask())
{
    if (auto answer = ask())
        return answer;
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    return ask();
}

Result<SealedSecret> Sealing::seal_with_tpm(ByteView secret) const
{
    Bytes const chip = TRY(twice([&] { return m_tpm->public_key(); }));
    SecretBytes const key = SecretBytes::random(KEY_SIZE);
    Bytes const wrapped = TRY(m_tpm->wrap(key.view()));
    Bytes const sealed =
        TRY(crypto::aead_seal_with_nonce(key.view(), NONCE, secret, bytes_of(crypto::labels::TPM_SEALED_SECRET)));
    Bytes blob(LENGTH_SIZE);
    for (size_t i = 0; i < LENGTH_SIZE; ++i)
        blob[i] = uint8_t(wrapped.size() >> (8 * i));
    blob.insert(blob.end(), wrapped.begin(), wrapped.end());
    blob.insert(blob.end(), sealed.begin(), sealed.end());
    return SealedSecret {std::move(blob), std::string(SEALED_BY_TPM), "tpm2:" + crypto::blake3_hex(chip)};
}

Result<SealedSecret> Sealing::seal_secret(ByteView secret) const
{
    if (m_tpm) {
        if (auto sealed = seal_with_tpm(secret))
            return sealed;
    }
    return SealedSecret {TRY(m_protector.protect(secret)), std::string(SEALED_BY_SOFTWARE), std::nullopt};
}

Result<SecretBytes> Sealing::unseal_secret(std::string_view attestation_kind, ByteView sealed) const
{
    if (attestation_kind != SEALED_BY_TPM)
        return m_protector.unprotect(sealed);
    if (sealed.size() < LENGTH_SIZE + crypto::AEAD_TAG_SIZE)
        return fail(ErrorCode::Unreadable, "Invalid TPM sealed blob");
    size_t length = 0;
    for (size_t i = 0; i < LENGTH_SIZE; ++i)
        length |= size_t(sealed[i]) << (8 * i);
    if (sealed.size() < length + LENGTH_SIZE + crypto::AEAD_TAG_SIZE)
        return fail(ErrorCode::Unreadable, "Truncated TPM sealed blob");
    if (!m_tpm)
        return fail(ErrorCode::Locked, "This secret was sealed with a TPM, and there is none");
    SecretBytes const key = TRY(twice([&] { return m_tpm->unwrap(sealed.subspan(LENGTH_SIZE, length)); }));
    if (key.size() != KEY_SIZE)
        return fail(ErrorCode::Unreadable, "TPM unsealed KEK length mismatch");

    ByteView const rest = sealed.subspan(LENGTH_SIZE + length);
    Bytes frame(sizeof NONCE + rest.size());
    std::memcpy(frame.data() + sizeof NONCE, rest.data(), rest.size());
    auto secret = crypto::decrypt_secret_frame(key.view(), frame, bytes_of(crypto::labels::TPM_SEALED_SECRET));
    if (!secret)
        return fail(ErrorCode::Unreadable, "TPM AEAD unseal failed");
    return secret;
}

namespace {
struct SealedText {
    std::string attestation_kind;
    std::string sealed_hex;

    static records::RecordTable const& record()
    {
        using S = SealedText;
        using records::field;
        static records::RecordTable const table("SealedMonotonicBootCounterDisk", "",
            {field(&S::attestation_kind, "attestation_kind"), field(&S::sealed_hex, "sealed_hex")});
        return table;
    }
};
} // namespace

Result<std::string> Sealing::seal_text(std::string_view text) const
{
    SealedSecret const sealed = TRY(seal_secret(bytes_of(text)));
    return records::serialize(SealedText {sealed.attestation_kind, hex_encode(sealed.sealed_bytes)});
}

Result<WipedText> Sealing::unseal_text(std::string_view stored) const
{
    SealedText const sealed = TRY(records::deserialize<SealedText>(stored));
    std::optional<Bytes> const bytes = hex_decode(sealed.sealed_hex);
    if (!bytes)
        return fail(ErrorCode::Unreadable, "What was sealed isn't hexadecimal");
    return WipedText(std::string(text_of(TRY(unseal_secret(sealed.attestation_kind, *bytes)).view())));
}

} // namespace vembra::enterprise
