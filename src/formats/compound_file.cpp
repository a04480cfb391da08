#include "formats/compound_file.h"

#include "base/text.h"
#include "formats/byte_order.h"
#include "formats/encodings.h"

#include <algorithm>
#include <set>

namespace vembra::formats {

namespace {

constexpr uint32_t LAST_SECTOR = 0xfffffffb; // greater numbers are marks: free, end of chain, table
constexpr uint32_t END_OF_CHAIN = 0xfffffffe;
constexpr size_t HEADER_TABLE_SECTORS = 109;
constexpr size_t MAX_TABLE_LIST_SECTORS = 64;
constexpr size_t MAX_DIRECTORY_BYTES = 131'072;
constexpr size_t DIRECTORY_ENTRY_BYTES = 128;
constexpr size_t MAX_MINI_TABLE_SECTORS = 256;
constexpr size_t MAX_STREAM_BYTES = 16'777'216;

bool is_sector(uint32_t number)
{
    return number <= LAST_SECTOR;
}

void append_numbers(std::vector<uint32_t>& list, ByteView bytes)
{
    for (size_t at = 0; at + 4 <= bytes.size(); at += 4)
        list.push_back(little_endian(bytes, at, 4));
}

// Sector 0 lies behind the header, which takes the place of one sector.
std::optional<ByteView> sector(ByteView data, size_t first_sector_offset, size_t size, uint32_t number)
{
    uint64_t const at = first_sector_offset + uint64_t(number) * size;
    if (at + size > data.size())
        return std::nullopt;
    return data.subspan(at, size);
}

CompoundFile::Entry directory_entry(ByteView bytes)
{
    size_t const name_bytes = std::min<size_t>(little_endian(bytes, 64, 2), 64);
    CompoundFile::Entry entry;
    if (name_bytes >= 2)
        entry.name = decode(bytes.first((name_bytes - 2) / 2 * 2), *encoding_named("utf-16le")).text;
    entry.type = bytes[66];
    entry.start = little_endian(bytes, 116, 4);
    entry.size = little_endian(bytes, 120, 4);
    return entry;
}

} // namespace

bool is_compound_file(ByteView bytes)
{
    return bytes.size() >= COMPOUND_FILE_SIGNATURE.size()
        && std::equal(COMPOUND_FILE_SIGNATURE.begin(), COMPOUND_FILE_SIGNATURE.end(), bytes.begin());
}

std::optional<CompoundFile> CompoundFile::open(ByteView bytes)
{
    if (bytes.size() < 512 || !is_compound_file(bytes))
        return std::nullopt;
    uint32_t const shift = little_endian(bytes, 30, 2);
    if (shift != 9 && shift != 12)
        return std::nullopt;
    uint32_t const mini_shift = little_endian(bytes, 32, 2);
    CompoundFile file;
    file.m_bytes = bytes;
    file.m_sector_size = size_t(1) << shift;
    file.m_mini_sector_size = size_t(1) << (mini_shift < 6 ? 5 : std::min<uint32_t>(mini_shift, 8));
    file.m_mini_stream_cutoff = little_endian(bytes, 56, 4);
    if (!file.read_allocation_table() || !file.read_directory())
        return std::nullopt;
    file.read_mini_streams();
    return file;
}

bool CompoundFile::read_allocation_table()
{
    std::vector<uint32_t> table_sectors;
    append_numbers(table_sectors, m_bytes.subspan(76, HEADER_TABLE_SECTORS * 4));
    std::set<uint32_t> visited;
    for (uint32_t next = little_endian(m_bytes, 68, 4); is_sector(next);) {
        if (visited.size() == MAX_TABLE_LIST_SECTORS || !visited.insert(next).second)
            break;
        auto const list = sector(m_bytes, m_sector_size, m_sector_size, next);
        if (!list)
            return false;
        append_numbers(table_sectors, list->first(m_sector_size - 4));
        next = little_endian(*list, m_sector_size - 4, 4);
    }
    std::erase_if(table_sectors, [](uint32_t number) { return !is_sector(number); });
    if (table_sectors.empty())
        return false;

    // A list that names one sector again and again would grow the table far beyond the file.
    size_t const sectors_in_file = m_bytes.size() / m_sector_size;
    for (uint32_t number : table_sectors) {
        if (m_table.size() >= sectors_in_file)
            break;
        if (auto const part = sector(m_bytes, m_sector_size, m_sector_size, number))
            append_numbers(m_table, *part);
    }
    return true;
}

bool CompoundFile::read_directory()
{
    auto const directory = read_sector_chain(
        m_bytes, m_sector_size, m_table, m_sector_size, little_endian(m_bytes, 48, 4), MAX_DIRECTORY_BYTES);
    if (!directory)
        return false;
    ByteView const bytes = *directory;
    for (size_t at = 0; at + DIRECTORY_ENTRY_BYTES <= bytes.size(); at += DIRECTORY_ENTRY_BYTES) {
        if (Entry entry = directory_entry(bytes.subspan(at, DIRECTORY_ENTRY_BYTES)); entry.type != 0)
            m_entries.push_back(std::move(entry));
    }
    return !m_entries.empty();
}

// Short streams share one long stream, the root's, and have a table of their own.
void CompoundFile::read_mini_streams()
{
    size_t const table_sectors = std::min<size_t>(little_endian(m_bytes, 64, 4), MAX_MINI_TABLE_SECTORS);
    if (table_sectors > 0) {
        auto const table = read_sector_chain(m_bytes, m_sector_size, m_table, m_sector_size,
            little_endian(m_bytes, 60, 4), table_sectors * m_sector_size);
        if (table)
            append_numbers(m_mini_table, *table);
    }
    auto const root =
        std::find_if(m_entries.begin(), m_entries.end(), [](Entry const& entry) { return entry.type == 5; });
    if (root == m_entries.end() || root->size == 0)
        return;
    m_mini_stream = read_sector_chain(
        m_bytes, m_sector_size, m_table, m_sector_size, root->start, std::min<size_t>(root->size, MAX_STREAM_BYTES))
                        .value_or(Bytes());
}

std::optional<Bytes> CompoundFile::read_compound_stream(std::string_view name) const
{
    for (Entry const& entry : m_entries) {
        if (entry.type == 2 && text::equals_ignoring_ascii_case(entry.name, name))
            return read_compound_stream(entry);
    }
    return std::nullopt;
}

std::optional<Bytes> CompoundFile::read_compound_stream(Entry const& entry) const
{
    if (entry.size == 0)
        return std::nullopt;
    size_t const length = std::min<size_t>(entry.size, MAX_STREAM_BYTES);
    if (entry.size < m_mini_stream_cutoff && !m_mini_stream.empty())
        return read_sector_chain(m_mini_stream, 0, m_mini_table, m_mini_sector_size, entry.start, length);
    return read_sector_chain(m_bytes, m_sector_size, m_table, m_sector_size, entry.start, length);
}

std::optional<Bytes> read_sector_chain(ByteView data, size_t first_sector_offset, std::vector<uint32_t> const& table,
    size_t sector_size, uint32_t start, size_t max_length)
{
    if (!is_sector(start))
        return std::nullopt;
    Bytes result;
    std::vector<bool> visited(data.size() / sector_size + 1);
    for (uint32_t number = start; is_sector(number) && result.size() < max_length;) {
        auto const found = sector(data, first_sector_offset, sector_size, number);
        if (!found)
            return std::nullopt;
        if (visited[number])
            break;
        visited[number] = true;
        ByteView const part = found->first(std::min(max_length - result.size(), sector_size));
        result.insert(result.end(), part.begin(), part.end());
        number = number < table.size() ? table[number] : END_OF_CHAIN;
    }
    return result;
}

} // namespace vembra::formats
