#include "connectors/synced_items.h"

#include "base/text.h"
#include "connectors/outside_text.h"
#include "crypto/hash.h"
#include "records/record.h"
#include "rules/privacy.h"
#include "storage/documents/documents.h"
#include "storage/erasure/erasure.h"
#include "storage/vaults/vault_profiles.h"

#include <fmt/format.h>

namespace vembra::connectors {

// Stands where other records name a device. A deletion of this origin is the service's and not the user's.
static constexpr std::string_view ORIGIN = "connector";

namespace {
struct ItemMetadata {
    std::string external_id;

    static records::RecordTable const& record()
    {
        static records::RecordTable const table(
            "ItemMetadata", "", {records::field(&ItemMetadata::external_id, "external_id")});
        return table;
    }
};
} // namespace

Result<bool> is_erased_by_user(storage::Connection& db, std::string_view artifact_id)
{
    return db.one<bool>("SELECT EXISTS (SELECT 1 FROM sync_tombstones WHERE entity_id = ?1 AND origin_device_id <> ?2 "
                        "AND reason IS NOT ?3)",
        artifact_id, ORIGIN, storage::REPLACED);
}

static std::string id_start(VaultId const& vault, ConnectorKind kind)
{
    if (kind == ConnectorKind::Mv3Clipper)
        return "clip_";
    return fmt::format("conn:{}:{}:", vault.text(), names_of(kind).name);
}

Result<bool> ingest_synced_item(storage::Storage& storage, VaultId const& vault, ConnectorKind kind,
    SyncedItem const& item, std::string_view erased_before, vector::Embedder* embedder)
{
    if (rules::is_name_blocked(item.title) || rules::is_name_blocked(item.project.value_or(""))
        || rules::is_url_blocked(item.url))
        return false;
    bool const strict = storage::vault_profile_in_force(storage, vault).compliance_mode == ComplianceMode::HipaaStrict;
    std::string const content = cleaned(item.content, strict);
    std::string const key = fmt::format("{}|{}", names_of(kind).name, item.external_id);

    storage::DocumentArtifact artifact;
    artifact.artifact_id = id_start(vault, kind) + crypto::blake3_hex(bytes_of(key)).substr(0, 24);
    artifact.vault_id = vault.text();
    artifact.source_kind = item.source_kind;
    artifact.title = line_from_outside(cleaned(item.title, strict));
    artifact.file_path_or_url = item.url;
    artifact.project_name = item.project;
    artifact.first_seen_ms = artifact.last_accessed_ms = storage.clock().now_ms();
    artifact.origin_device_id = ORIGIN;
    artifact.metadata_json = records::serialize(ItemMetadata {item.external_id});
    artifact.app_name = fmt::format("connector:{}", names_of(kind).name);
    artifact.source_path = item.url;

    bool const is_wanted = TRY(storage.read(vault, [&](storage::Connection& db) -> Result<bool> {
        auto const stored = TRY(storage::get_document_artifact(db, vault, artifact.artifact_id));
        if (stored && stored->content_blake3 == crypto::blake3_hex(bytes_of(content))
            && stored->title == artifact.title)
            return !TRY(storage::has_its_text(db, *stored));
        if (!stored && item.changed < erased_before)
            return false;
        return !TRY(is_erased_by_user(db, artifact.artifact_id));
    }));
    if (!is_wanted)
        return false;
    TRY(store_outside_text(storage, embedder, std::move(artifact), content,
        strict ? rules::PersonalData::AllGoes : rules::PersonalData::NumbersGo));
    return true;
}

Result<std::vector<StoredItem>> list_synced_items(
    storage::Storage& storage, VaultId const& vault, ConnectorKind kind, std::string_view id_prefix)
{
    std::string const first = id_start(vault, kind);
    std::vector<StoredItem> items;
    TRY(storage.read(vault, [&](storage::Connection& db) {
        return db.each(
            "SELECT artifact_id, metadata_json FROM document_artifacts "
            "WHERE artifact_id > ?1 AND artifact_id < ?2 AND +vault_id = ?3",
            [&](storage::Row const& row) {
                std::string external_id =
                    records::deserialize<ItemMetadata>(row.text(1)).value_or(ItemMetadata()).external_id;
                if (external_id.starts_with(id_prefix))
                    items.push_back({std::string(row.text(0)), std::move(external_id)});
            },
            first, first + "~", vault.text());
    }));
    return items;
}

Result<storage::Deletion> deletion_by_service(storage::Storage& storage, storage::Connection& db, std::string reason)
{
    storage::Deletion deletion = TRY(storage::deletion_now(storage, db, std::move(reason)));
    deletion.device_id = ORIGIN;
    return deletion;
}

Result<void> erase_synced_items(
    storage::Storage& storage, VaultId const& vault, std::vector<std::string> const& artifact_ids, std::string reason)
{
    if (artifact_ids.empty())
        return {};
    return storage.write(vault, [&](storage::Connection& db) -> Result<void> {
        storage::Erasure erasure(db, TRY(deletion_by_service(storage, db, std::move(reason))));
        TRY(erasure.choose(artifact_ids));
        TRY(erasure.erase(storage::RecordKind::Document));
        return {};
    });
}

} // namespace vembra::connectors
