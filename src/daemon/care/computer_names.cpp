#include "daemon/care/computer_names.h"

#include "base/text.h"
#include "crypto/aead.h"
#include "crypto/hash.h"
#include "crypto/labels.h"
#include "platform/device_name.h"
#include "records/record.h"
#include "storage/program/settings.h"
#include "storage/storage.h"
#include "storage/vaults/archive_keys.h"
#include "storage/vaults/wrapped_key.h"
#include "sync/stores/segment_names.h"

#include <fmt/format.h>

namespace vembra::daemon::sync {

using vembra::sync::NAME_FILE;

static std::string setting_of(VaultId const& vault, std::string_view device_id)
{
    return fmt::format("sync_computer_name_{}_{}", vault.text(), device_id);
}

static std::string told_setting(VaultId const& vault)
{
    return "sync_told_name_" + vault.text();
}

Result<void> leave_own_name(storage::Storage& storage, VaultId const& vault, vembra::sync::SyncProvider& store)
{
    std::string const& device = storage.hlc().device_id();
    std::string const name = platform::device_name();
    auto const keys = TRY(storage::archive_keys(storage, vault));
    std::string const told = fmt::format("{} {} {}", storage::check_of_key(keys.front()), name,
        records::serialize(vembra::sync::load_sync_configuration_or_default(storage, vault)));
    if (TRY(storage::get_setting(storage, told_setting(vault))) == told)
        return {};
    SecretBytes const key = crypto::derive_key(crypto::labels::COMPUTER_NAME, keys.front().view());
    Bytes const sealed = TRY(crypto::aead_seal_with_aad(key.view(), bytes_of(name), bytes_of(device)));
    TRY(store.upload_segment(vault.text(), device, NAME_FILE, sealed));
    return storage::set_setting(storage, told_setting(vault), told);
}

Result<void> take_away_own_name(storage::Storage& storage, VaultId const& vault, vembra::sync::SyncProvider& store)
{
    TRY(storage::set_setting(storage, told_setting(vault), ""));
    return store.delete_segment(vault.text(), storage.hlc().device_id(), NAME_FILE);
}

std::optional<std::string> known_computer_name(
    storage::Storage& storage, VaultId const& vault, std::string_view device_id)
{
    return storage::get_setting(storage, setting_of(vault, device_id)).value_or(std::nullopt);
}

std::optional<std::string> computer_name(
    storage::Storage& storage, VaultId const& vault, std::string_view device_id, vembra::sync::SyncProvider& store)
{
    if (auto known = known_computer_name(storage, vault, device_id))
        return known;
    auto const sealed = store.download_segment(vault.text(), device_id, NAME_FILE);
    auto const keys = storage::archive_keys(storage, vault);
    if (!sealed || !keys)
        return std::nullopt;
    for (SecretBytes const& archive_key : *keys) {
        SecretBytes const key = crypto::derive_key(crypto::labels::COMPUTER_NAME, archive_key.view());
        auto const name = crypto::decrypt_aead_frame(key.view(), *sealed, bytes_of(device_id));
        if (!name || !text::is_valid(text_of(*name)))
            continue;
        (void)storage::set_setting(storage, setting_of(vault, device_id), text_of(*name)); // or it is read once more
        return std::string(text_of(*name));
    }
    return std::nullopt;
}

} // namespace vembra::daemon::sync
