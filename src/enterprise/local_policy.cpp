#include "enterprise/local_policy.h"

#include "protocol/signed_policy.h"
#include "records/record.h"
#include "storage/program/enterprise_state.h"
#include "storage/storage.h"

namespace vembra::enterprise {

static std::optional<LocalPolicy> policy_in(storage::LocalEnterpriseState const& state, Clock const& clock)
{
    if (!state.tenant_id || !state.envelope_json || !state.issuer_public_key_hex)
        return std::nullopt;
    auto envelope = records::deserialize<protocol::SignedPolicyEnvelope>(*state.envelope_json);
    if (!envelope || !envelope->verify({*state.issuer_public_key_hex}, clock.now_ms() / SECOND_MS))
        return std::nullopt;
    return LocalPolicy {*state.tenant_id, std::move(envelope->policy_json), envelope->allow_personal_vault};
}

Result<std::vector<LocalPolicy>> load_local_policies(storage::Storage& storage, Clock const& clock)
{
    std::vector<LocalPolicy> policies;
    for (storage::LocalEnterpriseState const& state : TRY(storage.read_system(storage::list_enterprise_states))) {
        if (auto policy = policy_in(state, clock))
            policies.push_back(std::move(*policy));
    }
    return policies;
}

Result<std::optional<LocalPolicy>> load_local_policy(storage::Storage& storage, Clock const& clock)
{
    return policy_in(TRY(storage.read_system(storage::load_enterprise_state)), clock);
}

} // namespace vembra::enterprise
