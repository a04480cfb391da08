#include "enterprise/spaces/team_spaces.h"

#include "base/text.h"
#include "enterprise/control_plane.h"
#include "net/url.h"
#include "storage/databases/record_rows.h"
#include "storage/program/enterprise_state.h"
#include "storage/storage.h"
#include "storage/sync/sync_state.h"
#include "storage/vaults/vault_profiles.h"
#include "sync/engine.h"
#include "sync/kept_here.h"

#include <algorithm>
#include <fmt/format.h>

namespace vembra::enterprise {

using records::field;
using storage::Connection;
using storage::Storage;

records::RecordTable const& LocalTeamSpaceRecord::record()
{
    using S = LocalTeamSpaceRecord;
    static records::RecordTable const table("LocalTeamSpaceRecord", "local_team_spaces",
        {
            field(&S::space_id, "space_id"),
            field(&S::tenant_id, "tenant_id"),
            field(&S::slug, "slug"),
            field(&S::display_name, "display_name"),
            field(&S::role, "space_role").as("role"),
            field(&S::compliance_mode, "compliance_mode"),
            field(&S::key_epoch, "key_epoch"),
            field(&S::control_plane_url, "control_plane_url"),
            field(&S::last_synced_hlc, "last_synced_hlc"),
            field(&S::last_synced_at_ms, "last_synced_at_ms"),
            field(&S::created_at_ms, "created_at_ms"),
        });
    return table;
}

Result<std::vector<LocalTeamSpaceRecord>> list_team_spaces(Storage& storage)
{
    return storage.read_system([](Connection& system) -> Result<std::vector<LocalTeamSpaceRecord>> {
        if (!TRY(storage::has_team_spaces(system)))
            return std::vector<LocalTeamSpaceRecord>();
        auto spaces = TRY(storage::load<LocalTeamSpaceRecord>(system, nullptr, "ORDER BY created_at_ms, rowid"));
        for (LocalTeamSpaceRecord& space : spaces)
            space.key_epoch = std::max<uint32_t>(space.key_epoch, 1);
        return spaces;
    });
}

Result<std::optional<LocalTeamSpaceRecord>> get_team_space(Storage& storage, std::string_view space_id)
{
    auto spaces = TRY(list_team_spaces(storage));
    auto const found = std::ranges::find(spaces, text::trim(space_id), &LocalTeamSpaceRecord::space_id);
    return found == spaces.end() ? std::nullopt : std::optional(std::move(*found));
}

static Result<void> make_vault(Storage& storage, TeamSpace const& space, int64_t now_ms)
{
    constexpr uint32_t RETENTION_DAYS = 365;
    return storage::upsert_vault_profile(storage,
        {.vault_id = "space:" + space.space_id,
            .display_name = space.display_name,
            .kind = records::VaultKind::Organization,
            .compliance_mode = space.compliance_mode,
            .retention_days = RETENTION_DAYS,
            .allow_cloud_llm = false,
            .sync_provider = "enterpriseMesh",
            .created_at_ms = now_ms,
            .updated_at_ms = now_ms});
}

static constexpr char UPSERT[] = R"(INSERT INTO local_team_spaces
        (space_id, tenant_id, slug, display_name, space_role, compliance_mode, key_epoch, control_plane_url,
        created_at_ms)
    VALUES (?1, ?2, ?3, ?4, ?5, ?6, 1, ?7, ?8)
    ON CONFLICT(space_id) DO UPDATE SET
        slug = excluded.slug,
        display_name = excluded.display_name,
        space_role = excluded.space_role,
        compliance_mode = excluded.compliance_mode,
        control_plane_url = COALESCE(excluded.control_plane_url, control_plane_url)
    WHERE tenant_id = excluded.tenant_id)";

