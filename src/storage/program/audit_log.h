#pragma once

#include "base/result.h"
#include "base/secret_bytes.h"
#include "records/vault_id.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace vembra::records {
class RecordTable;
}

namespace vembra::storage {
class Connection;
class Storage;
} // namespace vembra::storage

// What was released, changed or protected, and when. The entries of a vault form a chain: each carries a keyed hash of
// itself and of the one before it, so that a changed, removed or reordered entry shows.
namespace vembra::storage {

struct AuditEntry {
    int64_t seq = 0; // 1, 2, 3 … for each vault
    int64_t timestamp_ms = 0;
    std::string vault_id;
    std::string event_type; // "DATA_EXPORTED"
    std::string summary;
    std::string prev_hash;
    std::string entry_hash;

    static records::RecordTable const& record();
};

// For writers that hold no connection.
Result<AuditEntry> append_audit_event(Storage&, VaultId const&, std::string_view event_type, std::string_view summary);
// The same for what is done or refused in any case: a failure is only logged.
void note_audit_event(Storage&, VaultId const&, std::string_view event_type, std::string_view summary);

// For writers that hold the vault's connection. The key comes from Storage::audit_key() and must be asked for before.
Result<AuditEntry> append_audit_entry(Connection&, SecretBytes const& key, VaultId const&, std::string_view event_type,
    std::string_view summary, int64_t now_ms);

// The first entry of a vault that has none.
Result<void> ensure_vault_audit_genesis(Storage&, VaultId const&);

struct AuditChainVerification {
    bool valid = true;
    uint64_t checked_entries = 0; // up to the first that is wrong
    std::string head_hash; // of the last good entry
    std::optional<int64_t> broken_at_seq;
    int64_t verified_at_ms = 0;

    static records::RecordTable const& record();
};

Result<std::vector<AuditEntry>> read_audit_chain(Connection&, VaultId const&); // oldest first
Result<std::vector<AuditEntry>> list_audit_log(Connection&, VaultId const&, size_t limit); // newest first, at most 200
AuditChainVerification verify_audit_chain(SecretBytes const& key, std::vector<AuditEntry> const& chain);
std::string compute_audit_entry_hash(SecretBytes const& key, AuditEntry const&); // over all but its entry_hash

// The vaults that a database file has entries of.
Result<void> collect_audit_vault_ids(Connection&, std::vector<VaultId>&);

// Gives a chain of an early version, whose hashes anybody could make, its keyed ones. One that isn't whole stays.
Result<void> key_unkeyed_audit_chain(Connection&, SecretBytes const& key, VaultId const&);

// Takes what people asked and the names of their documents and projects out of the summaries written from `from_ms`
// until `until_ms`, and chains the vault's entries anew. Gives the number of changed summaries. With texts to look for
// only those count that hold one of them.
Result<size_t> scrub_audit_log_queries(Connection&, SecretBytes const& key, VaultId const&,
    std::optional<int64_t> from_ms = {}, std::optional<int64_t> until_ms = {},
    std::vector<std::string> const& looked_for = {});

// Questions tell of the documents that their answers showed. The log has a mark in place of each one's identifier and
// of its place: an edited file is another document, and a moved one lies elsewhere.
std::string marks_of_shown(std::vector<std::string> const& identifiers_and_places); // "documents=3fa9c01b22aa,…"

// Takes from the log what tells of things that are gone: what names one, and questions whose answers showed one.
// Questions of earlier versions don't tell what was shown, and all go.
struct LoggedThing {
    std::string name;
    std::vector<std::string> identifiers_and_places = {};
};
Result<size_t> scrub_things_from_audit_log(
    Connection&, SecretBytes const& key, VaultId const&, std::vector<LoggedThing> const&);

} // namespace vembra::storage
