#include "daemon/knowledge/passage_context.h"

#include "storage/documents/documents.h"
#include "support/documents.h"
#include "support/temporary_storage.h"

#include <fstream>
#include <gtest/gtest.h>

namespace vembra::daemon {

struct PassageCase {
    uint64_t start;
    uint64_t end;
    std::string passage;
    std::string context;
    std::optional<uint64_t> page;
};

TEST(PassageContext, shows_what_a_citation_points_at)
{
    test::TemporaryStorage storage;
    auto first = test::chunk("doc_1", 0, "Rosé wine.");
    first.byte_end = 11;
    first.page_number = 1;
    auto second = test::chunk("doc_1", 1, "Red roses.");
    second.byte_start = 11;
    second.byte_end = 21;
    second.page_number = 2;
    ASSERT_TRUE(storage::save_document(*storage, test::artifact("doc_1"), {first, second}));

    PassageCase const cases[] = {
        {0, 5, "Rosé", "Rosé wine.", 1}, {4, 5, "é", "Rosé wine.", 1}, // begins within a character
        {11, 14, "Red", "Rosé wine.\n\nRed roses.", 2}, // the first byte of a passage
        {6, 14, "wine.", "Rosé wine.\n\nRed roses.", 1},
        {2, 2, "Rosé wine.", "Rosé wine.", 1}, // nothing means all of it
        {90, 95, "Red roses.", "Red roses.", 2}, // the nearest one
    };
    for (auto const& [start, end, passage, context, page] : cases) {
        auto const found = get_passage_by_byte_range(*storage, "doc_1", start, end).value();
        EXPECT_EQ(found.exact_passage, passage) << start;
        EXPECT_EQ(found.surrounding_context, context) << start;
        EXPECT_EQ(found.page_number, page) << start;
    }
    EXPECT_EQ(get_passage_by_byte_range(*storage, "doc_2", 0, 1).error().message,
        "No document artifact found with id 'doc_2'");
}

TEST(PassageContext, reads_the_file_of_a_document_that_has_no_stored_text)
{
    test::TemporaryStorage storage;
    auto document = test::artifact("doc_1");
    document.file_path_or_url = storage.home() / "notes.txt";
    ASSERT_TRUE(storage::save_document(*storage, document, {}));
    EXPECT_EQ(get_passage_by_byte_range(*storage, "doc_1", 6, 99)->exact_passage, "");
    std::ofstream(document.file_path_or_url) << "Water the roses. Password: kingfisher7";
    EXPECT_EQ(get_passage_by_byte_range(*storage, "doc_1", 6, 16)->exact_passage, "the roses.");
    EXPECT_EQ(
        get_passage_by_byte_range(*storage, "doc_1", 17, 99)->exact_passage.find("kingfisher7"), std::string::npos);
}

} // namespace vembra::daemon
