#pragma once

#include "storage/vaults/column_ciphers.h"

#include <stop_token>

namespace vembra::storage {

inline constexpr char const* FULL_TEXT_TABLES[] = {
    "session_fts", "document_chunks_fts", "document_chunks_fts_v2", "meeting_utterances_fts", "meeting_notes_fts"};

// The full-text tables of sessions and passages belong to their rows by number only. Where any such table is empty and
// rows are there, it is filled from them. A text that can't be opened isn't found by its words until it is saved again.
Result<void> fill_full_text(Storage&, VaultId const&);

// Deleted words stay in an index until it is merged. This merges all of a vault's, a little at a time, so that others
// can write in between.
Result<void> merge_full_text(Storage&, VaultId const&);

// Merges what was written since the last call, in steps that keep nobody waiting. From the first call on, writes leave
// that to it.
Result<void> merge_new_full_text(Storage&, std::stop_token const&);

// Makes the file as small as what it holds and leaves nothing deleted in it or in its log. That may give rows other
// numbers. Then their full text goes too, and this gives true.
Result<bool> compact_database(Connection&);

} // namespace vembra::storage
