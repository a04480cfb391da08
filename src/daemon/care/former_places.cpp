#include "daemon/care/former_places.h"

#include "base/lists.h"
#include "base/log.h"
#include "daemon/runtime/runtime_state.h"
#include "records/record.h"
#include "storage/program/audit_log.h"
#include "storage/program/settings.h"
#include "storage/vaults/protected_settings.h"
#include "sync/round.h"
#include "sync/stores/segment_names.h"

#include <fmt/format.h>

namespace vembra::daemon::sync {

using records::SyncConfiguration;
using records::SyncProviderKind;
using vembra::sync::SyncProvider;

namespace {
struct FormerPlace {
    SyncConfiguration configuration;
    int64_t since_ms = 0;
    bool has_files = false; // as far as this computer knows

    static records::RecordTable const& record()
    {
        using F = FormerPlace;
        static records::RecordTable const table("FormerPlace", "",
            {
                records::field(&F::configuration, "configuration"),
                records::field(&F::since_ms, "since_ms"),
                records::field(&F::has_files, "has_files"),
            });
        return table;
    }
};
using FormerPlaces = std::vector<FormerPlace>;

std::string setting_of(VaultId const& vault)
{
    return "sync_former_places_" + vault.text();
}

Result<FormerPlaces> load(storage::Storage& storage, VaultId const& vault)
{
    auto const stored = TRY(storage::get_setting(storage, setting_of(vault)));
    return stored && !stored->empty() ? records::deserialize<FormerPlaces>(*stored).value_or(FormerPlaces())
                                      : FormerPlaces(); // the present place doesn't wait for the others
}

Result<void> save(storage::Storage& storage, VaultId const& vault, FormerPlaces const& places)
{
    return storage::set_setting(storage, setting_of(vault), places.empty() ? "" : records::serialize(places));
}

bool is_same_place(SyncConfiguration const& a, SyncConfiguration const& b)
{
    auto const place = [](SyncConfiguration const& c) {
        return std::tie(
            c.provider, c.local_backup_dir, c.custom_cloud_folder, c.s3_endpoint, c.s3_bucket, c.webdav_url);
    };
    return place(a) == place(b);
}

std::string name_of_place(SyncConfiguration const& configuration)
{
    switch (configuration.provider) {
    case SyncProviderKind::LocalFileSystem:
        return configuration.local_backup_dir.value_or("");
    case SyncProviderKind::S3:
        return configuration.s3_bucket.value_or("");
    case SyncProviderKind::WebDav:
        return configuration.webdav_url.value_or("");
    default:
        return configuration.custom_cloud_folder.value_or(
            std::string(records::enum_column(texts_of(configuration.provider), int(configuration.provider))));
    }
}

Result<std::vector<std::string>> own_files(DaemonRuntimeState& daemon, VaultId const& vault, SyncProvider& place)
{
    std::vector<std::string> names;
    for (vembra::sync::RemoteSegment& file : TRY(place.list_segments(vault.text(), daemon.hlc().device_id())))
        names.push_back(std::move(file.file_name));
    return names;
}

Result<void> leave(DaemonRuntimeState& daemon, VaultId const& vault, SyncProvider& place, bool has_files,
    std::vector<std::string> const& present)
{
    std::vector<std::string> left = TRY(own_files(daemon, vault, place));
    if (std::ranges::any_of(left, [&](std::string const& name) { return is_one_of(name, present); }))
        return {}; // it is the same place
    if (left.empty() && has_files && TRY(place.list_devices(vault.text())).empty())
        return fail(ErrorCode::NotFound, "It is empty. If it is a disk or a network folder, it isn't connected");
    left.insert(left.end(), {std::string(vembra::sync::KEY_FILE), std::string(vembra::sync::NAME_FILE)});
    for (std::string const& name : left)
        TRY(place.delete_segment(vault.text(), daemon.hlc().device_id(), name));
    return {};
}
} // namespace

Result<void> remember_present_place(DaemonRuntimeState& daemon, VaultId const& vault, SyncConfiguration const& next)
{
    storage::Storage& storage = daemon.storage();
    SyncConfiguration const present = TRY(vembra::sync::load_sync_configuration(storage, vault));
    if (!TRY(vembra::sync::is_synchronised(storage, vault)) || is_same_place(present, next))
        return {};
    FormerPlaces places = TRY(load(storage, vault));
    std::erase_if(places, [&](FormerPlace const& place) { return is_same_place(place.configuration, present); });
    places.push_back({present, daemon.clock().now_ms(), TRY(vembra::sync::is_store_used(storage, vault))});
    return save(storage, vault, places);
}

// The first one opens the place where something lies. Others may have been mistyped since.
Result<void> remember_present_secret(DaemonRuntimeState& daemon, VaultId const& vault, std::string_view name)
{
    storage::Storage& storage = daemon.storage();
    std::string const former = std::string(name) + FORMER_SECRET;
    if (auto const kept = TRY(storage::unprotect_sync_secret(storage, vault, former)); kept && !kept->empty())
        return {};
    auto const present = TRY(storage::unprotect_sync_secret(storage, vault, name));
    return present && TRY(vembra::sync::is_store_used(storage, vault))
        ? storage::protect_sync_secret(storage, vault, former, text_of(present->view()))
        : Result<void>();
}

Result<void> leave_former_places(DaemonRuntimeState& daemon, VaultId const& vault, SyncProvider& present,
    std::function<Result<std::string>(SyncProviderKind)> const& token, Patience patience)
{
    constexpr int64_t MONTH_MS = 30 * DAY_MS;
    storage::Storage& storage = daemon.storage();
    FormerPlaces const places = TRY(load(storage, vault));
    if (places.empty())
        return {};
    std::vector<std::string> const here = TRY(own_files(daemon, vault, present));
    if (here.empty() && patience == Patience::Month)
        return {};
    FormerPlaces remaining;
    for (FormerPlace const& place : places) {
        auto const left = [&]() -> Result<void> {
            auto const store = TRY(build_sync_provider(daemon, vault, place.configuration, FORMER_SECRET));
            if (!store->is_ready())
                store->set_access_token(TRY(token(place.configuration.provider)));
            return leave(daemon, vault, *store, place.has_files, here);
        }();
        if (left)
            continue;
        std::string const told = fmt::format("Files of this computer may still lie at the former place '{}': {}",
            name_of_place(place.configuration), left.error().message);
        log::warn("sync", "{}", told);
        if (patience == Patience::Month && daemon.clock().now_ms() - place.since_ms < MONTH_MS)
            remaining.push_back(place);
        else
            storage::note_audit_event(storage, vault, "SYNC_FORMER_PLACE_KEPT", told);
    }
    TRY(save(storage, vault, remaining));
    for (std::string_view const name : SYNC_SECRETS) {
        if (remaining.empty())
            TRY(storage::protect_sync_secret(storage, vault, std::string(name) + FORMER_SECRET, ""));
    }
    return {};
}

} // namespace vembra::daemon::sync
