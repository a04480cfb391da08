#pragma once

#include "base/hex.h"
#include "base/result.h"

#include <cstdint>
#include <filesystem>
#include <string>
#include <string_view>

namespace vembra::ingestor {

// Files up to this size are read whole; of larger ones only the start is looked at.
inline constexpr uint64_t LARGE_FILE_BYTES = 52'428'800;
inline constexpr size_t LARGE_FILE_SAMPLE_BYTES = 4'194'304;

struct DocumentFile {
    Bytes content; // the whole file, or the sample of a large one
    uint64_t size = 0;
    std::string blake3; // of the whole file, always

    // Which state of which file this is, as far as the file system tells. It knows no time between two ticks of its
    // clock, so a file that was written just before it was read may have changed since without a trace.
    struct Version {
        uint64_t device = 0;
        uint64_t number = 0;
        uint64_t size = 0;
        int64_t changed_at_ns = 0;
        bool operator==(Version const&) const = default;
    };
    Version version;
    bool was_just_written = false;

    bool is_large() const { return size > LARGE_FILE_BYTES; }
};

// What a document is stored under that says this.
std::string document_id(std::string_view blake3);

// `name` is what errors call the file.
Result<DocumentFile> read_document_file(std::filesystem::path const&, std::string_view name);

// Whether a file is there that says something else now.
bool has_changed(std::filesystem::path const&, DocumentFile const& as_read);

} // namespace vembra::ingestor
