#include "storage/vaults/column_cipher.h"

#include "base/text.h"
#include "crypto/aead.h"
#include "crypto/hash.h"
#include "crypto/labels.h"

#include <fmt/format.h>

namespace vembra::storage {

static constexpr std::string_view PREFIX = "enc:v1:";

ColumnCipher::ColumnCipher(VaultId vault, SecretBytes key)
    : m_vault(std::move(vault))
    , m_key(std::move(key))
{
}

static std::string associated_data(VaultId const& vault, std::string_view row_id)
{
    return fmt::format("{}:{}", vault.text(), row_id);
}

bool ColumnCipher::is_sealed(std::string_view stored)
{
    return stored.starts_with(PREFIX);
}

Result<std::string> ColumnCipher::seal(std::string_view row_id, std::string_view plain) const
{
    // A value that is sealed already stays; a text that only begins like one is sealed like any other.
    if (is_sealed(plain) && open(row_id, plain))
        return std::string(plain);
    Bytes const frame =
        TRY(crypto::aead_seal_with_aad(m_key.view(), bytes_of(plain), bytes_of(associated_data(m_vault, row_id))));
    return std::string(PREFIX) + hex_encode(frame);
}

Result<std::string> ColumnCipher::open(std::string_view row_id, std::string_view stored) const
{
    if (!is_sealed(stored))
        return fail(ErrorCode::Unreadable,
            fmt::format("Unprefixed plaintext or corrupt payload where encrypted column ciphertext is required (vault "
                        "'{}', row '{}')",
                m_vault.text(), row_id));
    std::optional<Bytes> const frame = hex_decode(stored.substr(PREFIX.size()));
    if (!frame)
        return fail(ErrorCode::Unreadable, "Corrupted hex in encrypted column");
    Bytes const plain =
        TRY(crypto::decrypt_aead_frame(m_key.view(), *frame, bytes_of(associated_data(m_vault, row_id))));
    if (!text::is_valid(text_of(plain)))
        return fail(ErrorCode::Unreadable, "Invalid UTF-8 in decrypted column: the text is damaged");
    return std::string(text_of(plain));
}

std::string ColumnCipher::lookup_hmac(std::string_view label, std::string_view text) const
{
    return hex_encode(crypto::Blake3::keyed(m_key.view())
                          .update(crypto::labels::LOOKUP)
                          .update("|")
                          .update(label)
                          .update("|")
                          .update(text::ascii_lower(text::trim(text)))
                          .finish());
}

} // namespace vembra::storage
