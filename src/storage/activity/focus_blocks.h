#pragma once

#include "records/activity.h"
#include "storage/storage.h"

namespace vembra::storage {

using records::FocusBlock;

// Stores blocks as this device built them, or as another one did at `hlc_timestamp`, and lets their sessions name them.
Result<void> save_focus_blocks(
    Storage&, std::vector<FocusBlock>, std::string_view origin_device_id, std::string_view hlc_timestamp = {});

Result<std::optional<FocusBlock>> get_focus_block(Connection&, ColumnCipher const&, std::string_view id);

// The blocks of a time that answer a question, best first. Without a start, only those that have a word of it.
Result<std::vector<FocusBlock>> load_focus_blocks(Connection&, ColumnCipher const&, std::string_view question,
    std::optional<int64_t> start_ms, std::optional<int64_t> end_ms, size_t wanted);
std::vector<std::string> focus_question_words(std::string_view lower_question);

// Those that start or end at a time or later, the newest first. They tell whether they are embedded.
Result<std::vector<FocusBlock>> list_focus_blocks_since(Storage&, VaultId const&, int64_t since_ms);

} // namespace vembra::storage
