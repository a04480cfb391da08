#include "daemon/care/usage_reports.h"

#include "base/lists.h"
#include "base/text.h"
#include "platform/environment.h"
#include "storage/program/enterprise_state.h"
#include "storage/program/settings.h"
#include "storage/storage.h"
#include "storage/vaults/vault_profiles.h"

#include <algorithm>

namespace vembra::daemon {

using storage::Storage;

static constexpr std::string_view OPT_IN = "anonymous_telemetry_opt_in";

records::RecordTable const& AnonymousTelemetryStatus::record()
{
    using S = AnonymousTelemetryStatus;
    using records::field;
    static records::RecordTable const table("AnonymousTelemetryStatus", "",
        {field(&S::enabled, "enabled"), field(&S::policy_blocked, "policy_blocked"),
            field(&S::block_reason, "block_reason")});
    return table;
}

static Result<std::string> setting(Storage& storage, std::string_view key)
{
    return std::string(text::trim(TRY(storage::get_setting(storage, key)).value_or("")));
}

static Result<bool> has_strict_vault(Storage& storage)
{
    return std::ranges::any_of(TRY(storage::list_vault_profiles(storage)),
        [](records::VaultProfile const& vault) { return vault.compliance_mode == ComplianceMode::HipaaStrict; });
}

static Result<bool> has_policy_against_it(Storage& storage)
{
    return std::ranges::any_of(TRY(storage.read_system(storage::list_org_policy_manifests)),
        [](storage::OrgPolicyManifest const& policy) { return policy.enforce_hipaa || !policy.allow_cloud_sync; });
}

// A preset of the installation says so, or the policy of the organisation that the device belongs to.
static Result<bool> keeps_nothing_on_disk(Storage& storage)
{
    return text::equals_ignoring_ascii_case(TRY(setting(storage, "enterprise_byod_policy_mode")), "zero_disk_byod")
        || TRY(storage.read_system(storage::load_enterprise_state)).zero_disk();
}

std::optional<std::string> telemetry_block_reason(Storage& storage)
{
    if (platform::is_air_gapped())
        return "Air-gapped VPC mode disables all outbound telemetry.";
    struct {
        Result<bool> (*applies)(Storage&);
        char const* reason;
    } constexpr RULES[] = {
        {has_strict_vault, "HipaaStrict compliance mode permanently blocks telemetry."},
        {has_policy_against_it, "Enrolled organization policy disables telemetry."},
        {keeps_nothing_on_disk, "ZeroDiskByod policy disables telemetry."},
    };
    for (auto const& rule : RULES) {
        auto const applies = rule.applies(storage);
        if (!applies)
            return "Whether a policy disables telemetry can't be read.";
        if (*applies)
            return rule.reason;
    }
    return std::nullopt;
}

AnonymousTelemetryStatus anonymous_telemetry_allowed(Storage& storage)
{
    if (auto reason = telemetry_block_reason(storage))
        return {.policy_blocked = true, .block_reason = std::move(reason)};
    return {.enabled = is_one_of(setting(storage, OPT_IN).value_or(""), {"1", "true"})};
}

Result<AnonymousTelemetryStatus> set_anonymous_telemetry_opt_in(Storage& storage, bool enabled)
{
    if (enabled) {
        if (auto reason = telemetry_block_reason(storage))
            return fail(ErrorCode::Invalid, std::move(*reason));
    }
    if (auto written = storage::set_setting(storage, OPT_IN, enabled ? "true" : "false"); !written)
        return fail(written.error().prefixed("Failed to persist telemetry preference: "));
    return anonymous_telemetry_allowed(storage);
}

} // namespace vembra::daemon
