#include "storage/knowledge/memories.h"

#include "crypto/labels.h"
#include "storage/databases/record_rows.h"
#include "storage/erasure/erasure.h"

namespace vembra::storage {

// Makes room for a playbook whose trigger is stored under another identifier; false when the stored one is newer.
static Result<bool> replaces_stored(Connection& db, ColumnCipher const& cipher, ProceduralMemoryRecord const& playbook)
{
    auto const stored = TRY(load_first<ProceduralMemoryRecord>(db, &cipher, "WHERE vault_id = ?1 AND trigger_hmac = ?2",
        cipher.vault().text(), cipher.lookup_hmac(crypto::labels::LOOKUP_PLAYBOOK_TRIGGER, playbook.trigger_pattern)));
    if (!stored || stored->proc_id == playbook.proc_id)
        return true;
    if (!playbook.hlc_timestamp.empty() && stored->hlc_timestamp > playbook.hlc_timestamp)
        return false;
    TRY(erase_record(db, cipher.vault(), RecordKind::ProceduralMemory, stored->proc_id));
    return true;
}

Result<size_t> upsert_procedural_memories(
    Connection& db, ColumnCipher const& cipher, std::span<ProceduralMemoryRecord const> playbooks)
{
    size_t stored = 0;
    for (ProceduralMemoryRecord const& playbook : playbooks) {
        if (!TRY(replaces_stored(db, cipher, playbook)))
            continue;
        TRY(upsert(db, cipher, playbook));
        ++stored;
    }
    return stored;
}

} // namespace vembra::storage
