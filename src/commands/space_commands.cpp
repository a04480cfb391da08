#include "commands/space_commands.h"

#include "base/identifiers.h"
#include "base/text.h"
#include "commands/registry.h"
#include "daemon/care/sync_rounds.h"
#include "daemon/knowledge/decisions.h"
#include "daemon/runtime/runtime_state.h"
#include "enterprise/device/device.h"
#include "enterprise/spaces/publishing.h"
#include "enterprise/spaces/team_spaces.h"
#include "net/url.h"
#include "protocol/hlc.h"
#include "storage/program/enterprise_state.h"
#include "storage/program/settings.h"

#include <fmt/format.h>

namespace vembra::commands {

using enterprise::ControlPlane;
using enterprise::LocalTeamSpaceRecord;
using enterprise::PublishingPreview;
using enterprise::SpaceItemKind;
using protocol::SpaceMemberDto;

namespace {

enterprise::EnterpriseMeshSyncProvider::Connect connection(Context const& context)
{
    return [&daemon = context.daemon] { return daemon.device().control_plane(); };
}

Result<std::vector<LocalTeamSpaceRecord>> list_team_spaces(Context const& context)
{
    return enterprise::list_team_spaces(context.daemon.storage());
}

// Nobody shares it, until an organisation keeps one that does.
Result<enterprise::TeamSpace> space_on_this_device(storage::Storage& storage)
{
    std::string const tenant = TRY(enterprise::configured_tenant(storage));
    return enterprise::TeamSpace {
        .tenant_id = tenant.empty() ? std::string(enterprise::NO_ORGANISATION) : tenant, .space_id = random_uuid()};
}

Result<enterprise::TeamSpace> space_at_control_plane(
    ControlPlane const& control_plane, std::string const& slug, std::string const& name, ComplianceMode mode)
{
    constexpr int32_t RETENTION_DAYS = 365;
    protocol::CreateTeamSpaceRequest const wanted {.slug = slug,
        .display_name = name,
        .compliance_mode = std::string(name_of(mode)),
        .retention_days = RETENTION_DAYS};
    auto const made = TRY(control_plane.ask<protocol::TeamSpaceDto>(
        enterprise::operation::CREATE_SPACE, {.body = records::serialize(wanted)}));
    return enterprise::TeamSpace {.tenant_id = made.tenant_id,
        .space_id = made.space_id,
        .slug = made.slug,
        .display_name = made.display_name,
        .role = made.role,
        .compliance_mode = parse_compliance_mode(made.compliance_mode),
        .control_plane_url = control_plane.url()};
}

Result<LocalTeamSpaceRecord> create_team_space(
    Context const& context, std::string typed_slug, std::string typed_name, std::optional<std::string> compliance_mode)
{
    std::string const slug = text::replace_all(text::lower(text::trim(typed_slug)), " ", "-");
    if (slug.empty())
        return fail(ErrorCode::Invalid, "Space slug cannot be empty");
    std::string const name(text::trim(typed_name));
    if (name.empty())
        return fail(ErrorCode::Invalid, "Space display name cannot be empty");
    ComplianceMode const mode = parse_compliance_mode(compliance_mode.value_or(""));

    storage::Storage& storage = context.daemon.storage();
    auto const control_plane = context.daemon.device().control_plane();
    bool const has_none = !control_plane
        && (control_plane.error().code == ErrorCode::NotFound || control_plane.error().code == ErrorCode::Invalid);
    if (!control_plane && !has_none)
        return fail(control_plane.error());
    enterprise::TeamSpace space;
    if (has_none) {
        space = TRY(space_on_this_device(storage));
        space.slug = slug;
        space.display_name = name;
        space.role = protocol::SpaceRole::Admin;
        space.compliance_mode = mode;
    } else {
        space = TRY(space_at_control_plane(*control_plane, slug, name, mode));
    }
    return enterprise::upsert_team_space(storage, std::move(space));
}

Result<SpaceMemberDto> invite_team_space_member(
    Context const& context, std::string space_id, std::string email, std::string role)
{
    ControlPlane const control_plane = TRY(context.daemon.device().control_plane_of(VaultId("space:" + space_id)));
    protocol::AddSpaceMemberRequest const member {
        .email = std::string(text::trim(email)), .role = protocol::parse_space_role(role)};
    return control_plane.ask<SpaceMemberDto>(enterprise::operation::ADD_MEMBER,
        {.rest = net::percent_encoded(space_id) + "/members", .body = records::serialize(member)});
}

Result<PublishingPreview> preview_publishing(
    Context const& context, std::string space_id, SpaceItemKind kind, std::string item_id)
{
    return enterprise::preview_publishing(context.daemon.storage(), {std::move(space_id), kind, std::move(item_id)});
}

Result<enterprise::PublishToSpaceReceipt> publish_item_to_team_space(Context const& context, std::string space_id,
    SpaceItemKind kind, std::string item_id, std::optional<std::string> shown_digest)
{
    auto published = TRY(enterprise::publish_item_to_space(
        context.daemon.storage(), connection(context), {std::move(space_id), kind, std::move(item_id)}, shown_digest));
    if (published.note)
        daemon::make_findable(context.daemon, *published.note);
    else
        context.daemon.embed_missing_documents();
    return std::move(published.receipt);
}

// How much lies there since it was last asked. The space's next round takes it over.
Result<uint64_t> sync_team_space_now(Context const& context, std::string space_id)
{
    storage::Storage& storage = context.daemon.storage();
    if (TRY(storage.read_system(storage::load_enterprise_state)).zero_disk())
        return uint64_t(0);
    auto const space = TRY(enterprise::get_team_space(storage, space_id));
    if (!space)
        return fail(ErrorCode::NotFound, fmt::format("Team Space '{}' not provisioned", space_id));
    ControlPlane const control_plane = TRY(context.daemon.device().control_plane_of(space->vault()));
    auto const pulled =
        TRY(enterprise::pull_space(control_plane, space->space_id, space->last_synced_hlc.value_or("")));
    std::string latest = space->last_synced_hlc.value_or("");
    int64_t const now_ms = context.daemon.clock().now_ms();
    for (protocol::MeshSyncSegmentDto const& segment : pulled.segments) {
        if (protocol::parse_hlc(segment.end_hlc) && !protocol::is_far_future(segment.end_hlc, now_ms))
            latest = std::max(latest, segment.end_hlc);
    }
    if (!pulled.segments.empty())
        (void)enterprise::set_space_last_synced_hlc(storage, space->space_id, latest, now_ms); // or they count again
    context.daemon.sync_rounds().begin_now(space->vault());
    return uint64_t(pulled.segments.size());
}

} // namespace

void add_space_commands(CommandRegistry& commands)
{
    commands.add("list_team_spaces", "list_team_spaces", {}, list_team_spaces);
    commands.add(
        "create_team_space", "create_team_space", {"slug", "displayName", "complianceMode"}, create_team_space);
    commands.add(
        "invite_team_space_member", "invite_team_space_member", {"spaceId", "email", "role"}, invite_team_space_member);
    commands.add("preview_publishing", "Preview publishing", {"spaceId", "itemKind", "itemId"}, preview_publishing);
    commands.add("publish_item_to_team_space", "publish_item_to_team_space",
        {"spaceId", "itemKind", "itemId", "shownDigest"}, publish_item_to_team_space);
    commands.add("sync_team_space_now", "sync_team_space_now", {"spaceId"}, sync_team_space_now);
}

} // namespace vembra::commands
