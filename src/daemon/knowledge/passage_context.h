#pragma once

#include "base/result.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace vembra::records {
class RecordTable;
}
namespace vembra::storage {
class Storage;
}

namespace vembra::daemon {

// What stands at a place of a document, for the reader of an answer that cites it.
struct PassageByteContext {
    std::string artifact_id;
    std::string document_title;
    std::string file_path;
    uint64_t byte_start = 0; // as asked for
    uint64_t byte_end = 0;
    std::string exact_passage;
    std::string surrounding_context; // all passages that the place touches
    std::optional<uint64_t> page_number;

    static records::RecordTable const& record();
};

// From what is stored. A document whose text isn't stored is read again where that is quick.
Result<PassageByteContext> get_passage_by_byte_range(
    storage::Storage&, std::string_view artifact_id, uint64_t byte_start, uint64_t byte_end);

} // namespace vembra::daemon
