#include "enterprise/spaces/mesh_store.h"

#include "base/base64.h"
#include "base/lists.h"
#include "base/text.h"
#include "enterprise/spaces/team_spaces.h"
#include "net/url.h"
#include "records/record.h"
#include "sync/stores/segment_names.h"

#include <algorithm>
#include <fmt/format.h>

namespace vembra::enterprise {

using protocol::MeshSyncPullResponse;
using protocol::MeshSyncPushRequest;
using protocol::MeshSyncSegmentDto;
using sync::RemoteSegment;

Result<MeshSyncPullResponse> pull_space(
    ControlPlane const& control_plane, std::string_view space_id, std::string_view since_hlc)
{
    std::string query = "?space_id=" + net::percent_encoded(space_id);
    if (!text::trim(since_hlc).empty())
        query += "&since_hlc=" + net::percent_encoded(since_hlc);
    return control_plane.ask<MeshSyncPullResponse>(operation::PULL, {.rest = std::move(query)});
}

EnterpriseMeshSyncProvider::EnterpriseMeshSyncProvider(storage::Storage& storage, std::string space_id, Connect connect)
    : m_storage(storage)
    , m_space_id(std::move(space_id))
    , m_connect(std::move(connect))
{
}

// What one organisation's members share is no other's, also when this device has moved to another one.
Result<ControlPlane> EnterpriseMeshSyncProvider::connect() const
{
    auto const space = TRY(get_team_space(m_storage, m_space_id));
    if (!space)
        return fail(ErrorCode::NotFound, fmt::format("Team Space '{}' not provisioned", m_space_id));
    ControlPlane control_plane = TRY(m_connect());
    if (space->control_plane_url != control_plane.url())
        return fail(ErrorCode::Invalid,
            fmt::format("Team Space '{}' isn't kept by the control plane that is configured", m_space_id));
    return control_plane;
}

bool EnterpriseMeshSyncProvider::is_ready() const
{
    auto const control_plane = connect();
    return control_plane && control_plane->request(operation::PULL);
}

bool EnterpriseMeshSyncProvider::is_read_only()
{
    auto const space = get_team_space(m_storage, m_space_id);
    return !space || !*space || (*space)->role == SpaceRole::Viewer;
}

std::shared_ptr<sync::SyncProvider> EnterpriseMeshSyncProvider::for_one_pass()
{
    auto store = std::make_shared<EnterpriseMeshSyncProvider>(m_storage, m_space_id, m_connect);
    store->m_remembers = true;
    return store;
}

Result<std::shared_ptr<EnterpriseMeshSyncProvider::Segments const>> EnterpriseMeshSyncProvider::pull()
{
    if (m_pulled)
        return m_pulled;
    auto answer = TRY(pull_space(TRY(connect()), m_space_id));
    auto segments = std::make_shared<Segments const>(std::move(answer.segments));
    if (m_remembers)
        m_pulled = segments;
    return segments;
}

Result<std::vector<std::string>> EnterpriseMeshSyncProvider::list_devices(std::string_view)
{
    std::vector<std::string> devices;
    auto const segments = TRY(pull());
    for (MeshSyncSegmentDto const& segment : *segments)
        devices.push_back(segment.origin_device_id);
    std::ranges::sort(devices);
    devices.erase(std::ranges::unique(devices).begin(), devices.end());
    return devices;
}

Result<std::vector<RemoteSegment>> EnterpriseMeshSyncProvider::list_segments(std::string_view, std::string_view device)
{
    std::vector<RemoteSegment> found;
    auto const segments = TRY(pull());
    for (MeshSyncSegmentDto const& segment : *segments) {
        if (segment.origin_device_id != device)
            continue;
        if (auto file = sync::build_remote_segment(segment.file_name, device, segment.byte_len, segment.segment_id))
            found.push_back(std::move(*file));
    }
    sync::sort_segments(found);
    return found;
}

Result<Bytes> EnterpriseMeshSyncProvider::download_segment(
    std::string_view, std::string_view device, std::string_view file_name)
{
    auto const segments = TRY(pull());
    auto const segment = std::ranges::find_if(*segments,
        [&](MeshSyncSegmentDto const& one) { return one.origin_device_id == device && one.file_name == file_name; });
    if (segment == segments->end())
        return fail(ErrorCode::NotFound, fmt::format("Segment '{}' not found in Space '{}'", file_name, m_space_id));
    if (!segment->vbz_base64)
        return fail(ErrorCode::Network, "Segment payload missing vbz_base64");
    auto bytes = base64_decode(*segment->vbz_base64);
    if (!bytes)
        return fail(ErrorCode::Invalid, fmt::format("Invalid base64 in segment '{}'", file_name));
    return std::move(*bytes);
}

Result<void> EnterpriseMeshSyncProvider::upload_segment(
    std::string_view, std::string_view device, std::string_view file_name, ByteView bytes)
{
    constexpr std::string_view NO_STAMP = "000000000000:0000:local";
    auto const name = sync::classify_segment_file_name(file_name);
    std::string const stamp(name ? std::string_view(name->hlc) : NO_STAMP);
    MeshSyncPushRequest const push {
        .space_id = m_space_id,
        .origin_device_id = std::string(device),
        .file_name = std::string(file_name),
        .start_hlc = stamp,
        .end_hlc = stamp,
        .is_snapshot = name && name->is_snapshot,
        .vbz_base64 = base64_encode(bytes),
    };
    TRY(TRY(connect()).ask<protocol::MeshSyncPushResponse>(
        operation::PUSH, {.body = records::serialize(push), .device = device}));
    return {};
}

Result<void> EnterpriseMeshSyncProvider::delete_segment(
    std::string_view, std::string_view device, std::string_view file_name)
{
    std::string query = fmt::format("?spaceId={}&deviceId={}&fileName={}", net::percent_encoded(m_space_id),
        net::percent_encoded(device), net::percent_encoded(file_name));
    auto const deleted = TRY(connect()).send(operation::DELETE_SEGMENT, {.rest = std::move(query), .device = device});
    if (!deleted && deleted.error().code != ErrorCode::NotFound)
        return fail(deleted.error());
    return {};
}

} // namespace vembra::enterprise
