#include "storage/erasure/forgotten_projects.h"

#include "base/text.h"
#include "records/record.h"
#include "storage/databases/connection.h"
#include "storage/erasure/marks.h"
#include "storage/program/settings.h"

#include <algorithm>

namespace vembra::storage {

static std::string setting_of(VaultId const& vault)
{
    return "forgotten_projects_" + vault.text();
}

static std::string mark_of_project(std::string_view name)
{
    return mark_of("project:" + text::lower(text::trim(name)));
}

Result<ForgottenProjects> ForgottenProjects::load(Connection& db, VaultId const& vault)
{
    ForgottenProjects forgotten;
    auto const stored = TRY(get_setting(db, setting_of(vault)));
    // Nothing else may wait for what can't be read here.
    auto const lines =
        records::deserialize<std::vector<std::string>>(stored.value_or("[]")).value_or(std::vector<std::string>());
    for (std::string const& line : lines) {
        size_t const end = std::min(line.find(' '), line.size());
        forgotten.m_stamps[line.substr(0, end)] = std::string(text::trim(std::string_view(line).substr(end)));
    }
    return forgotten;
}

Result<void> ForgottenProjects::add(
    Connection& db, VaultId const& vault, std::string_view project, std::string const& stamp)
{
    std::string& known = m_stamps[mark_of_project(project)];
    known = std::max(known, stamp);
    std::vector<std::string> lines;
    for (auto const& [mark, when] : m_stamps)
        lines.push_back(mark + " " + when);
    return set_setting(db, setting_of(vault), records::serialize(lines));
}

std::optional<std::string> ForgottenProjects::covering(
    std::optional<std::string> const& project, std::optional<std::string> const& stamp) const
{
    if (m_stamps.empty() || !stamp || stamp->empty() || text::trim(project.value_or("")).empty())
        return std::nullopt;
    auto const found = m_stamps.find(mark_of_project(*project));
    return found != m_stamps.end() && *stamp <= found->second ? std::optional(found->second) : std::nullopt;
}

} // namespace vembra::storage
