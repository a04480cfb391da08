#include "records/knowledge.h"
#include "storage/databases/record_rows.h"
#include "storage/erasure/purge.h"
#include "storage/meetings/meetings.h"
#include "storage/program/audit_log.h"
#include "storage/storage.h"

#include <fmt/format.h>

namespace vembra::storage {

Result<bool> forget_record(Storage& storage, VaultId const& vault, RecordKind kind, std::string_view id)
{
    auto const opened = storage.cipher(vault);
    ColumnCipher const* const cipher = opened ? &*opened : nullptr;
    SecretBytes const audit_key = TRY(storage.audit_key(vault));
    bool const was_there = TRY(storage.write(vault, [&](Connection& db) -> Result<bool> {
        auto const decision = kind == RecordKind::Decision && cipher
            ? TRY(load_first<records::DecisionOrNote>(db, cipher, "WHERE id = ?1", id))
            : std::nullopt;
        Forgetting forgetting(db, cipher, TRY(deletion_now(storage, db, "Deleted by the user")));
        bool const erased = TRY(forgetting.erase(kind, selection_of_one(kind), id, vault.text())).records > 0;
        if (erased)
            TRY(forgetting.erase_what_tells_of_it());
        TRY(forgetting.scrub_log(audit_key, vault));
        if (erased && decision) // and so do its words, when an assistant wrote it down
            TRY(scrub_audit_log_queries(
                db, audit_key, vault, std::nullopt, std::nullopt, {fmt::format("'{}'", decision->title)}));
        return erased;
    }));
    if (was_there)
        wipe_traces(storage, vault);
    return was_there;
}

Result<void> forget_meeting(
    Storage& storage, VaultId const& vault, std::string_view meeting_id, ErasurePreview* preview)
{
    ColumnCipher const cipher = TRY(storage.cipher(vault));
    TRY(write_or_try(storage, vault, preview, [&](Connection& db) -> Result<void> {
        Forgetting forgetting(db, &cipher, TRY(deletion_now(storage, db, "Deleted by the user")));
        TRY(forgetting.erase(RecordKind::Decision,
            "SELECT id FROM decisions_and_notes WHERE substr(id, 1, length(?1)) = ?1 AND vault_id = ?2",
            decision_prefix(meeting_id), vault.text()));
        Erased const erased = TRY(forgetting.erase(
            RecordKind::Meeting, "SELECT id FROM meetings WHERE id = ?1 AND +vault_id = ?2", meeting_id, vault.text()));
        if (erased.records == 0)
            return fail(ErrorCode::NotFound, fmt::format("Meeting '{}' not found", meeting_id));
        TRY(forgetting.erase_what_tells_of_it());
        if (preview)
            *preview = std::move(forgetting.preview());
        return {};
    }));
    if (!preview)
        wipe_traces(storage, vault);
    return {};
}

} // namespace vembra::storage
