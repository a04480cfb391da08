#include "formats/zip.h"
#include "support/zip_files.h"

#include <algorithm>
#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::formats;
using vembra::test::make_zip;

namespace {

// Rewrites the uncompressed sizes that the headers declare.
void declare_size(Bytes& archive, uint32_t size)
{
    for (auto [signature, offset] : {std::pair {"PK\3\4", 22}, std::pair {"PK\1\2", 24}}) {
        for (auto header = archive.begin();
             (header = std::search(header, archive.end(), signature, signature + 4)) != archive.end(); ++header) {
            for (int i = 0; i < 4; ++i)
                header[offset + i] = uint8_t(size >> 8 * i);
        }
    }
}

std::string error_of(Result<Bytes> const& result)
{
    return result ? "" : result.error().message;
}

} // namespace

TEST(Zip, reads_entries_and_names_what_is_missing)
{
    Bytes const bytes = make_zip({{"b.txt", "hello"}, {"word/a.xml", ""}});
    auto zip = ZipArchive::open(bytes).value();
    EXPECT_EQ(text_of(zip.read_zip_entry("b.txt").value()), "hello");
    EXPECT_EQ(zip.read_zip_entry("word/a.xml").value(), Bytes());
    EXPECT_EQ(zip.names_like("word/", ".xml"), std::vector<std::string> {"word/a.xml"});
    auto const missing = zip.read_zip_entry("c");
    EXPECT_EQ(missing.error().code, ErrorCode::NotFound);
    EXPECT_TRUE(missing.error().message.starts_with("Missing 'c' inside ZIP archive: "));
    EXPECT_EQ(
        error_of(zip.read_zip_entry("b.txt", 4)), "ZIP entry 'b.txt' declared size (5 bytes) exceeds limit (4 bytes)");
    EXPECT_FALSE(ZipArchive::open(bytes_of("no archive")));
}

// Presentations hold thousands of pictures, and forms are hundreds of empty rows.
TEST(Zip, judges_an_archive_by_what_is_read_from_it)
{
    std::vector<std::pair<std::string, std::string>> entries = {{"dense", std::string(1'000'000, 'x')}};
    for (int i = 0; i < 2'000; ++i)
        entries.emplace_back(std::to_string(i), "");
    Bytes const bytes = make_zip(entries);
    auto zip = ZipArchive::open(bytes).value();
    EXPECT_EQ(zip.read_zip_entry("dense").value().size(), 1'000'000u);
    EXPECT_EQ(zip.read_beginning_of_zip_entry("dense", 10).value(), Bytes(10, 'x'));
}

TEST(Zip, a_small_file_does_not_fill_the_memory)
{
    Bytes bytes = make_zip({{"a", std::string(1'000'000, 'x')}});
    auto zip = ZipArchive::open(bytes).value();
    EXPECT_EQ(error_of(zip.read_zip_entry("a", 10'000)),
        "ZIP entry 'a' declared size (1000000 bytes) exceeds limit (10000 bytes)");
    declare_size(bytes, 1'000);
    EXPECT_EQ(error_of(ZipArchive::open(bytes).value().read_zip_entry("a", 10'000)),
        "ZIP entry 'a' actual uncompressed size exceeded 10000 bytes");
}

TEST(Zip, reads_of_one_archive_share_a_budget)
{
    Bytes const bytes = make_zip({{"a", "12345"}, {"b", "67890"}});
    auto zip = ZipArchive::open(bytes).value();
    ZipReadBudget budget {.limit = 8};
    EXPECT_TRUE(zip.read_zip_entry_within_budget("a", budget));
    EXPECT_EQ(error_of(zip.read_zip_entry_within_budget("b", budget)),
        "ZIP entry 'b' declared size (5 bytes) exceeds limit (3 bytes)");
    EXPECT_EQ(budget.used, 5u);
    budget.used = 8;
    EXPECT_EQ(error_of(zip.read_zip_entry_within_budget("none", budget)),
        "ZIP cumulative uncompressed budget exhausted before reading 'none'");
}

TEST(Zip, references_are_resolved_from_their_entry)
{
    EXPECT_EQ(resolve_zip_entry_path("OEBPS/content.opf", "chapter1.xhtml#p3"), "OEBPS/chapter1.xhtml");
    EXPECT_EQ(resolve_zip_entry_path("OEBPS/text/c.xhtml", "../images/./a.png"), "OEBPS/images/a.png");
    EXPECT_EQ(resolve_zip_entry_path("a/b.html", "../../../etc/passwd"), "etc/passwd");
    EXPECT_EQ(resolve_zip_entry_path("a/b.html", "/OEBPS/x.html"), "OEBPS/x.html");
    EXPECT_EQ(resolve_zip_entry_path("content.opf", "toc.ncx"), "toc.ncx");
}
