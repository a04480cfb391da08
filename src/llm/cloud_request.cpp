#include "llm/cloud_request.h"

#include "crypto/hash.h"
#include "llm/privacy/egress_gate.h"
#include "platform/data_folders.h"
#include "storage/program/audit_log.h"

#include <fmt/format.h>

namespace vembra::llm {

Result<CloudRequest> CloudRequest::approve(storage::Storage& storage, Clock const& clock,
    records::VaultProfile const& vault, std::string_view system_prompt, std::vector<ChatTurn> turns)
{
    TRY(enforce_vault_cloud_policy(storage, vault));
    auto custom_terms = TRY(load_custom_dlp_terms(storage, clock));
    constexpr std::string_view NOBODYS_HOME = "/root";
    if (auto const home = platform::home_folder(); home && home->native().size() > NOBODYS_HOME.size())
        custom_terms.push_back(home->native()); // paths begin with its owner's name
    CloudRequest request(redact_request(system_prompt, std::move(turns), custom_terms));
    storage::note_audit_event(storage, VaultId(vault.vault_id), "CLOUD_LLM_DISPATCH_APPROVED",
        fmt::format("HybridPrivacyRouter cloud egress approved for vault '{}' (prompt blake3: {})", vault.vault_id,
            crypto::blake3_hex(bytes_of(request.system_prompt()))));
    return request;
}

} // namespace vembra::llm