Result<LocalTeamSpaceRecord> upsert_team_space(Storage& storage, TeamSpace space)
{
    for (std::string* const text : {&space.tenant_id, &space.space_id, &space.slug, &space.display_name})
        *text = text::trim(*text);
    if (space.control_plane_url)
        space.control_plane_url = text::trim_end_chars(text::trim(*space.control_plane_url), "/");
    if (space.space_id.empty())
        return fail(ErrorCode::Invalid, "A team space needs an identifier");
    auto const foreign = [&] {
        return fail(ErrorCode::Invalid, fmt::format("Team Space '{}' belongs to another organisation", space.space_id));
    };
    auto const known = TRY(get_team_space(storage, space.space_id));
    if (known && known->tenant_id != space.tenant_id)
        return foreign();

    int64_t const now_ms = storage.clock().now_ms();
    VaultId const organisation("org:" + space.tenant_id);
    bool const zero_disk = TRY(storage.read_system([&](Connection& system) {
        return storage::load_enterprise_state_of(system, organisation);
    })).zero_disk();
    if (!zero_disk)
        TRY(make_vault(storage, space, now_ms));
    bool const only_reads = space.role == SpaceRole::Viewer;
    if (!zero_disk && known && only_reads != (known->role == SpaceRole::Viewer))
        TRY(storage.write(known->vault(), [&](Connection& db) {
            return only_reads ? sync::note_turn_to_reading(db, known->vault())
                              : sync::note_turn_to_writing(db, known->vault());
        }));
    int64_t const written = TRY(storage.write_system([&](Connection& system) -> Result<int64_t> {
        TRY(storage::ensure_local_enterprise_state_table(system));
        return system.run(UPSERT, space.space_id, space.tenant_id, space.slug, space.display_name,
            records::to_column(space.role), name_of(space.compliance_mode), space.control_plane_url, now_ms);
    }));
    if (written == 0)
        return foreign();
    auto stored = TRY(get_team_space(storage, space.space_id));
    if (!stored)
        return fail(ErrorCode::NotFound, "Provisioned space missing");
    if (stored->control_plane_url && !zero_disk && !TRY(sync::is_synchronised(storage, stored->vault())))
        TRY(storage::write_sync_configuration_setting(
            storage, stored->vault(), {.provider = records::SyncProviderKind::EnterpriseMesh}));
    return std::move(*stored);
}

Result<void> add_leased_team_space(
    Storage& storage, ControlPlane const& control_plane, std::string_view tenant_id, std::string_view space_id)
{
    auto const known = TRY(get_team_space(storage, space_id));
    auto told =
        control_plane.ask<protocol::TeamSpaceDto>(operation::SHOW_SPACE, {.rest = net::percent_encoded(space_id)});
    if (!told && (known || told.error().code == ErrorCode::Network))
        return known ? Result<void>() : fail(told.error()); // it is asked again with the next enrolment
    if (!told)
        told = protocol::TeamSpaceDto {.space_id = std::string(space_id),
            .tenant_id = std::string(tenant_id),
            .slug = std::string(space_id),
            .display_name = std::string(space_id),
            .role = SpaceRole::Member};
    if (told->space_id != space_id || text::trim(told->tenant_id) != tenant_id)
        return fail(
            ErrorCode::Invalid, fmt::format("Asked for Team Space '{}', the control plane tells of another", space_id));
    ComplianceMode const mode = parse_compliance_mode(told->compliance_mode);
    if (known && known->slug == told->slug && known->display_name == told->display_name && known->role == told->role
        && known->compliance_mode == mode && known->control_plane_url == control_plane.url())
        return {};
    TRY(upsert_team_space(storage,
        {.tenant_id = told->tenant_id,
            .space_id = told->space_id,
            .slug = told->slug,
            .display_name = told->display_name,
            .role = told->role,
            .compliance_mode = mode,
            .control_plane_url = control_plane.url()}));
    return {};
}

Result<void> set_space_last_synced_hlc(
    Storage& storage, std::string_view space_id, std::string_view stamp, int64_t now_ms)
{
    return storage.write_system([&](Connection& system) -> Result<void> {
        TRY(storage::ensure_local_enterprise_state_table(system));
        TRY(system.run("UPDATE local_team_spaces SET last_synced_hlc = ?1, last_synced_at_ms = ?2 WHERE space_id = ?3",
            stamp, now_ms, text::trim(space_id)));
        return {};
    });
}

} // namespace vembra::enterprise
