#include "enterprise/leaving/escrow.h"

#include "base/log.h"
#include "base/text.h"
#include "base/time.h"
#include "crypto/aead.h"
#include "protocol/remote_shred.h"
#include "protocol/vbz.h"
#include "storage/program/enterprise_state.h"
#include "storage/storage.h"
#include "storage/vaults/isolated_vaults.h"
#include "storage/vaults/vault_keys.h"

#include <fmt/format.h>
#include <nlohmann/json.hpp>

namespace vembra::enterprise {

using Json = nlohmann::json; // its members are in the order of their bytes
using storage::ColumnCipher;
using storage::Connection;
using storage::Row;

namespace {

struct Column {
    std::string_view key;
    bool sealed = false;
};
struct Table {
    std::string_view key;
    std::string_view name;
    std::string_view rows; // the first column identifies the row
    std::vector<Column> columns;
};

constexpr bool SEALED = true;

std::vector<Table> const& tables()
{
    static std::vector<Table> const tables {
        {"sessions", "activity_sessions",
            "SELECT id, app_name, window_title, project_name, start_time, end_time, hlc_timestamp "
            "FROM activity_sessions WHERE vault_id = ?1",
            {{"id"}, {"appName"}, {"windowTitle", SEALED}, {"projectName"}, {"startTime"}, {"endTime"},
                {"hlcTimestamp"}}},
        {"decisions", "decisions_and_notes",
            "SELECT id, title, content, project_name, created_at, updated_at_hlc "
            "FROM decisions_and_notes WHERE vault_id = ?1",
            {{"id"}, {"title", SEALED}, {"content", SEALED}, {"projectName"}, {"createdAt"}, {"updatedAtHlc"}}},
        {"meetings", "meetings",
            "SELECT id, title, started_at_ms, ended_at_ms, capture_mode, user_bullets_md, blended_summary_md, "
            "hlc_timestamp, deleted_at_ms FROM meetings WHERE vault_id = ?1",
            {{"id"}, {"title", SEALED}, {"startedAtMs"}, {"endedAtMs"}, {"captureMode"}, {"userBulletsMd", SEALED},
                {"blendedSummaryMd", SEALED}, {"hlcTimestamp"}, {"deletedAtMs"}}},
        {"documentArtifacts", "document_artifacts",
            "SELECT artifact_id, source_kind, title, file_path_or_url, project_name, content_blake3, byte_len, "
            "chunk_count, first_seen_ms, last_accessed_ms, hlc_timestamp, origin_device_id, metadata_json "
            "FROM document_artifacts WHERE vault_id = ?1",
            {{"artifactId"}, {"sourceKind"}, {"title", SEALED}, {"filePathOrUrl", SEALED}, {"projectName"},
                {"contentBlake3"}, {"byteLen"}, {"chunkCount"}, {"firstSeenMs"}, {"lastAccessedMs"}, {"hlcTimestamp"},
                {"originDeviceId"}, {"metadataJson", SEALED}}},
        {"workActions", "work_actions",
            "SELECT action_id, session_id, artifact_id, action_kind, summary, lines_added, lines_removed, "
            "timestamp_ms, hlc_timestamp, diff_patch FROM work_actions WHERE vault_id = ?1",
            {{"actionId"}, {"sessionId"}, {"artifactId"}, {"actionKind"}, {"summary", SEALED}, {"linesAdded"},
                {"linesRemoved"}, {"timestampMs"}, {"hlcTimestamp"}, {"diffPatch", SEALED}}},
        {"focusBlocks", "focus_blocks",
            "SELECT id, project_name, workspace_path, git_branch, app_category, dominant_app, start_time, end_time, "
            "duration_seconds, summary_text, hlc_timestamp FROM focus_blocks WHERE vault_id = ?1",
            {{"id"}, {"projectName"}, {"workspacePath"}, {"gitBranch"}, {"appCategory"}, {"dominantApp"}, {"startTime"},
                {"endTime"}, {"durationSeconds"}, {"summaryText", SEALED}, {"hlcTimestamp"}}},
        {"auditLog", "compliance_audit_log",
            "SELECT seq, timestamp_ms, event_type, summary, prev_hash, entry_hash "
            "FROM compliance_audit_log WHERE vault_id = ?1 ORDER BY seq",
            {{"seq"}, {"timestampMs"}, {"eventType"}, {"summary"}, {"prevHash"}, {"entryHash"}}},
    };
    return tables;
}

// Whatever a column holds: a row that is odd must not be missing for that.
Json value_of(Row const& row, int column)
{
    return std::visit(
        [](auto const& value) -> Json {
            using T = std::decay_t<decltype(value)>;
            if constexpr (std::is_same_v<T, std::monostate>)
                return nullptr;
            else if constexpr (std::is_arithmetic_v<T>)
                return value;
            else if constexpr (std::is_convertible_v<T, std::string_view>)
                return std::string(value);
            else
                return hex_encode(value);
        },
        row.value(column));
}

Result<std::string> opened(
    std::optional<ColumnCipher> const& cipher, VaultId const& vault, std::string_view row_id, std::string_view stored)
{
    if (!cipher)
        return fail(ErrorCode::Locked,
            fmt::format("Missing vault decryption key for row '{}' in '{}'; failing closed on WORM .vbz flush", row_id,
                vault.text()));
    auto text = cipher->open(row_id, stored);
    if (!text)
        return fail(text.error().prefixed(
            fmt::format("Failed to decrypt column for vault '{}' row '{}': ", vault.text(), row_id)));
    return text;
}

Result<Json> read_table(
    Connection& db, VaultId const& vault, std::optional<ColumnCipher> const& cipher, Table const& table)
{
    Json rows = Json::array();
    if (!TRY(db.one<bool>("SELECT EXISTS(SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = ?1)", table.name)))
        return rows;
    TRY(db.each(
        table.rows,
        [&](Row const& row) -> Result<void> {
            Json& object = rows.emplace_back(Json::object());
            std::string const id(row.text(0));
            for (int i = 0; i < int(table.columns.size()); ++i) {
                Column const& column = table.columns[size_t(i)];
                object[std::string(column.key)] = column.sealed && ColumnCipher::is_sealed(row.text(i))
                    ? Json(TRY(opened(cipher, vault, id, row.text(i))))
                    : value_of(row, i);
            }
            return {};
        },
        vault.text()));
    return rows;
}

// What other devices have never got.
Result<Json> read_unsynced_changes(Connection& db, VaultId const& vault, std::optional<ColumnCipher> const& cipher)
{
    Json changes = Json::array();
    TRY(db.each(
        "SELECT op_id, hlc_timestamp, origin_device_id, entity_kind, entity_id, op_kind, created_at_ms, payload_json, "
        "payload_cipher FROM sync_oplog WHERE vault_id = ?1 AND synced = 0 ORDER BY created_at_ms",
        [&](Row const& row) -> Result<void> {
            Json payload;
            if (!text::trim(row.text(7)).empty()) {
                payload = std::string(row.text(7));
            } else if (!row.blob(8).empty()) {
                if (!cipher)
                    return fail(ErrorCode::Locked,
                        fmt::format("Missing vault decryption key for sync_oplog op '{}' in '{}'; failing closed on "
                                    "WORM .vbz flush",
                            row.text(0), vault.text()));
                auto const text = crypto::decrypt_aead_frame(cipher->key().view(), row.blob(8), {});
                if (!text)
                    return fail(
                        text.error().prefixed(fmt::format("Failed to decrypt sync_oplog payload_cipher for op '{}' in "
                                                          "'{}': ",
                            row.text(0), vault.text())));
                payload = std::string(text_of(*text));
            }
            changes.push_back({{"opId", value_of(row, 0)}, {"hlcTimestamp", value_of(row, 1)},
                {"originDeviceId", value_of(row, 2)}, {"entityKind", value_of(row, 3)}, {"entityId", value_of(row, 4)},
                {"opKind", value_of(row, 5)}, {"createdAtMs", value_of(row, 6)}, {"payloadJson", std::move(payload)}});
            return {};
        },
        vault.text()));
    return changes;
}

Result<Json> read_vault(storage::Storage& storage, VaultId const& vault, storage::Database& database)
{
    std::optional<ColumnCipher> cipher;
    if (auto key = storage.isolated_vaults().column_key_beside_gates(vault))
        cipher.emplace(vault, std::move(*key));
    storage::Database::Locked const db = database.reader();
    storage::Transaction const moment = TRY(db->snapshot());
    Json section {{"vaultId", vault.text()}, {"unsyncedOplog", TRY(read_unsynced_changes(*db, vault, cipher))}};
    for (Table const& table : tables())
        section[std::string(table.key)] = TRY(read_table(*db, vault, cipher, table));
    return section;
}

} // namespace

Result<WormEscrowArchive> export_vault_archive(storage::Storage& storage, protocol::RemoteShredCommand const& command)
{
    std::string const tenant(text::trim(command.tenant_id));
    VaultId const organisation("org:" + tenant);
    std::vector<VaultId> vaults =
        TRY(storage.read_system([&](Connection& system) { return storage::list_spaces_of_tenant(system, tenant); }));
    vaults.insert(vaults.begin(), organisation);

    Json sections = Json::array();
    Json missing = Json::array();
    uint64_t unsynced = 0;
    for (VaultId const& vault : vaults) {
        auto const database =
            storage.isolated_vaults().open(vault, storage::Missing::LeaveMissing, storage::Gates::Bypass);
        if (!database && vault.is_space() && database.error().code == ErrorCode::Locked) {
            log::warn("vembra_enterprise", "The archive lacks vault '{}', whose key isn't here any more: {}",
                vault.text(), database.error().message);
            missing.push_back({{"vaultId", vault.text()}, {"reason", "offline_space_lease_unavailable"},
                {"detail", database.error().message}});
            continue;
        }
        if (!TRY(database))
            continue; // nothing was ever stored in it
        sections.push_back(TRY(read_vault(storage, vault, **database)));
        unsynced += sections.back()["unsyncedOplog"].size();
    }
    Json const document {{"schema", "vembra.legal_hold_worm_escrow.v1"}, {"commandId", command.command_id},
        {"tenantId", command.tenant_id}, {"targetUserId", command.target_user_id},
        {"exportedAtUnix", storage.clock().now_ms() / SECOND_MS}, {"unsyncedOpsCount", unsynced},
        {"unopenableSpaces", std::move(missing)}, {"vaults", std::move(sections)}};

    if (TRY(storage.keys().has_own_key(organisation)))
        return fail(ErrorCode::Locked,
            fmt::format("Only this device has the key of org:{}, so that nobody could open the archive", tenant));
    auto const key = storage.isolated_vaults().column_key_beside_gates(organisation);
    if (!key)
        return fail(key.error().prefixed(
            fmt::format("No valid encryption DEK available for org:{}; failing closed on WORM .vbz flush: ", tenant)));
    constexpr int LEVEL = 3;
    std::string const text = document.dump(-1, ' ', false, Json::error_handler_t::replace);
    protocol::vbz::SealedText sealed = TRY(protocol::vbz::seal_text(text, *key, LEVEL));
    return WormEscrowArchive {std::move(sealed.archive), std::move(sealed.blake3), unsynced};
}

} // namespace vembra::enterprise
