#pragma once

#include "base/result.h"
#include "base/time.h"

#include <atomic>
#include <cstdint>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

namespace vembra::storage {
class Storage;
}

namespace vembra::daemon {

// What a failed write is called in status reports: "SQLITE_FULL".
std::string_view storage_error_code(ErrorCode);

struct StorageFailure {
    std::string_view code;
    std::string message;
    int64_t at_ms = 0;

    bool operator==(StorageFailure const&) const = default;
};

// Whether the databases take what the program writes. A full disk doesn't end the program: from the first write that
// fails until one succeeds again, the storage counts as degraded.
class StorageHealth {
public:
    StorageHealth(storage::Storage&, Clock const&);

    void record_failure(Error const&); // of a write that nobody else answers for
    // For a write that something else needn't wait for: fails only when the cause isn't a disk that takes no more.
    Result<void> go_on_without(Result<void> written);
    Result<void> write_canary(); // tries a small write; a success ends the degraded state

    bool is_degraded() const { return m_is_degraded; }
    std::optional<StorageFailure> last_failure() const; // stays after a recovery

private:
    storage::Storage& m_storage;
    Clock const& m_clock;
    std::atomic<bool> m_is_degraded = false;
    mutable std::mutex m_mutex;
    std::optional<StorageFailure> m_last_failure;
};

} // namespace vembra::daemon
