#pragma once

#include "base/result.h"
#include "base/secret_bytes.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace vembra::storage {

class Storage;

// Database keys that an organisation lends this device for a while. Whoever speaks with the organisation keeps them;
// the store asks whenever a vault of an organisation is used.
class OrganisationLeases {
public:
    struct SpaceKey {
        SecretBytes key;
        int64_t expires_at_unix = 0;
    };

    virtual ~OrganisationLeases() = default;

    // Checks the organisation's lease and holds its keys from then on. Success also when it has no lease.
    virtual Result<void> resolve_org_db_key(
        Storage&, std::string_view tenant, int64_t now_unix, uint64_t monotonic_ns) = 0;

    virtual std::optional<SecretBytes> held_organisation_key(std::string_view tenant) = 0;
    virtual std::optional<SpaceKey> held_space_key(std::string_view space) = 0;
    virtual void forget_space_key(std::string_view space) = 0;
    // What the members of a space seal for one another: the newest key first, then those that it has replaced.
    virtual std::vector<SecretBytes> shared_space_keys(std::string_view space)
    {
        std::vector<SecretBytes> keys;
        if (auto held = held_space_key(space))
            keys.push_back(std::move(held->key));
        return keys;
    }
    virtual void forget_tenant(std::string_view) { } // all that the organisation has lent

    // For spaces that are erased here: their keys are neither held nor stored any more.
    virtual Result<void> erase_space_keys(
        Storage&, std::string_view /* tenant */, std::vector<std::string> const& /* spaces */)
    {
        return {};
    }

    // Without the organisation's leave, for an export that must reach a vault while it is closed to everybody else.
    virtual std::optional<SecretBytes> stored_organisation_key(Storage&, std::string_view tenant) = 0;
    virtual std::optional<SecretBytes> stored_space_key(Storage&, std::string_view /* tenant */, std::string_view)
    {
        return std::nullopt;
    }
};

} // namespace vembra::storage
