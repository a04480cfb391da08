#include "formats/compound_file.h"

#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::formats;

namespace {

void put(Bytes& bytes, size_t at, uint32_t value, size_t width = 4)
{
    for (size_t i = 0; i < width; ++i)
        bytes[at + i] = uint8_t(value >> 8 * i);
}

void put_entry(Bytes& bytes, size_t at, std::string_view name, uint8_t type, uint32_t start, uint32_t size)
{
    for (size_t i = 0; i < name.size(); ++i)
        bytes[at + 2 * i] = uint8_t(name[i]);
    put(bytes, at + 64, uint32_t(name.size() + 1) * 2, 2);
    bytes[at + 66] = type;
    put(bytes, at + 116, start);
    put(bytes, at + 120, size);
}

constexpr uint32_t END = 0xfffffffe;

// Sectors: 0 table, 1 directory, 2 and 3 a stream of 600 bytes, 4 the mini stream, 5 the mini table.
Bytes compound_file()
{
    Bytes file(7 * 512);
    std::copy(COMPOUND_FILE_SIGNATURE.begin(), COMPOUND_FILE_SIGNATURE.end(), file.begin());
    put(file, 30, 9, 2);
    put(file, 32, 6, 2);
    put(file, 48, 1); // directory
    put(file, 56, 512); // shorter streams are mini streams
    put(file, 60, 5);
    put(file, 64, 1);
    put(file, 68, END);
    for (size_t i = 0; i < 109; ++i)
        put(file, 76 + 4 * i, i == 0 ? 0 : 0xffffffff);
    uint32_t const table[] = {0xfffffffd, END, 3, END, END, END};
    for (size_t i = 0; i < 6; ++i)
        put(file, 512 + 4 * i, table[i]);
    put_entry(file, 1024, "Root Entry", 5, 4, 128);
    put_entry(file, 1024 + 128, "WordDocument", 2, 2, 600);
    put_entry(file, 1024 + 256, "small", 2, 0, 70);
    std::fill_n(file.begin() + 1536, 1024, 'w');
    std::fill_n(file.begin() + 2560, 128, 's');
    put(file, 3072, 1);
    put(file, 3076, END);
    return file;
}

} // namespace

TEST(CompoundFile, reads_long_and_short_streams_by_name)
{
    Bytes const bytes = compound_file();
    auto const file = CompoundFile::open(bytes);
    ASSERT_TRUE(file);
    EXPECT_EQ(file->entries().size(), 3u);
    EXPECT_EQ(file->read_compound_stream("worddocument"), Bytes(600, 'w'));
    EXPECT_EQ(file->read_compound_stream("SMALL"), Bytes(70, 's'));
    EXPECT_FALSE(file->read_compound_stream("Root Entry"));
}

TEST(CompoundFile, every_chain_ends)
{
    Bytes bytes = compound_file();
    put(bytes, 512 + 4 * 3, 2); // sector 3 goes back to sector 2
    put(bytes, 1024 + 128 + 120, 40'000'000);
    EXPECT_EQ(CompoundFile::open(bytes)->read_compound_stream("WordDocument"), Bytes(1024, 'w'));

    put(bytes, 512 + 4 * 3, 1'000); // outside the file
    EXPECT_FALSE(CompoundFile::open(bytes)->read_compound_stream("WordDocument"));

    for (size_t i = 0; i < 109; ++i)
        put(bytes, 76 + 4 * i, 0); // the table's sector named again and again
    EXPECT_TRUE(CompoundFile::open(bytes));
}

TEST(CompoundFile, refuses_other_files)
{
    Bytes bytes = compound_file();
    EXPECT_FALSE(CompoundFile::open(ByteView(bytes).first(511)));
    put(bytes, 30, 10, 2);
    EXPECT_FALSE(CompoundFile::open(bytes));
}
