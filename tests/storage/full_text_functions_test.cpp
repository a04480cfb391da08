#include "base/text.h"
#include "storage/search/nearest_word.h"
#include "support/temporary_storage.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <random>

using namespace vembra;
using namespace vembra::storage;

// Both take short cuts past most of the index, and must find what a look at all of it finds.
class FullTextFunctions : public testing::Test {
protected:
    std::string word(size_t shortest, size_t longest)
    {
        std::string word(shortest + random() % (longest - shortest + 1), 'a');
        for (char& letter : word)
            letter = char('a' + std::min(random() % 5, random() % 5));
        return word;
    }

    void store_passages(int count, size_t shortest, size_t longest)
    {
        ASSERT_TRUE(storage->write({}, [&](Connection& db) -> Result<void> {
            for (int row = 1; row <= count; ++row) {
                std::string text;
                for (auto words = 5 + random() % 60; words > 0; --words)
                    text += word(shortest, longest) + " ";
                TRY(db.run("INSERT INTO document_chunks_fts_v2 (rowid, title, raw_text) VALUES (?1, ?2, ?3)", row,
                    word(shortest, longest), text));
            }
            return {};
        }));
    }

    std::mt19937 random {1};
    test::TemporaryStorage storage;
};

TEST_F(FullTextFunctions, relevance_finds_the_best_rows_of_the_engines_own_formula)
{
    store_passages(400, 1, 3);
    for (std::string const expression : {"a", "aab OR a", "b* OR \"a b\" OR cde", "(a AND b) OR c OR dd*"}) {
        auto const best = [&](std::string const& function) {
            std::vector<std::pair<int64_t, std::string>> rows;
            EXPECT_TRUE(storage->read({}, [&](Connection& db) {
                return db.each(
                    "SELECT rowid, " + function
                        + " AS score FROM document_chunks_fts_v2 "
                          "WHERE document_chunks_fts_v2 MATCH ?1 ORDER BY score DESC, rowid LIMIT 10",
                    [&](Row const& row) { rows.emplace_back(row.integer(0), fmt::format("{:.9}", row.real(1))); },
                    expression);
            }));
            return rows;
        };
        EXPECT_EQ(best("relevance(document_chunks_fts_v2, NULL, 10)"), best("-bm25(document_chunks_fts_v2)"))
            << expression;
    }
}

TEST_F(FullTextFunctions, the_nearest_word_is_found_among_all)
{
    store_passages(60, 4, 9);
    std::vector<std::pair<std::string, int64_t>> words;
    ASSERT_TRUE(storage->read({}, [&](Connection& db) {
        return db.each("SELECT term, doc FROM document_words WHERE doc > 1",
            [&](Row const& row) { words.emplace_back(row.text(0), row.integer(1)); });
    }));
    int found = 0;
    for (int i = 0; i < 200; ++i) {
        std::string const written = word(5, 10);
        std::tuple<size_t, int64_t, std::string> nearest {written.size() < 8 ? 1 : 2, -1, ""};
        for (auto const& [word, passages] : words) {
            size_t slips = 0;
            while (slips < 3 && !text::within_edit_distance(written, word, slips))
                ++slips;
            if (word[0] == written[0])
                nearest = std::min(nearest, {slips, -passages, word});
        }
        found += std::get<2>(nearest).empty() ? 0 : 1;
        EXPECT_EQ(
            storage->read({}, [&](Connection& db) { return nearest_word(db, written); }).value(), std::get<2>(nearest))
            << written;
    }
    EXPECT_GT(found, 20);
}
