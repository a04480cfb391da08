#include "storage/program/settings.h"
#include "records/record.h"
#include "storage/storage.h"
#include "sync/engine.h"

namespace vembra::sync {

// What is stored of a vault under this name, or the defaults.
template <typename T> static Result<T> load(storage::Storage& storage, std::string const& key)
{
    auto const stored = TRY(storage::get_setting(storage, key));
    if (!stored)
        return T();
    auto read = records::deserialize<T>(*stored);
    if (!read)
        return fail(ErrorCode::Unreadable, "Failed to parse " + T::record().name + " JSON");
    return read;
}

static std::string configuration_key(VaultId const& vault)
{
    return "sync_config_" + vault.text();
}

Result<records::SyncConfiguration> load_sync_configuration(storage::Storage& storage, VaultId const& vault)
{
    return load<records::SyncConfiguration>(storage, configuration_key(vault));
}

Result<bool> is_synchronised(storage::Storage& storage, VaultId const& vault)
{
    return TRY(storage::get_setting(storage, configuration_key(vault))).has_value();
}

records::SyncConfiguration load_sync_configuration_or_default(storage::Storage& storage, VaultId const& vault)
{
    return load_sync_configuration(storage, vault).value_or(records::SyncConfiguration());
}

Result<records::SyncBandwidthStats> load_bandwidth_stats(storage::Storage& storage, VaultId const& vault)
{
    return load<records::SyncBandwidthStats>(storage, "sync_stats_" + vault.text());
}

} // namespace vembra::sync
