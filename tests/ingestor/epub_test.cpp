#include "ingestor/extractors/writing/epub.h"
#include "support/sections.h"
#include "support/zip_files.h"

#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::ingestor;
using extractors::extract_epub;

TEST(Epub, chapters_come_in_the_order_of_reading)
{
    std::string const package =
        "<opf:package><metadata><dc:title>The Sea</dc:title><dc:creator>Ann</dc:creator>"
        "<dc:creator>Bo</dc:creator></metadata><manifest>"
        "<opf:item id='a' href='text/one%20more.xhtml' media-type='application/xhtml+xml'/>"
        "<item id='b' href='two&amp;.html'/><item id='c' href='cover.png'/><item id='d' href='gone.htm'/>"
        "</manifest><spine><itemref idref='c'/><itemref idref='b'/><itemref idref='d'/>"
        "<itemref idref='a'/></spine></opf:package>";
    auto const book = extract_epub(test::make_zip({
        {"META-INF/container.xml", "<container><rootfile full-path='OPS/book.opf'/></container>"},
        {"OPS/book.opf", package},
        {"OPS/text/one more.xhtml", "<title>one.xhtml</title><p>Waves.</p><aside>A note.</aside>"},
        {"OPS/two&.html", "<h1>Harbour</h1><p>Boats.</p>"},
    }));
    EXPECT_EQ(book.value(),
        (Sections {
            {"Book Metadata", "Title: The Sea\nAuthor: Ann, Bo"},
            {"Harbour", "# Harbour\nBoats."},
            {"Chapter 3", "Waves.\nA note."},
        }));
    EXPECT_EQ(book->titles, std::vector<std::string> {"The Sea"});
}

TEST(Epub, without_an_order_all_pages_come_by_name)
{
    EXPECT_EQ(extract_epub(test::make_zip({{"b.html", "two"}, {"a.XHTML", "one"}, {"c.txt", "no"}})).value(),
        (Sections {{"Chapter 1", "one"}, {"Chapter 2", "two"}}));
    EXPECT_TRUE(extract_epub(bytes_of("no book")).error().message.starts_with("Invalid EPUB ZIP archive: "));
}

TEST(Epub, a_damaged_chapter_leaves_the_others)
{
    Bytes book = test::make_zip({{"a.html", "one one one"}, {"b.html", "two"}});
    size_t const first = text_of(book).find("a.html") + 6;
    for (size_t i = first; i < first + 5; ++i)
        book[i] ^= 0x55;
    auto const document = extract_epub(book);
    EXPECT_EQ(document.value(), (Sections {{"Chapter 2", "two"}}));
    EXPECT_EQ(document->warnings.size(), 1u);
}
