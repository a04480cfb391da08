#include "storage/program/settings.h"

#include "base/time.h"
#include "storage/storage.h"

namespace vembra::storage {

Result<std::optional<std::string>> get_setting(Connection& system, std::string_view key)
{
    return system.first<std::string>("SELECT setting_value FROM daemon_kv_settings WHERE setting_key = ?1", key);
}

Result<void> set_setting(Connection& system, std::string_view key, std::string_view value)
{
    TRY(system.run(R"(INSERT INTO daemon_kv_settings (setting_key, setting_value, updated_at_ms) VALUES (?1, ?2, ?3)
        ON CONFLICT(setting_key) DO UPDATE
        SET setting_value = excluded.setting_value, updated_at_ms = excluded.updated_at_ms)",
        key, value, now_ms()));
    return {};
}

Result<std::optional<std::string>> get_setting(Storage& storage, std::string_view key)
{
    return storage.read_system([&](Connection& system) { return get_setting(system, key); });
}

Result<void> set_setting(Storage& storage, std::string_view key, std::string_view value)
{
    return storage.write_system([&](Connection& system) { return set_setting(system, key, value); });
}

} // namespace vembra::storage
