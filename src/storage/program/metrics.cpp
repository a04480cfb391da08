#include "storage/program/metrics.h"

#include "storage/storage.h"

namespace vembra::storage {

Result<std::optional<int64_t>> get_daemon_metric(Storage& storage, std::string_view key)
{
    return storage.read_system([&](Connection& system) {
        return system.first<int64_t>("SELECT metric_value FROM daemon_metrics WHERE metric_key = ?1", key);
    });
}

Result<void> set_daemon_metric(Storage& storage, std::string_view key, int64_t value, int64_t now_ms)
{
    return storage.write_system([&](Connection& system) -> Result<void> {
        TRY(system.run(R"(INSERT INTO daemon_metrics (metric_key, metric_value, updated_at_ms) VALUES (?1, ?2, ?3)
            ON CONFLICT(metric_key) DO UPDATE
            SET metric_value = excluded.metric_value, updated_at_ms = excluded.updated_at_ms)",
            key, value, now_ms));
        return {};
    });
}

} // namespace vembra::storage
