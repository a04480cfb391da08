#include "storage/vaults/wrapped_key.h"

#include "crypto/hash.h"
#include "crypto/labels.h"
#include "crypto/passphrase.h"

#include <fmt/format.h>

namespace vembra::storage {

Result<records::KeyWrappingResult> wrap_key(VaultId const& vault, SecretBytes const& key, std::string_view passphrase)
{
    using crypto::PassphraseSeal;
    PassphraseSeal const seal = TRY(PassphraseSeal::make(passphrase, key, bytes_of(vault.text())));
    return records::KeyWrappingResult {
        .algorithm = std::string(PassphraseSeal::ALGORITHM),
        .salt_hex = hex_encode(seal.salt),
        .nonce_hex = hex_encode(seal.nonce),
        .ciphertext_hex = hex_encode(seal.sealed),
        .memory_cost_kib = PassphraseSeal::MEMORY_KIB,
        .iterations = PassphraseSeal::PASSES,
        .parallelism = PassphraseSeal::LANES,
    };
}

Result<SecretBytes> unwrap_key(
    VaultId const& vault, records::KeyWrappingResult const& wrapped, std::string_view passphrase)
{
    crypto::PassphraseSeal seal;
    for (auto const& [part, digits, name] :
        {std::tuple(&seal.salt, &wrapped.salt_hex, "salt_hex"), {&seal.nonce, &wrapped.nonce_hex, "nonce_hex"},
            {&seal.sealed, &wrapped.ciphertext_hex, "ciphertext_hex"}}) {
        auto decoded = hex_decode(*digits);
        if (!decoded)
            return fail(ErrorCode::Unreadable, fmt::format("Invalid {} in wrapped key", name));
        *part = std::move(*decoded);
    }
    SecretBytes key = TRY(seal.open(passphrase, bytes_of(vault.text())));
    if (key.size() != VAULT_KEY_SIZE)
        return fail(ErrorCode::Unreadable,
            fmt::format("Unexpected unwrapped DEK length: expected {}, got {}", VAULT_KEY_SIZE, key.size()));
    return key;
}

std::string check_of_key(SecretBytes const& key)
{
    return hex_encode(crypto::derive_key(crypto::labels::VAULT_KEY_CHECK, key.view()).view());
}

} // namespace vembra::storage
