#pragma once

#include "formats/pdf/object.h"

#include <functional>
#include <string>
#include <string_view>
#include <vector>

namespace vembra::formats::pdf {

// Where an object stands: at an offset of the file, or as one of several in a stream.
struct Location {
    enum class Kind : uint8_t { Nowhere, InFile, InStream };
    Kind kind = Kind::Nowhere;
    uint32_t place = 0; // the offset, or the number of the stream
};

struct CrossReferences {
    std::vector<Location> locations; // by object number
    std::vector<Object> trailers; // newest first
    std::vector<int> object_streams; // those seen by find_objects()
    int catalog = 0; // one seen by find_objects()

    // Keeps what is there already, for newer tables are read first.
    void add(size_t number, Location);
};

// The number and generation before "obj", or nothing. `at` moves behind it.
std::optional<ObjectId> read_object_header(std::string_view file, size_t& at);
// The bytes of a stream whose dictionary ends at `at`; nothing when none begins there. A wrong length is corrected.
std::optional<std::string_view> stream_bytes(std::string_view file, size_t at, std::optional<int64_t> length);

// What the file's own tables say. `unfold` gives the content of a stream object from its dictionary and its bytes.
using Unfold = std::function<std::string(Object const& dictionary, std::string_view bytes)>;
CrossReferences read_cross_references(std::string_view file, Source const&, Unfold const& unfold);

// What is found by looking through the whole file, for one whose tables are damaged.
CrossReferences find_objects(std::string_view file, Source const&);

} // namespace vembra::formats::pdf
