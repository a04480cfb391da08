#include "storage/knowledge/memories.h"

#include "base/text.h"
#include "crypto/labels.h"
#include "storage/databases/record_rows.h"
#include "storage/erasure/erasure.h"
#include "storage/search/best_matches.h"

namespace vembra::storage {

Result<void> upsert_semantic_facts(
    Connection& db, ColumnCipher const& cipher, std::span<SemanticFactRecord const> facts)
{
    for (SemanticFactRecord const& fact : facts)
        TRY(upsert(db, cipher, fact));
    return {};
}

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

Result<std::vector<SemanticFactRecord>> load_semantic_facts(Connection& db, ColumnCipher const& cipher,
    std::optional<int64_t> moment_ms, std::vector<std::string> const& words, size_t wanted)
{
    auto const candidate_limit = int64_t(std::min<size_t>(4 * std::clamp<size_t>(wanted, 1, 50), 200));
    std::string const& vault = cipher.vault().text();
    std::vector<SemanticFactRecord> candidates = TRY(moment_ms
            ? load<SemanticFactRecord>(db, &cipher,
                "WHERE vault_id = ?1 AND valid_from_ms <= ?2 AND (valid_to_ms IS NULL OR valid_to_ms > ?2) "
                "ORDER BY valid_from_ms DESC LIMIT ?3",
                vault, *moment_ms, candidate_limit)
            : load<SemanticFactRecord>(db, &cipher,
                "WHERE vault_id = ?1 AND valid_to_ms IS NULL ORDER BY confidence DESC, updated_at_ms DESC LIMIT ?2",
                vault, candidate_limit));
    return best_matches(
        std::move(candidates), words, wanted,
        [](SemanticFactRecord const& fact) {
            return std::vector {fact.subject, fact.predicate, fact.object_value, fact.fact_text};
        },
        [](SemanticFactRecord const& fact) { return fact.confidence; });
}

Result<std::vector<ProceduralMemoryRecord>> load_procedural_memories(
    Connection& db, ColumnCipher const& cipher, std::vector<std::string> const& words, size_t wanted)
{
    return best_matches(
        TRY(load<ProceduralMemoryRecord>(db, &cipher,
            "WHERE vault_id = ?1 ORDER BY evidence_count DESC, last_observed_ms DESC LIMIT 100",
            cipher.vault().text())),
        words, wanted,
        [](ProceduralMemoryRecord const& playbook) {
            return std::vector {playbook.trigger_pattern, playbook.playbook_title, text::join(playbook.steps, " "),
                text::join(playbook.commands, " ")};
        },
        [](ProceduralMemoryRecord const& playbook) { return playbook.evidence_count; });
}

} // namespace vembra::storage
