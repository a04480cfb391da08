#include "daemon/runtime/storage_health.h"

#include "base/log.h"
#include "storage/databases/full_disk.h"
#include "storage/program/metrics.h"

namespace vembra::daemon {

static constexpr std::string_view TARGET = "daemon_state";

std::string_view storage_error_code(ErrorCode code)
{
    switch (code) {
    case ErrorCode::Busy:
        return "SQLITE_BUSY";
    case ErrorCode::TableLocked:
        return "SQLITE_LOCKED";
    case ErrorCode::ReadOnly:
        return "SQLITE_READONLY";
    case ErrorCode::Io:
        return "SQLITE_IOERR";
    case ErrorCode::Full:
        return "SQLITE_FULL";
    case ErrorCode::CantOpen:
        return "SQLITE_CANTOPEN";
    case ErrorCode::Invalid:
        return "VALIDATION_ERROR";
    default:
        return "SQLITE_ERROR";
    }
}

StorageHealth::StorageHealth(storage::Storage& storage, Clock const& clock)
    : m_storage(storage)
    , m_clock(clock)
{
}

void StorageHealth::record_failure(Error const& error)
{
    std::string_view const code = storage_error_code(error.code);
    if (!m_is_degraded.exchange(true))
        log::error(TARGET, "Storage degradation detected: {} ({})", error.message, code);
    std::lock_guard const lock(m_mutex);
    m_last_failure = {code, error.message, m_clock.now_ms()};
}

Result<void> StorageHealth::go_on_without(Result<void> written)
{
    if (written || !storage::takes_no_more(written.error().code))
        return written;
    record_failure(written.error());
    return {};
}

Result<void> StorageHealth::write_canary()
{
    int64_t const now = m_clock.now_ms();
    if (auto const written = storage::set_daemon_metric(m_storage, "storage_canary_ts", now, now); !written) {
        log::warn(TARGET, "Storage write-canary failed; storage remains degraded error={}", written.error().message);
        return written;
    }
    if (m_is_degraded.exchange(false))
        log::info(TARGET, "Storage write-canary succeeded; storage_degraded reset to false");
    return {};
}

std::optional<StorageFailure> StorageHealth::last_failure() const
{
    std::lock_guard const lock(m_mutex);
    return m_last_failure;
}

} // namespace vembra::daemon
