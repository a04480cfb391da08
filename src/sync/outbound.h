#pragma once

#include "base/result.h"
#include "records/segment_payload.h"
#include "records/vault_id.h"
#include "storage/databases/record_rows.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace vembra::storage {
class Storage;
}

// What was written on this computer and no other one has been told yet.
namespace vembra::sync {

// How far the changes of one kind of record have been read.
struct ReadPosition {
    std::string_view kind; // the table's name
    storage::ChangeCursor last;
};

struct OutboundChanges {
    records::VbzPayload payload;
    std::vector<ReadPosition> positions; // of the kinds that have moved on
    size_t session_count = 0;
    size_t records = 0;
    bool is_last = true; // nothing more to read
};

inline constexpr size_t MOST_BYTES_IN_SEGMENT = 4 * 1024 * 1024; // of records, about

// The next changes, as many as go into one file. What other computers have written is theirs to send, once they were
// heard from.
Result<OutboundChanges> read_outbound_changes(
    storage::Storage&, VaultId const&, std::string_view device_id, size_t most_bytes = MOST_BYTES_IN_SEGMENT);

// Whoever has a team's key may write into its files what he likes. Of another member's this leaves what members give to
// one another: notes, documents, and their deletion.
void leave_what_teams_get(records::VbzPayload&);

Result<void> note_as_sent(storage::Storage&, VaultId const&, std::vector<ReadPosition> const&);
// What was written since a stamp, and with it, is read again.
Result<void> read_again_from(storage::Storage&, VaultId const&, std::string_view stamp);

} // namespace vembra::sync
