#include "enterprise/leaving/receipt_key.h"

#include "storage/program/settings.h"
#include "storage/storage.h"

namespace vembra::enterprise {

Result<crypto::SigningKey> load_device_signing_key(storage::Storage& storage)
{
    constexpr std::string_view SEED = "enterprise_device_ed25519_seed";
    // Another program may be making it, too.
    auto const key = TRY(storage.write_system([&](storage::Connection& system) -> Result<SecretBytes> {
        auto const stored = TRY(storage::get_setting(system, SEED));
        auto seed = stored ? hex_decode(*stored) : std::nullopt;
        if (seed && seed->size() == crypto::SigningKey::SEED_SIZE)
            return SecretBytes(*seed);
        SecretBytes fresh = SecretBytes::random(crypto::SigningKey::SEED_SIZE);
        WipedText const digits(hex_encode(fresh.view()));
        TRY(storage::set_setting(system, SEED, digits.text()));
        return fresh;
    }));
    return crypto::SigningKey::from_seed(key.view());
}

} // namespace vembra::enterprise
