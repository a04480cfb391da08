#pragma once

#include "base/hex.h"

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace vembra::formats {

constexpr std::array<uint8_t, 8> COMPOUND_FILE_SIGNATURE {0xd0, 0xcf, 0x11, 0xe0, 0xa1, 0xb1, 0x1a, 0xe1};
bool is_compound_file(ByteView);

// The container of old office files and Outlook messages: a small file system with chains of sectors. Our own reader,
// because what is left of a damaged file must still be readable and every chain in a hostile one has to end. The bytes
// must outlive it.
class CompoundFile {
public:
    struct Entry {
        std::string name;
        uint8_t type = 0; // 2 is a stream, 5 the root
        uint32_t start = 0;
        uint32_t size = 0;
    };

    static std::optional<CompoundFile> open(ByteView);

    std::vector<Entry> const& entries() const { return m_entries; }
    // Names match in either case. An empty stream counts as absent; at most 16 MiB are read.
    std::optional<Bytes> read_compound_stream(std::string_view name) const;
    std::optional<Bytes> read_compound_stream(Entry const&) const;

private:
    bool read_allocation_table();
    bool read_directory();
    void read_mini_streams();

    ByteView m_bytes;
    size_t m_sector_size = 512;
    size_t m_mini_sector_size = 64;
    uint32_t m_mini_stream_cutoff = 0;
    std::vector<uint32_t> m_table;
    std::vector<uint32_t> m_mini_table;
    std::vector<Entry> m_entries;
    Bytes m_mini_stream;
};

// The sectors that a table chains together from a first one, up to a length. A sector outside the data gives nothing;
// a chain that comes back to itself ends there.
std::optional<Bytes> read_sector_chain(ByteView data, size_t first_sector_offset, std::vector<uint32_t> const& table,
    size_t sector_size, uint32_t start, size_t max_length);

} // namespace vembra::formats
