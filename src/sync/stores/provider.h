#pragma once

#include "base/hex.h"
#include "base/result.h"
#include "records/sync.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Where a vault's devices leave their files for one another. A store knows nothing but these files: it can neither read
// them nor is it trusted with what it answers.
namespace vembra::sync {

struct RemoteSegment {
    std::string file_name;
    std::string device_id;
    std::string hlc; // the clock stamp in the name
    std::optional<std::string> remote_id; // the store's own handle
    uint64_t size = 0; // 0 where the store doesn't tell
    bool is_snapshot = false;
};

// Shared by rounds, compaction and commands, on any thread. Its errors have the code `Locked` when the store refuses
// the credentials, `NotFound` when it has no such file, and `Network` when trying again may help.
class SyncProvider {
public:
    virtual ~SyncProvider() = default;

    virtual std::string_view name() const = 0;
    virtual records::SyncProviderKind kind() const = 0;
    // Whether it has all that it needs to ask its store. Asks nobody.
    virtual bool is_ready() const = 0;

    // In the order of their stamps, a snapshot before other files of the same stamp.
    virtual Result<std::vector<RemoteSegment>> list_segments(std::string_view vault_id, std::string_view device_id) = 0;
    virtual Result<std::vector<std::string>> list_devices(std::string_view vault_id) = 0;
    virtual Result<void> upload_segment(
        std::string_view vault_id, std::string_view device_id, std::string_view file_name, ByteView bytes) = 0;
    virtual Result<Bytes> download_segment(
        std::string_view vault_id, std::string_view device_id, std::string_view file_name) = 0;
    // One that is gone already is no error.
    virtual Result<void> delete_segment(
        std::string_view vault_id, std::string_view device_id, std::string_view file_name) = 0;

    // The same store for one pass, when it is worth remembering until then what it answers.
    virtual std::shared_ptr<SyncProvider> for_one_pass() { return nullptr; }
    // Whether this computer may only take over what others wrote.
    virtual bool is_read_only() { return false; }

    virtual void set_access_token(std::optional<std::string>) { }
    // Whether there was something to remove.
    virtual Result<bool> remove_device(std::string_view, std::string_view) { return false; }
};

} // namespace vembra::sync
