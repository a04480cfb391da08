#include "llm/engines/engines.h"
#include "net/reachable.h"
#include "net/url.h"

namespace vembra::llm {

bool Reachability::can_be_tried(std::string const& endpoint)
{
    using Clock = std::chrono::steady_clock;
    constexpr auto PATIENCE = std::chrono::milliseconds(120);
    constexpr auto MEMORY = std::chrono::seconds(15);
    if (!net::is_this_machine(endpoint))
        return true;
    std::string const address = net::parse_url(endpoint).value_or(net::Url()).origin();
    {
        std::lock_guard const lock(m_mutex);
        auto const failed = m_failed.find(address);
        if (failed != m_failed.end() && Clock::now() - failed->second < MEMORY)
            return false;
    }
    bool const answers = net::is_reachable(endpoint, PATIENCE);
    std::lock_guard const lock(m_mutex);
    if (answers)
        m_failed.erase(address);
    else
        m_failed[address] = Clock::now();
    return answers;
}

} // namespace vembra::llm
