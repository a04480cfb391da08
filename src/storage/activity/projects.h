#pragma once

#include "records/projects.h"
#include "storage/databases/connection.h"
#include "storage/storage.h"

namespace vembra::storage {

struct ProjectSighting {
    std::string_view name;
    std::optional<std::string> origin_device_id;
    std::optional<std::string> hlc_timestamp;
    std::optional<std::string> root_path;
    std::optional<std::string> git_remote;
    std::optional<std::string> last_branch;
    int64_t time_ms = 0;
};

// The identifier of a vault's project, which is made when it is new; empty when the name can't be a project's.
Result<std::string> upsert_project_by_name(Connection&, VaultId const&, ProjectSighting const&);

// The same in the personal vault, whatever vault is active. A blank name is an error.
Result<std::string> upsert_personal_project(Storage&, ProjectSighting const&);

struct ProjectPlace {
    std::string name;
    std::string root_path; // empty when it isn't known
};
Result<std::vector<ProjectPlace>> list_project_places(Connection&, VaultId const&);

} // namespace vembra::storage

namespace vembra::storage {

using records::ProjectIntelligenceRecord;
using records::ProjectRecord;

// All projects of a vault with the time that went into them, the most first.
Result<std::vector<ProjectRecord>> list_projects(Connection&, ColumnCipher const&);

Result<std::vector<ProjectIntelligenceRecord>> list_project_intelligence(
    Connection&, ColumnCipher const&); // the latest change first
Result<std::optional<ProjectIntelligenceRecord>> get_project_intelligence(
    Connection&, ColumnCipher const&, std::string_view project_name_or_id);

} // namespace vembra::storage
