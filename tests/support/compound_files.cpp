#include "support/compound_files.h"

#include "formats/compound_file.h"

namespace vembra::test {

namespace {
constexpr size_t SECTOR = 512;
constexpr uint32_t END_OF_CHAIN = 0xfffffffe, FREE = 0xffffffff;

std::string padded(std::string bytes)
{
    bytes.resize((bytes.size() + SECTOR - 1) / SECTOR * SECTOR);
    return bytes;
}

std::string entry(std::string_view name, char type, uint32_t start, size_t size)
{
    std::string bytes;
    for (char const c : name)
        (bytes += c) += '\0';
    bytes.resize(64);
    bytes += little_endian_bytes(2 * name.size() + 2, 2) + type;
    bytes.resize(116);
    return bytes + little_endian_bytes(start, 4) + little_endian_bytes(size, 4) + std::string(4, '\0');
}
} // namespace

std::string little_endian_bytes(uint64_t value, size_t width)
{
    std::string bytes;
    for (size_t i = 0; i < width; ++i)
        bytes += char(value >> 8 * i);
    return bytes;
}

// The streams come first, then the directory, then the table of all sectors.
Bytes make_compound_file(std::vector<std::pair<std::string, std::string>> const& streams)
{
    std::string data;
    std::string directory = entry("Root Entry", 5, END_OF_CHAIN, 0);
    std::string table;
    auto const add = [&](std::string const& content) {
        uint32_t const start = uint32_t(data.size() / SECTOR);
        data += padded(content);
        for (uint32_t next = start + 1; next <= data.size() / SECTOR; ++next)
            table += little_endian_bytes(next == data.size() / SECTOR ? END_OF_CHAIN : next, 4);
        return start;
    };
    for (auto const& [name, content] : streams)
        directory += entry(name, 2, add(content), content.size());
    uint32_t const directory_start = add(directory);
    uint32_t const table_start = uint32_t(data.size() / SECTOR);
    table = padded(table);

    std::string header(formats::COMPOUND_FILE_SIGNATURE.begin(), formats::COMPOUND_FILE_SIGNATURE.end());
    header.resize(30);
    header += little_endian_bytes(9, 2) + little_endian_bytes(6, 2);
    header.resize(48);
    header += little_endian_bytes(directory_start, 4) + std::string(8, '\0') + little_endian_bytes(END_OF_CHAIN, 4)
        + std::string(4, '\0') + little_endian_bytes(END_OF_CHAIN, 4) + std::string(4, '\0');
    for (uint32_t i = 0; i < 109; ++i)
        header += little_endian_bytes(i < table.size() / SECTOR ? table_start + i : FREE, 4);
    std::string const file = header + data + table;
    return Bytes(file.begin(), file.end());
}

} // namespace vembra::test
