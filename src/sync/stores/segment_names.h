#pragma once

#include "sync/stores/provider.h"

// How a computer names its files in a store: "seg_018bcfe56800_0002_a1b2c3d4__b0000000f_5e0c1f2a.vbz" holds its 15th
// batch of changes, "snap_018bcfe56800_0002_a1b2c3d4.vbz" all that it told until then.
namespace vembra::sync {

// What lies beside a computer's segments: the key that they are sealed with, under the user's passphrase, and its name.
inline constexpr std::string_view KEY_FILE = "memory.vbzkey";
inline constexpr std::string_view NAME_FILE = "computer.name";

struct SegmentFileName {
    std::string hlc; // "018bcfe56800:0002:a1b2c3d4"
    bool is_snapshot = false;
    std::optional<uint64_t> batch_number;
};

// Nothing for any other name. The copies that the client of a cloud makes when it can't join two versions end like a
// segment, but aren't any.
std::optional<SegmentFileName> classify_segment_file_name(std::string_view);

// Names that classify_segment_file_name() takes back, whatever node the stamp has. An error when it is no stamp.
Result<std::string> new_segment_file_name(std::string_view hlc, uint64_t batch_number);
Result<std::string> snapshot_file_name(std::string_view hlc);

// What a store lists, if it is a segment.
std::optional<RemoteSegment> build_remote_segment(
    std::string_view file_name, std::string_view device_id, uint64_t size, std::optional<std::string> remote_id = {});
void sort_segments(std::vector<RemoteSegment>&); // in the order that SyncProvider::list_segments() promises

// Only a plain name may become a part of a path or an address.
Result<void> check_file_name(std::string_view);
// The folder of a vault or of a computer: "org_acme" for "org:acme".
std::string sanitize_path_segment(std::string_view identifier);

} // namespace vembra::sync
