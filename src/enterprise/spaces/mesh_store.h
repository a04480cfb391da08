#pragma once

#include "enterprise/control_plane.h"
#include "sync/stores/provider.h"

#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

namespace vembra::enterprise {

// Where the members of a team space leave their files for one another: their organisation's control plane, which can't
// read them. It gives the files of a space all at once, so a pass asks for them once, and mostly for the recent ones.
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

    // What lay there when it was last asked, without the files themselves.
    struct Known {
        std::mutex mutex;
        Segments segments;
        int64_t all_listed_ms = 0;
    };

    Result<ControlPlane> connect() const;
    Result<std::shared_ptr<Segments const>> pull();
    Result<Segments> pull_all();
    Result<Segments> pull_recent();

    storage::Storage& m_storage;
    std::string const m_space_id;
    Connect const m_connect;
    std::shared_ptr<Known> m_known = std::make_shared<Known>(); // one for all passes
    bool m_is_pass = false;
    bool m_has_all = false; // what was pulled last
    std::shared_ptr<Segments const> m_pulled;
};

// All segments of a space, or those that the control plane counts as later than the stamp.
Result<protocol::MeshSyncPullResponse> pull_space(
    ControlPlane const&, std::string_view space_id, std::string_view since_hlc = {});

// One of this device, unless another is named. One that is gone already is no error.
Result<void> delete_segment(
    ControlPlane const&, std::string_view space_id, std::string_view file_name, std::string_view device = {});

} // namespace vembra::enterprise
