#pragma once

#include "llm/privacy/router.h"

#include <memory>

namespace vembra {
class Clock;
}
namespace vembra::storage {
class Storage;
}

namespace vembra::llm {

// A request that may leave this machine, and what its answer is read with.
class CloudRequest {
public:
    // Refuses where the vault's rules forbid it; otherwise the audit log tells what went.
    static Result<CloudRequest> approve(storage::Storage&, Clock const&, records::VaultProfile const&,
        std::string_view system_prompt, std::vector<ChatTurn> turns);

    std::string const& system_prompt() const { return m_prepared->system_prompt; }
    std::vector<ChatTurn> const& turns() const { return m_prepared->turns; }

    std::string readable(std::string_view delta) { return m_answer.take(delta); } // with the private values back in it
    std::string rest() { return m_answer.finish(); }
    std::string whole(std::string_view answer) const { return rehydrated(m_prepared->placeholders, answer); }

private:
    explicit CloudRequest(PreparedCloudRequest prepared)
        : m_prepared(std::make_unique<PreparedCloudRequest>(std::move(prepared)))
        , m_answer(m_prepared->placeholders)
    {
    }
    std::unique_ptr<PreparedCloudRequest> m_prepared;
    Rehydrator m_answer;
};

} // namespace vembra::llm
