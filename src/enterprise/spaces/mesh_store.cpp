#include "enterprise/spaces/mesh_store.h"

#include "base/base64.h"
#include "base/lists.h"
#include "base/text.h"
#include "enterprise/spaces/team_spaces.h"
#include "net/url.h"
#include "protocol/hlc.h"
#include "records/record.h"
#include "storage/storage.h"
#include "sync/stores/segment_names.h"

#include <algorithm>
#include <fmt/format.h>
#include <utility>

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

Result<void> delete_segment(
    ControlPlane const& control_plane, std::string_view space_id, std::string_view file_name, std::string_view device)
{
    std::string_view const owner = device.empty() ? std::string_view(control_plane.device_id()) : device;
    std::string query = "?" + net::query_of({{"spaceId", space_id}, {"deviceId", owner}, {"fileName", file_name}});
    auto const deleted = control_plane.send(operation::DELETE_SEGMENT, {.rest = std::move(query), .device = owner});
    if (!deleted && deleted.error().code != ErrorCode::NotFound)
        return fail(deleted.error());
    return {};
}

// Names and sizes, which a file is large beside.
static void note_without_files(std::vector<MeshSyncSegmentDto>& known, std::vector<MeshSyncSegmentDto>& segments)
{
    for (MeshSyncSegmentDto& segment : segments) {
        auto file = std::exchange(segment.vbz_base64, std::nullopt);
        known.push_back(segment);
        segment.vbz_base64 = std::move(file);
    }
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
    store->m_known = m_known;
    store->m_is_pass = true;
    return store;
}

Result<std::shared_ptr<EnterpriseMeshSyncProvider::Segments const>> EnterpriseMeshSyncProvider::pull()
{
    constexpr int64_t ALL_LISTED_EVERY_MS = DAY_MS;
    if (m_pulled)
        return m_pulled;
    int64_t const now = m_storage.clock().now_ms();
    std::unique_lock lock(m_known->mutex);
    bool const is_partial =
        m_is_pass && m_known->all_listed_ms != 0 && std::abs(now - m_known->all_listed_ms) < ALL_LISTED_EVERY_MS;
    lock.unlock();
    m_has_all = !is_partial;
    auto segments = std::make_shared<Segments const>(TRY(is_partial ? pull_recent() : pull_all()));
    if (m_is_pass)
        m_pulled = segments;
    return segments;
}

Result<EnterpriseMeshSyncProvider::Segments> EnterpriseMeshSyncProvider::pull_all()
{
    Segments segments = std::move(TRY(pull_space(TRY(connect()), m_space_id)).segments);
    std::scoped_lock const lock(m_known->mutex);
    m_known->all_listed_ms = m_storage.clock().now_ms();
    m_known->segments.clear();
    note_without_files(m_known->segments, segments);
    return segments;
}

// Somebody who was away for long tells late what he wrote then. What comes later still is found once a day.
Result<EnterpriseMeshSyncProvider::Segments> EnterpriseMeshSyncProvider::pull_recent()
{
    constexpr int64_t LATE_MS = 7 * DAY_MS;
    std::string const since = protocol::format_hlc(uint64_t(m_storage.clock().now_ms() - LATE_MS), 0, "00000000");
    Segments segments = std::move(TRY(pull_space(TRY(connect()), m_space_id, since)).segments);
    std::scoped_lock const lock(m_known->mutex);
    std::erase_if(m_known->segments, [&](MeshSyncSegmentDto const& known) { return known.end_hlc > since; });
    size_t const earlier = m_known->segments.size();
    note_without_files(m_known->segments, segments);
    segments.insert(segments.end(), m_known->segments.begin(), m_known->segments.begin() + ptrdiff_t(earlier));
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
    bool const is_own = device == m_storage.hlc().device_id();
    auto const segments = TRY(pull());
    for (MeshSyncSegmentDto const& segment : *segments) {
        if (segment.origin_device_id != device)
            continue;
        // What was published has no number, and is no round's to replace: the organisation's search rests on it.
        auto const name = sync::classify_segment_file_name(segment.file_name);
        if (is_own && name && !name->is_snapshot && !name->batch_number)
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
    auto const find = [&](Segments const& all) {
        return std::ranges::find_if(all, [&](MeshSyncSegmentDto const& one) {
            return one.origin_device_id == device && one.file_name == file_name;
        });
    };
    auto segments = TRY(pull());
    auto segment = find(*segments);
    if (segment != segments->end() && !segment->vbz_base64 && !std::exchange(m_has_all, true)) { // an old one
        m_pulled = segments = std::make_shared<Segments const>(TRY(pull_all()));
        segment = find(*segments);
    }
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
    return enterprise::delete_segment(TRY(connect()), m_space_id, file_name, device);
}

} // namespace vembra::enterprise
