#include "enterprise/local_policy.h"

#include "protocol/signed_policy.h"
#include "records/record.h"
#include "storage/program/enterprise_state.h"
#include "storage/storage.h"

namespace vembra::enterprise {

Result<std::optional<LocalPolicy>> load_local_policy(storage::Storage& storage, Clock const& clock)
{
    storage::LocalEnterpriseState const state = TRY(storage.read_system(storage::load_enterprise_state));
    if (!state.tenant_id || !state.envelope_json || !state.issuer_public_key_hex)
        return std::nullopt;
    auto envelope = records::deserialize<protocol::SignedPolicyEnvelope>(*state.envelope_json);
    if (!envelope || !envelope->verify({*state.issuer_public_key_hex}, clock.now_ms() / SECOND_MS))
        return std::nullopt;
    return LocalPolicy {*state.tenant_id, std::move(envelope->policy_json)};
}

} // namespace vembra::enterprise
