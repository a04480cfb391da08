#pragma once

#include "enterprise/control_plane.h"
#include "sync/stores/provider.h"

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace vembra::enterprise {

// Where the members of a team space leave their files for one another: their organisation's control plane, which can't
// read them. It gives all files of a space at once, so one pass asks for them once.
class EnterpriseMeshSyncProvider : public sync::SyncProvider {
public:
    // Asked for at each use, so that a changed setting counts at once.
    using Connect = std::function<Result<ControlPlane>()>;

    EnterpriseMeshSyncProvider(storage::Storage&, std::string space_id, Connect);

    std::string_view name() const override { return "Enterprise Knowledge Mesh"; }
    records::SyncProviderKind kind() const override { return records::SyncProviderKind::EnterpriseMesh; }
    bool is_ready() const override;

    Result<std::vector<sync::RemoteSegment>> list_segments(std::string_view vault, std::string_view device) override;
    Result<std::vector<std::string>> list_devices(std::string_view vault) override;
    Result<void> upload_segment(
        std::string_view vault, std::string_view device, std::string_view file_name, ByteView) override;
    Result<Bytes> download_segment(
        std::string_view vault, std::string_view device, std::string_view file_name) override;
    Result<void> delete_segment(std::string_view vault, std::string_view device, std::string_view file_name) override;

    std::shared_ptr<SyncProvider> for_one_pass() override;
    bool is_read_only() override;

private:
    using Segments = std::vector<protocol::MeshSyncSegmentDto>;

    Result<ControlPlane> connect() const;
    Result<std::shared_ptr<Segments const>> pull();

    storage::Storage& m_storage;
    std::string const m_space_id;
    Connect const m_connect;
    bool m_remembers = false;
    std::shared_ptr<Segments const> m_pulled;
};

// All segments of a space, or those that the control plane counts as later than the stamp.
Result<protocol::MeshSyncPullResponse> pull_space(
    ControlPlane const&, std::string_view space_id, std::string_view since_hlc = {});

} // namespace vembra::enterprise
