#pragma once

#include "records/compliance_mode.h"
#include "records/record.h"

#include <cstdint>
#include <string>

namespace vembra::records {

enum class VaultKind : uint8_t { Personal, Organization };
VaultKind parse_vault_kind(std::string_view); // Personal for every unknown text
EnumTexts const& texts_of(VaultKind);

// What a vault is and how it is kept. Its key lies in the same row, but is no part of this.
struct VaultProfile {
    std::string vault_id;
    std::string display_name;
    VaultKind kind = VaultKind::Personal;
    ComplianceMode compliance_mode = ComplianceMode::Standard;
    uint32_t retention_days = 0; // 0 keeps everything
    bool allow_cloud_llm = true;
    std::string sync_provider = "local";
    uint64_t key_generation = 1;
    int64_t created_at_ms = 0;
    int64_t updated_at_ms = 0;

    bool allows_cloud_models() const { return allow_cloud_llm && compliance_mode != ComplianceMode::HipaaStrict; }

    static RecordTable const& record();
    bool operator==(VaultProfile const&) const = default;
};

// A vault's key as it lies on disk while only a passphrase opens it.
struct KeyWrappingResult {
    std::string algorithm;
    std::string salt_hex;
    std::string nonce_hex;
    std::string ciphertext_hex;
    uint32_t memory_cost_kib = 0;
    uint32_t iterations = 1;
    uint32_t parallelism = 1;

    static RecordTable const& record();
};

} // namespace vembra::records
