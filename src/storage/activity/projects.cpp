#include "storage/activity/projects.h"

#include "base/identifiers.h"
#include "base/text.h"
#include "resolver/project_name.h"
#include "storage/databases/record_rows.h"

namespace vembra::storage {

// The same name has the same colour on every device.
static std::string_view colour_of(std::string_view name)
{
    static constexpr std::string_view PALETTE[] = {
        "#8B5CF6", "#06B6D4", "#10B981", "#F59E0B", "#F43F5E", "#3B82F6", "#EC4899"};
    uint64_t hash = 0;
    for (char c : name)
        hash = hash * 31 + uint8_t(c);
    return PALETTE[hash % std::size(PALETTE)];
}

Result<std::string> upsert_project_by_name(Connection& db, VaultId const& vault, ProjectSighting const& project)
{
    std::string_view const name = text::trim(project.name);
    if (!resolver::is_plausible_project_name(name))
        return std::string();
    TRY(db.run("INSERT INTO projects (id, vault_id, origin_device_id, hlc_timestamp, name, root_path, git_remote, "
               "last_branch, color_hex, created_at, updated_at) VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7, ?8, ?9, ?10, ?10) "
               "ON CONFLICT(vault_id, name) DO UPDATE SET "
               "origin_device_id = COALESCE(excluded.origin_device_id, projects.origin_device_id), "
               "hlc_timestamp = COALESCE(excluded.hlc_timestamp, projects.hlc_timestamp), "
               "root_path = COALESCE(excluded.root_path, projects.root_path), "
               "git_remote = COALESCE(excluded.git_remote, projects.git_remote), "
               "last_branch = COALESCE(excluded.last_branch, projects.last_branch), updated_at = excluded.updated_at",
        random_uuid(), vault.text(), project.origin_device_id, project.hlc_timestamp, name, project.root_path,
        project.git_remote, project.last_branch, colour_of(name), project.time_ms));
    return db.one<std::string>("SELECT id FROM projects WHERE vault_id = ?1 AND name = ?2", vault.text(), name);
}

Result<std::string> upsert_personal_project(Storage& storage, ProjectSighting const& project)
{
    if (text::trim(project.name).empty())
        return fail(ErrorCode::Invalid, "Project name cannot be empty.");
    return storage.write(
        VaultId::personal(), [&](Connection& db) { return upsert_project_by_name(db, VaultId::personal(), project); });
}

Result<std::vector<ProjectPlace>> list_project_places(Connection& db, VaultId const& vault)
{
    std::vector<ProjectPlace> places;
    TRY(db.each(
        "SELECT name, root_path FROM projects WHERE vault_id = ?1",
        [&](Row const& row) {
            places.push_back({row.get<std::string>(0), row.get<std::string>(1)});
        },
        vault.text()));
    return places;
}

} // namespace vembra::storage

namespace vembra::storage {

Result<std::vector<ProjectRecord>> list_projects(Connection& db, ColumnCipher const& cipher)
{
    std::vector<ProjectRecord> projects;
    // The sessions are summed up first, or each project would look through all of them.
    TRY(db.each(
        "WITH spent AS (SELECT project_id, project_name, COUNT(*) AS sessions, SUM(duration_seconds) AS seconds "
        "FROM activity_sessions WHERE vault_id = ?1 GROUP BY project_id, project_name) "
        "SELECT p.id, p.name, p.root_path, p.git_remote, p.last_branch, p.color_hex, "
        "COALESCE(SUM(s.sessions), 0), COALESCE(SUM(s.seconds), 0) AS total, p.neural_metadata_json FROM projects p "
        "LEFT JOIN spent s ON s.project_id = p.id OR s.project_name = p.name WHERE p.vault_id = ?1 "
        "GROUP BY p.id ORDER BY total DESC, p.updated_at DESC, p.created_at DESC",
        [&](Row const& row) -> Result<void> {
            if (resolver::is_plausible_project_name(row.text(1)))
                projects.push_back(TRY(read_record<ProjectRecord>(row, &cipher)));
            return {};
        },
        cipher.vault().text()));
    return projects;
}

Result<std::vector<ProjectIntelligenceRecord>> list_project_intelligence(Connection& db, ColumnCipher const& cipher)
{
    return load<ProjectIntelligenceRecord>(
        db, &cipher, "WHERE vault_id = ?1 ORDER BY updated_at_ms DESC", cipher.vault().text());
}

Result<std::optional<ProjectIntelligenceRecord>> get_project_intelligence(
    Connection& db, ColumnCipher const& cipher, std::string_view project_name_or_id)
{
    return load_first<ProjectIntelligenceRecord>(db, &cipher,
        "WHERE vault_id = ?1 AND (project_name = ?2 OR project_id = ?2) LIMIT 1", cipher.vault().text(),
        project_name_or_id);
}

} // namespace vembra::storage
