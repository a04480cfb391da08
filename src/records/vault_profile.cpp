#include "records/vault_profile.h"

#include "base/lists.h"
#include "base/text.h"

namespace vembra::records {

VaultKind parse_vault_kind(std::string_view text)
{
    bool const is_organisation = is_one_of(text::ascii_lower(text::trim(text)), {"organization", "org", "enterprise"});
    return is_organisation ? VaultKind::Organization : VaultKind::Personal;
}

EnumTexts const& texts_of(VaultKind)
{
    static EnumTexts const texts {
        .names = {"personal", "organization"},
        .from_column = [](std::string_view text) { return int(parse_vault_kind(text)); },
    };
    return texts;
}

RecordTable const& VaultProfile::record()
{
    using V = VaultProfile;
    static RecordTable const table("VaultProfile", "vault_profiles",
        {
            field(&V::vault_id, "vault_id"),
            field(&V::display_name, "display_name"),
            field(&V::kind, "vault_kind").as("kind"),
            field(&V::compliance_mode, "compliance_mode"),
            field(&V::retention_days, "retention_days"),
            field(&V::allow_cloud_llm, "allow_cloud_llm"),
            field(&V::sync_provider, "sync_provider"),
            field(&V::key_generation, "key_generation"),
            field(&V::created_at_ms, "created_at_ms"),
            field(&V::updated_at_ms, "updated_at_ms"),
        });
    return table;
}

RecordTable const& KeyWrappingResult::record()
{
    using K = KeyWrappingResult;
    static RecordTable const table("KeyWrappingResult", "wrapped_vault_keys",
        {
            field(&K::algorithm, "algorithm"),
            field(&K::salt_hex, "salt_hex"),
            field(&K::nonce_hex, "nonce_hex"),
            field(&K::ciphertext_hex, "ciphertext_hex"),
            field(&K::memory_cost_kib, "memory_cost_kib"),
            field(&K::iterations, "iterations"),
            field(&K::parallelism, "parallelism"),
        });
    return table;
}

} // namespace vembra::records
