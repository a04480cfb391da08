#include "storage/databases/upgrades/sealing_migration.h"

#include "base/text.h"
#include "records/activity.h"
#include "records/documents.h"
#include "records/graph.h"
#include "records/knowledge.h"
#include "records/record.h"
#include "storage/erasure/erasure.h"
#include "storage/program/audit_log.h"
#include "storage/program/settings.h"
#include "storage/storage.h"

#include <fmt/format.h>

namespace vembra::storage {

using records::Field;
using records::RecordTable;

static std::vector<RecordTable const*> const& sealed_tables()
{
    static std::vector<RecordTable const*> const tables {
        &records::ActivitySession::record(),
        &records::DocumentChunkV2::record(),
        &records::DecisionOrNote::record(),
        &records::KgEntity::record(),
        &records::SemanticFactRecord::record(),
        &records::ProceduralMemoryRecord::record(),
    };
    return tables;
}

namespace {

struct PlainRow {
    std::string id;
    VaultId vault;
    std::vector<std::optional<std::string>> texts; // of the sealed fields
};

Result<std::vector<PlainRow>> find_plain_rows(
    Connection& db, RecordTable const& table, std::vector<Field> const& sealed)
{
    std::vector<std::string> columns {table.fields[0].column, "vault_id"};
    std::vector<std::string> conditions;
    for (Field const& field : sealed) {
        columns.push_back(field.column);
        conditions.push_back(field.column + " NOT LIKE 'enc:v1:%'");
        if (!field.lookup_column.empty())
            conditions.push_back(field.lookup_column + " IS NULL");
    }
    std::vector<PlainRow> found;
    TRY(db.each(fmt::format("SELECT {} FROM {} WHERE {}", text::join(columns, ", "), table.table,
                    text::join(conditions, " OR ")),
        [&](Row const& row) {
            PlainRow& plain = found.emplace_back(PlainRow {row.get<std::string>(0), VaultId(row.text(1)), {}});
            for (size_t i = 0; i < sealed.size(); ++i)
                plain.texts.push_back(row.get<std::optional<std::string>>(int(i) + 2));
        }));
    return found;
}

// Names that differ in their case only are one name.
Result<void> join_twin(Connection& db, RecordTable const& table, PlainRow const& row, std::string_view name_hmac)
{
    bool const is_entity = &table == &records::KgEntity::record();
    if (is_entity) {
        auto const twin = TRY(db.one<std::string>(
            "SELECT t.entity_id FROM kg_entities t JOIN kg_entities e USING (vault_id, entity_type) "
            "WHERE e.entity_id = ?1 AND t.canonical_name_hmac = ?2",
            row.id, name_hmac));
        TRY(db.run("UPDATE kg_relations SET source_id = ?1 WHERE source_id = ?2", twin, row.id));
        TRY(db.run("UPDATE kg_relations SET target_id = ?1 WHERE target_id = ?2", twin, row.id));
    }
    TRY(erase_record(db, row.vault, is_entity ? RecordKind::KgEntity : RecordKind::ProceduralMemory, row.id));
    return {};
}

Result<void> seal_row(Connection& db, RecordTable const& table, std::vector<Field> const& sealed, PlainRow const& row,
    ColumnCipher const& cipher)
{
    for (size_t i = 0; i < sealed.size(); ++i) {
        Field const& field = sealed[i];
        if (!row.texts[i])
            continue;
        bool const is_sealed = ColumnCipher::is_sealed(*row.texts[i]);
        if (!is_sealed)
            TRY(db.run(
                fmt::format("UPDATE {} SET {} = ?1 WHERE {} = ?2", table.table, field.column, table.fields[0].column),
                TRY(cipher.seal(row.id, *row.texts[i])), row.id));
        if (field.lookup_column.empty())
            continue;
        std::string const plain = is_sealed ? TRY(cipher.open(row.id, *row.texts[i])) : *row.texts[i];
        std::string const hmac = cipher.lookup_hmac(field.lookup_label, plain);
        TRY(db.run(fmt::format("UPDATE OR IGNORE {0} SET {1} = ?1 WHERE {2} = ?2 AND {1} IS NULL", table.table,
                       field.lookup_column, table.fields[0].column),
            hmac, row.id));
        bool const is_taken = TRY(db.one<bool>(fmt::format("SELECT {} IS NULL FROM {} WHERE {} = ?1",
                                                   field.lookup_column, table.table, table.fields[0].column),
            row.id));
        if (is_taken)
            return join_twin(db, table, row, hmac);
    }
    return {};
}

} // namespace

static Result<void> seal_plain_rows(Connection& db, RecordTable const& table, ColumnCiphers const& ciphers)
{
    std::vector<Field> sealed;
    std::ranges::copy_if(table.fields, std::back_inserter(sealed), &Field::sealed);
    for (PlainRow const& row : TRY(find_plain_rows(db, table, sealed))) {
        if (auto const cipher = ciphers.find(row.vault.text()); cipher != ciphers.end())
            TRY(seal_row(db, table, sealed, row, cipher->second));
    }
    return {};
}

Result<void> migrate_v12_encryption_and_audit(
    Connection& db, ColumnCiphers const& ciphers, AuditMacKeyMap const& audit_keys)
{
    for (RecordTable const* table : sealed_tables())
        TRY(seal_plain_rows(db, *table, ciphers));
    for (auto const& [vault, key] : audit_keys)
        TRY(key_unkeyed_audit_chain(db, key, VaultId(vault)));
    return {};
}

static Result<void> seal_rows(Storage& storage, VaultId const& vault)
{
    constexpr std::string_view DONE = "all_rows_sealed";
    std::vector<VaultId> with_rows;
    std::vector<VaultId> with_audit_log;
    bool const is_done = TRY(storage.read(vault, [&](Connection& db) -> Result<bool> {
        if (TRY(get_setting(db, DONE)))
            return true;
        TRY(collect_row_vault_ids(db, with_rows));
        TRY(collect_audit_vault_ids(db, with_audit_log));
        return false;
    }));
    if (is_done)
        return {};
    ColumnCiphers const ciphers = TRY(ciphers_of_rows(storage, vault));
    AuditMacKeyMap audit_keys;
    for (VaultId const& id : with_audit_log)
        audit_keys.emplace(id.text(), TRY(storage.audit_key(id)));
    return storage.write(vault, [&](Connection& db) -> Result<void> {
        TRY(migrate_v12_encryption_and_audit(db, ciphers, audit_keys));
        return ciphers.size() == with_rows.size() ? set_setting(db, DONE, "true") : Result<void>();
    });
}

Result<void> seal_rows_of_earlier_versions(Storage& storage)
{
    for (VaultId const& vault : TRY(storage.list_vault_ids()))
        TRY(seal_rows(storage, vault));
    return {};
}

} // namespace vembra::storage
