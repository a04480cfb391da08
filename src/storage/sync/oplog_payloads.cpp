#include "storage/sync/oplog_payloads.h"

#include "base/text.h"
#include "crypto/aead.h"
#include "records/activity.h"
#include "records/projects.h"
#include "records/record.h"
#include "storage/databases/record_rows.h"
#include "storage/storage.h"

#include <fmt/format.h>

namespace vembra::storage::sync {

Result<Bytes> seal_oplog_payload(ColumnCipher const& cipher, std::string_view json)
{
    return crypto::aead_seal_with_aad(cipher.key().view(), bytes_of(json), {});
}

namespace {
struct LoggedChange {
    int64_t seq;
    std::string vault;
    std::string id;
    std::string payload_json;
};

// Logged by its identifier or by its name. The one of the change's own vault comes first.
constexpr std::string_view PROJECT =
    "WHERE project_id = ?1 OR project_name = ?1 ORDER BY vault_id = ?2 DESC, project_id = ?1 DESC LIMIT 1";
constexpr std::string_view ACTION = "WHERE action_id = ?1 ORDER BY vault_id = ?2 DESC LIMIT 1";
} // namespace

// The record of a change as it is now, sealed; nothing when it has gone.
template <typename Record>
static Result<std::optional<Bytes>> current_payload(
    Connection& db, ColumnCiphers const& ciphers, std::string_view conditions, LoggedChange const& change)
{
    auto const found = TRY(load_first<Record>(db, nullptr, conditions, change.id, change.vault));
    if (!found)
        return std::nullopt;
    VaultId const vault(found->vault_id);
    auto const cipher = ciphers.find(vault.text());
    if (cipher == ciphers.end())
        return fail(ErrorCode::Locked, fmt::format("The key of vault '{}' isn't there", vault.text()));
    auto const record = TRY(load_first<Record>(db, &cipher->second, conditions, change.id, change.vault));
    return std::optional(TRY(seal_oplog_payload(cipher->second, records::serialize(*record))));
}

static std::optional<Bytes> sealed_by_an_earlier_version(std::string_view payload)
{
    constexpr std::string_view PREFIX = "enc:v1:";
    return payload.starts_with(PREFIX) ? hex_decode(text::trim(payload.substr(PREFIX.size()))) : std::nullopt;
}

static Result<void> store_payload(Connection& db, LoggedChange const& change, std::optional<Bytes> const& payload)
{
    if (payload)
        TRY(db.run(
            "UPDATE sync_oplog SET payload_cipher = ?1, payload_json = NULL WHERE seq = ?2", *payload, change.seq));
    else
        TRY(db.run("DELETE FROM sync_oplog WHERE seq = ?1", change.seq));
    return {};
}

static Result<std::vector<LoggedChange>> find_changes(Connection& db, std::string_view conditions)
{
    std::vector<LoggedChange> changes;
    TRY(db.each("SELECT seq, vault_id, entity_id, payload_json FROM sync_oplog "
                "WHERE payload_cipher IS NULL AND "
            + std::string(conditions),
        [&](Row const& row) {
            changes.push_back(
                {row.integer(0), VaultId(row.text(1)).text(), row.get<std::string>(2), row.get<std::string>(3)});
        }));
    return changes;
}

static constexpr char PROJECTS_IN_CLEAR[] = "entity_kind = 'project_intelligence' AND payload_json IS NOT NULL";
static constexpr char ACTIONS_WITHOUT_PAYLOAD[] = "entity_kind = 'work_action' AND payload_json IS NULL";

Result<void> normalize_oplog_payloads(Connection& db, ColumnCiphers const& ciphers)
{
    for (LoggedChange const& change : TRY(find_changes(db, PROJECTS_IN_CLEAR))) {
        auto payload = TRY(current_payload<records::ProjectIntelligenceRecord>(db, ciphers, PROJECT, change));
        if (!payload)
            payload = sealed_by_an_earlier_version(change.payload_json);
        TRY(store_payload(db, change, payload));
    }
    for (LoggedChange const& change : TRY(find_changes(db, ACTIONS_WITHOUT_PAYLOAD)))
        TRY(store_payload(db, change, TRY(current_payload<records::WorkAction>(db, ciphers, ACTION, change))));
    return {};
}

Result<void> seal_logged_changes_of_earlier_versions(Storage& storage)
{
    for (VaultId const& vault : TRY(storage.list_vault_ids())) {
        std::optional<std::vector<VaultId>> vaults; // whose records have such changes
        TRY(storage.read(vault, [&](Connection& db) -> Result<void> {
            if (TRY(find_changes(db, PROJECTS_IN_CLEAR)).empty()
                && TRY(find_changes(db, ACTIONS_WITHOUT_PAYLOAD)).empty())
                return {};
            vaults.emplace();
            return db.each("SELECT vault_id FROM project_intelligence UNION SELECT vault_id FROM work_actions",
                [&](Row const& row) { vaults->emplace_back(row.text(0)); });
        }));
        if (!vaults)
            continue;
        ColumnCiphers ciphers;
        for (VaultId const& id : *vaults) {
            if (auto cipher = storage.cipher(id))
                ciphers.emplace(id.text(), std::move(*cipher));
        }
        TRY(storage.write(vault, [&](Connection& db) { return normalize_oplog_payloads(db, ciphers); }));
    }
    return {};
}

} // namespace vembra::storage::sync
