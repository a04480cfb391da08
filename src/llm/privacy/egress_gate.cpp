#include "llm/privacy/egress_gate.h"

#include "base/text.h"
#include "crypto/hash.h"
#include "enterprise/local_policy.h"
#include "llm/privacy/secret_patterns.h"
#include "rules/personal_data.h"
#include "storage/program/audit_log.h"
#include "storage/storage.h"

#include <fmt/format.h>
#include <nlohmann/json.hpp>
#include <set>

namespace vembra::llm {

static Result<void> refuse_by_policy(
    storage::Storage& storage, records::VaultProfile const& vault, std::string_view advice)
{
    if (vault.allows_cloud_models())
        return {};
    storage::note_audit_event(storage, VaultId(vault.vault_id), "CLOUD_LLM_BLOCKED_HIPAA",
        "Cloud LLM dispatch rejected by HIPAA Strict dual-vault compliance gate.");
    return fail(ErrorCode::Invalid,
        fmt::format("HIPAA Strict compliance policy prohibits cloud LLM dispatch for vault '{}'. Please {}.",
            vault.vault_id, advice));
}

Result<void> enforce_vault_cloud_policy(storage::Storage& storage, records::VaultProfile const& vault)
{
    return refuse_by_policy(storage, vault, "use Local AI or Instant Search (Offline)");
}

// Of terms that end at the same place the longest goes, and the one that ends first goes first.
static std::string without_terms(std::string_view text, std::vector<std::string> const& terms)
{
    std::string result;
    while (!text.empty()) {
        size_t first_end = text.npos, begin = 0;
        for (std::string const& term : terms) {
            size_t const at = text::find_ignoring_ascii_case(text, term);
            if (at == text.npos)
                continue;
            size_t const end = at + term.size();
            if (end < first_end || (end == first_end && at < begin)) {
                first_end = end;
                begin = at;
            }
        }
        if (first_end == text.npos)
            break;
        result.append(text.substr(0, begin)).append("[DLP_TERM_REDACTED]");
        text.remove_prefix(first_end);
    }
    return result.append(text);
}

Result<std::string> text_for_dispatch(storage::Storage& storage, Clock const& clock, std::string_view text)
{
    std::string result = rules::redact_phi(text, true).text;
    replace_secrets(result, "[SECRET_REDACTED]");
    return without_terms(result, TRY(load_custom_dlp_terms(storage, clock)));
}

Result<std::string> authorize_cloud_dispatch(
    storage::Storage& storage, Clock const& clock, records::VaultProfile const& vault, std::string_view text)
{
    TRY(refuse_by_policy(storage, vault, "switch to Tier 1 Local Ollama or Tier 3 Offline Extractive Synthesizer"));
    std::string result = TRY(text_for_dispatch(storage, clock, text));
    storage::note_audit_event(storage, VaultId(vault.vault_id), "CLOUD_LLM_DISPATCH_APPROVED",
        fmt::format("Cloud LLM egress approved for vault '{}' (prompt blake3: {})", vault.vault_id,
            crypto::blake3_hex(bytes_of(result))));
    return result;
}

Result<std::vector<std::string>> load_custom_dlp_terms(storage::Storage& storage, Clock const& clock)
{
    std::vector<std::string> terms;
    std::set<std::string> seen;
    for (enterprise::LocalPolicy const& policy : TRY(enterprise::load_local_policies(storage, clock))) {
        auto const document = nlohmann::json::parse(policy.document, nullptr, false);
        if (!document.is_object() || !document.contains("customDlpTerms") || !document["customDlpTerms"].is_array())
            continue;
        for (auto const& element : document["customDlpTerms"]) {
            std::string const term(element.is_string() ? text::trim(element.get_ref<std::string const&>()) : "");
            if (!term.empty() && seen.insert(text::lower(term)).second)
                terms.push_back(term);
        }
    }
    return terms;
}

} // namespace vembra::llm
