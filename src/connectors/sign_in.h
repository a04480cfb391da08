#pragma once

#include "base/result.h"
#include "connectors/kind.h"

#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

namespace vembra {
class Clock;
}

namespace vembra::connectors {

class Connectors;

// The account portal signs in to services for this program: the browser goes there, and comes back with a link that
// begins with "vembra://auth/callback".
class SignIns {
public:
    explicit SignIns(Clock const& clock)
        : m_clock(clock)
    {
    }

    // Where the browser has to go.
    Result<std::string> begin(Connectors const&, std::string_view provider);

    struct Answer {
        std::string state;
        std::optional<std::string> code;
        std::optional<std::string> error;
    };
    static bool is_for_services(std::string_view state); // and not for the program's own account
    // Exchanges what came back for credentials and connects the service. An answer counts once, for ten minutes.
    Result<ConnectorKind> finish(Connectors&, Answer const&);

private:
    struct Pending {
        std::string code_verifier;
        ConnectorKind kind = ConnectorKind::Github;
        int64_t since_ns = 0;
    };
    std::optional<Pending> take(std::string const& state);
    void drop_old();

    Clock const& m_clock;
    std::mutex m_mutex;
    std::map<std::string, Pending> m_pending; // by state
};

} // namespace vembra::connectors
