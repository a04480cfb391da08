#include "rag/engine.h"
#include "storage/documents.h"
#include "support/documents.h"
#include "support/temporary_storage.h"

#include <gmock/gmock.h>

using namespace vembra;
using namespace vembra::rag;
using testing::HasSubstr;

namespace {
class Engine : public testing::Test {
protected:
    void store(std::string const& path, std::vector<std::string> const& passages)
    {
        std::string const id = "doc_" + std::to_string(std::hash<std::string>()(path));
        records::DocumentArtifact document = test::artifact(id, path.substr(path.rfind('/') + 1));
        document.file_path_or_url = path;
        document.last_accessed_ms = now_ms() - HOUR_MS;
        std::vector<records::DocumentChunkV2> chunks;
        for (std::string const& passage : passages) {
            chunks.push_back(test::chunk(id, uint32_t(chunks.size()), passage));
            chunks.back().section_heading = "Section " + std::to_string(chunks.size());
        }
        ASSERT_TRUE(storage::save_document(*m_storage, document, chunks));
    }
    RetrievalResult ask(std::string_view question, size_t top_k = 8)
    {
        return decompose_query({.storage = *m_storage, .zone = TimeZone::utc()}, question, {}, nullptr, top_k);
    }

    test::TemporaryStorage m_storage;
};

std::vector<std::string> titles(RetrievalResult const& result)
{
    std::vector<std::string> titles;
    for (records::ChatCitation const& passage : result.passages)
        titles.push_back(passage.title);
    return titles;
}
} // namespace

TEST_F(Engine, finds_the_passage_that_answers_and_shows_it_whole)
{
    store("/home/ann/harbour.txt",
        {std::string(1180, '-') + " The harbour office.", "The ferry to Sandholm leaves from pier four.", "Parking."});
    store("/home/ann/garden.txt", {"Tomatoes want six hours of sun."});
    RetrievalResult const result = ask("Where does the ferry to Sandholm leave from?");
    ASSERT_EQ(titles(result), std::vector<std::string> {"harbour.txt"});
    EXPECT_EQ(result.passages[0].snippet, "The ferry to Sandholm leaves from pier four.\n\nParking.");
    EXPECT_EQ(result.stats.crag_verdict, "Correct");
}

TEST_F(Engine, asks_a_comparison_in_parts)
{
    store("/home/ann/alpha.txt", {"The alpha engine has a fuel consumption of five litres."});
    store("/home/ann/beta.txt", {"The beta engine has a fuel consumption of seven litres."});
    for (int i = 0; i < 12; ++i)
        store("/home/ann/alpha" + std::to_string(i) + ".txt", {"More on the alpha and its fuel consumption."});
    RetrievalResult const result = ask("compare alpha vs beta fuel consumption", 2);
    EXPECT_THAT(titles(result), testing::Contains("beta.txt"));
    EXPECT_EQ(result.passages.size(), 2);
    EXPECT_EQ(result.stats.task_archetype, "comparison");
}

TEST_F(Engine, tells_a_vault_that_it_cannot_read_from_an_empty_one)
{
    RetrievalResult const empty = ask("Where does the ferry leave from?");
    EXPECT_EQ(empty.stats.crag_verdict, "Incorrect");
    EXPECT_FALSE(empty.stats.diagnostic_message);

    ASSERT_TRUE(m_storage->write({}, [](storage::Connection& db) {
        return db.execute("DROP TABLE document_chunks; DROP TABLE document_chunks_v2");
    }));
    RetrievalResult const damaged = ask("Where does the ferry leave from?");
    EXPECT_TRUE(damaged.passages.empty());
    EXPECT_THAT(damaged.stats.diagnostic_message.value_or(""), HasSubstr("can't be read"));
}

TEST_F(Engine, needs_a_window_for_questions_about_it)
{
    store("/home/ann/harbour.txt", {"The ferry to Sandholm leaves from pier four."});
    EXPECT_THAT(ask("@active where does the ferry leave").stats.diagnostic_message.value_or(""), HasSubstr("@active"));
    ForegroundSample const window {"editor", "harbour.txt - Editor", {}};
    auto const ask_about = [&](ForegroundSample const& sample) {
        return decompose_query({.storage = *m_storage}, "@active where does the ferry leave", {}, &sample, 8);
    };
    EXPECT_EQ(ask_about(window).passages.size(), 1);
    EXPECT_EQ(ask_about({"editor", "garden.txt - Editor", {}}).passages.size(), 0);
}
