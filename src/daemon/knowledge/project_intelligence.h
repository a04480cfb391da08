#pragma once

#include "llm/projects/synthesis.h"
#include "resolver/shared_cache.h"

#include <functional>
#include <stop_token>

namespace vembra::daemon {

class DaemonRuntimeState;
struct ActiveVault;

// Works out what projects are about, from what was done in them.
class ProjectIntelligence {
public:
    explicit ProjectIntelligence(DaemonRuntimeState& daemon)
        : m_daemon(daemon)
    {
    }

    // Describes a project anew and stores that, all in the vault that is active when it begins. The program's own model
    // helps when it runs.
    Result<records::NeuralWorkspaceIntelligence> extract(std::string_view project_name, std::stop_token = {});

    // The same for all projects of the active vault in which work has gone on; `tell` hears of each that was described.
    void extract_all(
        std::function<void(records::NeuralWorkspaceIntelligence const&)> const& tell, std::stop_token const&);

private:
    Result<records::NeuralWorkspaceIntelligence> extract_in(
        ActiveVault const&, std::string_view project_name, std::stop_token const&);
    Result<llm::WorkspaceContextBundle> gather_context(VaultId const&, std::string const& project_name);
    std::optional<records::NeuralWorkspaceIntelligence> ask_model(
        llm::WorkspaceContextBundle const&, std::stop_token const&);

    DaemonRuntimeState& m_daemon;
    resolver::SharedCache<std::string> m_fingerprints {256}; // of the folders whose graph is up to date
    resolver::SharedCache<int64_t> m_described {256}; // the seconds of work that a project's last description knew
};

} // namespace vembra::daemon
