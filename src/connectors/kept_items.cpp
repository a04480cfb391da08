#include "connectors/kept_items.h"

#include "connectors/calendar.h"
#include "connectors/notes_folder.h"
#include "connectors/sync_state.h"
#include "connectors/synced_items.h"
#include "storage/erasure/purge.h"
#include "storage/storage.h"

#include <algorithm>
#include <fmt/format.h>

namespace vembra::connectors {

static std::optional<CalendarProvider> calendar_of(ConnectorKind kind)
{
    if (kind == ConnectorKind::GoogleCalendar)
        return CalendarProvider::Google;
    return kind == ConnectorKind::OutlookCalendar ? std::optional(CalendarProvider::Outlook) : std::nullopt;
}

static Result<uint64_t> count_events(storage::Storage& storage, VaultId const& vault, CalendarProvider provider)
{
    auto const events = TRY(calendar_events(storage, vault));
    return uint64_t(std::ranges::count(events, provider, &CalendarEventRecord::provider));
}

static Result<std::vector<std::string>> list_documents(
    storage::Storage& storage, VaultId const& vault, ConnectorKind kind)
{
    std::vector<std::string> ids;
    if (kind == ConnectorKind::Obsidian) {
        for (std::string const& folder : TRY(list_parts(storage, vault, names_of(kind).name))) {
            auto notes = TRY(list_notes(storage, vault, folder));
            std::ranges::move(notes, std::back_inserter(ids));
        }
        return ids;
    }
    for (StoredItem& item : TRY(list_synced_items(storage, vault, kind)))
        ids.push_back(std::move(item.artifact_id));
    return ids;
}

static std::string row_of_last_gain(ConnectorKind kind)
{
    return fmt::format("{}:brought", names_of(kind).name);
}

Result<void> note_brought_items(storage::Storage& storage, VaultId const& vault, ConnectorKind kind, uint64_t count)
{
    if (count == 0)
        return {};
    return save_sync_state(storage, vault, row_of_last_gain(kind), {{}, storage.clock().now_ms(), int64_t(count)});
}

Result<KeptItems> count_kept_items(storage::Storage& storage, VaultId const& vault, ConnectorKind kind)
{
    KeptItems kept;
    if (auto const calendar = calendar_of(kind))
        kept.count = TRY(count_events(storage, vault, *calendar));
    else
        kept.count = TRY(list_documents(storage, vault, kind)).size();
    if (auto const gain = TRY(load_sync_state(storage, vault, row_of_last_gain(kind))))
        kept.brought_ms = gain->last_synced_ms;
    return kept;
}

Result<void> forget_kept_items(
    storage::Storage& storage, VaultId const& vault, ConnectorKind kind, storage::ErasurePreview* preview)
{
    if (auto const calendar = calendar_of(kind)) {
        if (preview)
            preview->meetings = TRY(count_events(storage, vault, *calendar));
        else
            TRY(forget_events(
                storage, vault, [&](CalendarEventRecord const& event) { return event.provider == *calendar; }));
    }
    std::vector<std::string> const documents = TRY(list_documents(storage, vault, kind));
    storage::ColumnCipher const cipher = TRY(storage.cipher(vault));
    SecretBytes const audit_key = TRY(storage.audit_key(vault));
    TRY(storage::write_or_try(storage, vault, preview, [&](storage::Connection& db) -> Result<void> {
        storage::Forgetting forgetting(
            db, &cipher, TRY(deletion_by_service(storage, db, fmt::format("{} was forgotten", names_of(kind).called))));
        TRY(forgetting.erase(storage::RecordKind::Document, documents));
        TRY(forgetting.erase_what_tells_of_it());
        TRY(forgetting.scrub_log(audit_key, vault));
        TRY(erase_sync_state(db, vault, names_of(kind).name));
        if (preview)
            *preview += forgetting.preview();
        return {};
    }));
    if (!preview)
        storage::wipe_traces(storage, vault);
    return {};
}

} // namespace vembra::connectors
