#include "storage/activity/project_intelligence.h"

#include "base/identifiers.h"
#include "storage/activity/projects.h"
#include "storage/databases/record_rows.h"
#include "storage/program/audit_log.h"
#include "storage/program/device_id.h"
#include "storage/sync/oplog_payloads.h"

#include <fmt/format.h>

namespace vembra::storage {

using records::ProjectIntelligenceRecord;

static Result<std::string> identifier_in(Connection& db, VaultId const& vault, ProjectIntelligenceRecord const& record)
{
    auto known = TRY(
        db.first<std::string>("SELECT project_id FROM project_intelligence WHERE vault_id = ?1 AND project_name = ?2",
            vault.text(), record.project_name));
    if (known)
        return std::move(*known);
    auto const owner = TRY(
        db.first<std::string>("SELECT vault_id FROM project_intelligence WHERE project_id = ?1", record.project_id));
    return owner && *owner != vault.text() ? fmt::format("{}::{}", vault.text(), record.project_id) : record.project_id;
}

static Result<void> note_at_project(Connection& db, ColumnCipher const& cipher, ProjectIntelligenceRecord const& record)
{
    std::vector<std::string> projects;
    TRY(db.each(
        "SELECT id FROM projects WHERE vault_id = ?1 AND (name = ?2 OR id = ?3)",
        [&](Row const& row) { projects.push_back(row.get<std::string>(0)); }, cipher.vault().text(),
        record.project_name, record.project_id));
    if (projects.empty()) {
        std::string made = TRY(
            upsert_project_by_name(db, cipher.vault(), {.name = record.project_name, .time_ms = record.updated_at_ms}));
        if (!made.empty())
            projects.push_back(std::move(made));
    }
    for (std::string const& id : projects)
        TRY(db.run("UPDATE projects SET neural_metadata_json = ?1, updated_at = ?2 WHERE id = ?3",
            TRY(cipher.seal(id, record.raw_metadata_json)), record.updated_at_ms, id));
    return {};
}

Result<void> store_project_intelligence(Storage& storage, VaultId const& vault, ProjectIntelligenceRecord record)
{
    std::string const device = get_or_create_device_id(storage).value_or("dev_localnode");
    SecretBytes const audit_key = TRY(storage.audit_key(vault));
    record.vault_id = vault.text();
    if (!record.architecture_summary)
        record.architecture_summary = record.executive_summary;
    if (!record.technologies_json)
        record.technologies_json = record.tech_stack_json;
    if (!record.key_modules_json)
        record.key_modules_json = record.components_json;
    return storage.write(vault, [&](Connection& db, ColumnCipher const& cipher) -> Result<void> {
        record.project_id = TRY(identifier_in(db, vault, record));
        if (record.hlc_timestamp.empty())
            record.hlc_timestamp = TRY(db.stamp());
        TRY(upsert(db, cipher, record));
        TRY(note_at_project(db, cipher, record));
        TRY(db.run("INSERT INTO sync_oplog (op_id, hlc_timestamp, origin_device_id, vault_id, entity_kind, entity_id, "
                   "op_kind, payload_cipher, payload_json, synced, created_at_ms) "
                   "VALUES (?1, ?2, ?3, ?4, 'project_intelligence', ?5, 'UPSERT', ?6, NULL, 0, ?7)",
            random_uuid(), record.hlc_timestamp, device, vault.text(), record.project_id,
            TRY(sync::seal_oplog_payload(cipher, records::serialize(record))), record.updated_at_ms));
        TRY(append_audit_entry(db, audit_key, vault, "NEURAL_WORKSPACE_INTELLIGENCE_UPDATED",
            fmt::format("Neural intelligence updated for project '{}'", record.project_name), record.updated_at_ms));
        return {};
    });
}

} // namespace vembra::storage
