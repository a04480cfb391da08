#pragma once

#include "base/result.h"
#include "base/time.h"
#include "records/vault_id.h"

#include <optional>
#include <string>
#include <vector>

namespace vembra::records {
class RecordTable;
}
namespace vembra::storage {
class Storage;
struct OrgPolicyManifest;
} // namespace vembra::storage

// On a device that belongs to an organisation, its work goes to its vaults and not to the personal one.
namespace vembra::enterprise::router {

// What belongs to the organisation, and to which of its team spaces; without one, to its common vault.
struct PolicyHostEntry {
    std::string host;
    std::optional<std::string> space_id;
    static records::RecordTable const& record();
};
struct PolicyGitEntry {
    std::string host;
    std::string org_slug; // who owns the repository
    std::optional<std::string> space_id;
    static records::RecordTable const& record();
};
struct PolicyPathEntry {
    std::string path;
    std::optional<std::string> space_id;
    static records::RecordTable const& record();
};

struct VaultRouterConfig {
    std::string tenant_id; // without one everything is personal
    std::string compliance_mode = "Standard";
    std::vector<PolicyHostEntry> exact_allowed_hosts;
    std::vector<PolicyGitEntry> exact_git_origins;
    std::vector<PolicyPathEntry> workspace_prefixes;
    bool quarantine_ambiguous = true;
    bool block_cross_vault_clipboard_and_ocr = false;

    static VaultRouterConfig from_manifest(storage::OrgPolicyManifest const&);
    // What holds now: an organisation's signed policy over the manifest that the device joined with. A device may
    // belong to several, or still hold the work of an earlier one. The one that it is set up with comes first.
    static Result<std::vector<VaultRouterConfig>> load_all(storage::Storage&, Clock const&);
};

struct Capture {
    std::optional<std::string> url;
    std::string title; // of the window, or the captured text itself
    std::optional<std::string> workspace_path;
    std::optional<std::string> git_origin;
};
VaultId route_capture(VaultRouterConfig const&, Capture const&);

struct Route {
    VaultId vault;
    VaultRouterConfig by; // whose rule has decided so
};
Route find_route(std::vector<VaultRouterConfig> const&, Capture const&);

// Whoever looks into the vault of an organisation or of a team goes on noticing and fetching for himself. What he sees
// there would be copied and erased with it.
VaultId vault_of_own_work(VaultId const& active);

// Where what was noticed of the user's work is stored: in the vault that the user has chosen, and while that is the
// personal one, in that of the organisation that it belongs to. Of a file that is `file`, because an organisation's
// folder may also lie within a repository, which can be a whole home folder.
Result<VaultId> vault_for(storage::Storage&, Clock const&, VaultId const& active, Capture,
    std::optional<std::string> const& file = std::nullopt);

} // namespace vembra::enterprise::router
