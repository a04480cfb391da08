#pragma once

#include "base/result.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace vembra::records {
class RecordTable;
}

namespace vembra::daemon {

class DaemonRuntimeState;

// Archives of a vault, which its archive key opens on any computer. One holds as much as its readers take; a large
// vault's goes on in files beside the first.
namespace sync {

struct BackupReceipt {
    std::string file_path; // of the first
    uint64_t file_size_bytes = 0; // of all files
    uint64_t raw_bytes = 0;
    uint64_t session_count = 0;
    uint64_t focus_block_count = 0;
    std::string blake3_hash; // of the first file's content
    float compression_ratio = 1;
    int64_t exported_at_ms = 0;
    uint64_t document_artifact_count = 0;
    uint64_t work_action_count = 0;
    uint64_t chat_thread_count = 0;
    uint64_t chat_message_count = 0;
    uint64_t kg_entity_count = 0;
    uint64_t kg_relation_count = 0;
    uint64_t document_chunk_count = 0;
    uint64_t decision_count = 0;
    std::vector<std::string> left_out; // what can't be opened any more
    bool opens_elsewhere = false; // a passphrase opens it on other computers

    static records::RecordTable const& record();
};

inline constexpr size_t MOST_BYTES_IN_ARCHIVE = 48 * 1024 * 1024; // of records; readers take 64 MiB

// Everything in the active vault, as it is at one moment. Without a path it goes into a folder of the user's home. What
// was there before is replaced once the new one is complete.
Result<BackupReceipt> export_vbz_backup(DaemonRuntimeState&, std::optional<std::string> const& destination,
    size_t most_bytes_in_archive = MOST_BYTES_IN_ARCHIVE);

struct BackupImportReceipt {
    std::string file_path;
    uint64_t imported_sessions = 0;
    uint64_t imported_tombstones = 0;
    std::string origin_device_id;
    std::string message; // the same for people
    uint64_t imported_focus_blocks = 0;
    uint64_t imported_document_artifacts = 0;
    uint64_t imported_work_actions = 0;
    uint64_t imported_chat_threads = 0;
    uint64_t imported_chat_messages = 0;
    uint64_t imported_kg_entities = 0;
    uint64_t imported_kg_relations = 0;
    uint64_t imported_document_chunks = 0;
    uint64_t imported_decisions = 0;
    uint64_t earlier_texts = 0; // documents of files that have changed since

    static records::RecordTable const& record();
};

// Brings a backup's records back into their vault, as another device's changes: a record that was changed or deleted
// here since stays so. Only the text that a file had before it was saved again comes back beside the present one, as a
// document of its own. One that was made on another computer needs the passphrase once; later ones of the same memory
// don't. An incomplete backup, as a wrong passphrase, changes nothing.
Result<BackupImportReceipt> import_vbz_backup(
    DaemonRuntimeState&, std::string_view path, std::optional<std::string_view> passphrase = {});
// Whether that backup needs it; the error tells why a file is no help.
Result<bool> needs_passphrase(DaemonRuntimeState&, std::string_view path);

} // namespace sync

} // namespace vembra::daemon
