#pragma once

#include "base/secret_bytes.h"
#include "storage/databases/full_text.h"
#include "storage/erasure/forgetting.h"
#include "storage/vaults/column_cipher.h"

#include <functional>

namespace vembra::records {
class RecordTable;
struct ActivitySession;
struct DocumentArtifact;
} // namespace vembra::records
namespace vembra::rules {
struct PublishedPrivacyRule;
}

// What a user has the right to see gone. Those that take a connection work inside their caller's transaction, and
// wipe_traces() goes behind it.
namespace vembra::storage {

// Erased words and vectors stay for a while in the vault's full-text and vector indexes and in its log. This takes them
// out; what fails is logged.
void wipe_traces(Storage&, VaultId const&);

struct GdprPurgeRequest {
    VaultId vault;
    std::optional<int64_t> since_ms; // only what is of this time or later
    std::optional<int64_t> until_ms; // and before this one, but all that went on then
    std::optional<std::string> project; // only what belongs to it
    Deletion deletion;
    ColumnCipher const* cipher = nullptr; // without it what names a project only in sealed text stays
    SecretBytes const& audit_key;
};

struct GdprPurgeReceipt {
    std::string vault_id;
    uint64_t purged_sessions = 0;
    uint64_t purged_focus_blocks = 0;
    uint64_t purged_embeddings = 0;
    uint64_t tombstones_emitted = 0; // of sessions and focus blocks, or of the whole vault
    bool crypto_shredded = false;
    std::optional<uint64_t> new_key_generation;
    uint64_t elapsed_ms = 0;
    std::string audit_entry_hash = std::string(64, '0');

    static records::RecordTable const& record();
};

// All of a vault that is of this time and belongs to this project. A legal hold forbids it. The names of a project are
// sealed, so that a locked vault can only be purged whole or by time. Of a time that has an end, only documents that
// were opened then for the first and last time go.
Result<GdprPurgeReceipt> gdpr_purge(Storage&, VaultId const&, std::optional<int64_t> since_ms, std::string_view project,
    std::string_view reason, std::optional<int64_t> until_ms = std::nullopt);
Result<ErasurePreview> preview_purge(Storage&, VaultId const&, std::optional<int64_t> since_ms,
    std::string_view project, std::optional<int64_t> until_ms);

Result<GdprPurgeReceipt> gdpr_cascading_purge(Connection&, GdprPurgeRequest const&, ErasurePreview* told = nullptr);
// The projects that were met in a time only, and that nothing belongs to any more.
Result<void> erase_projects_without_work(
    Connection&, std::string_view vault, std::optional<int64_t> since_ms, std::optional<int64_t> until_ms);
// Those whose sealed texts name the project, in one of these spellings.
Result<void> purge_project_facts_and_procedures(Connection&, Erasure&, ColumnCipher const&,
    std::vector<std::string> const& spellings, std::optional<int64_t> since_ms = std::nullopt);

// One record, with the answers that quote it. Whether it was there.
Result<bool> forget_record(Storage&, VaultId const&, RecordKind, std::string_view id);
// One meeting with all that was said, decided and promised in it. With a preview nothing is erased.
Result<void> forget_meeting(Storage&, VaultId const&, std::string_view meeting_id, ErasurePreview* preview = nullptr);

// Erases all of a vault and destroys its key, so that neither backups of it nor the sealed texts in old copies of its
// file can be read again. A legal hold forbids it, and so does another vault that needs the same key.
Result<GdprPurgeReceipt> crypto_shred(Storage&, VaultId const&);
Result<std::optional<int64_t>> last_crypto_shred_ms(Connection&); // of the database's vaults, on any device

// What should never have been noted.
struct Unwanted {
    std::string reason;
    std::function<bool(records::ActivitySession const&)> is_session;
    std::function<bool(records::DocumentArtifact const&)> is_document;
    std::function<bool(std::string const&)> is_folder; // that somebody works in
    std::function<bool(std::string const&)> is_file_name;
    std::function<bool(std::optional<std::string> const&)> is_name; // of a project or a branch
    std::optional<std::string> place = {}; // a file or folder with all that lies in it
    int64_t since_ms = 0; // what was left before isn't looked at
};
Unwanted unwanted_by(rules::PublishedPrivacyRule const&);
// Of a page, by the addresses that it was noted under, and not of earlier visits.
Unwanted unwanted_since(std::vector<std::string> const& addresses, int64_t since_ms);

// Erases it in every vault that no legal hold protects, and gives the number of sessions. Vaults that are done stay so
// when a later one fails.
Result<uint64_t> purge_unwanted(Storage&, Unwanted const&);
Result<ErasurePreview> preview_privacy_rule(Storage&, rules::PublishedPrivacyRule const&); // erases nothing

} // namespace vembra::storage
