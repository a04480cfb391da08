#include "llm/documents/graph_harvest.h"

#include "records/graph.h"
#include "storage/databases/record_rows.h"
#include "storage/documents/documents.h"
#include "support/documents.h"
#include "support/temporary_storage.h"

#include <gmock/gmock.h>
#include <map>

using namespace vembra;
using testing::_;
using testing::Contains;
using testing::ElementsAre;
using testing::Pair;
using testing::StartsWith;

TEST(GraphHarvest, what_two_documents_say_of_one_person_comes_together)
{
    test::TemporaryStorage storage;
    auto const harvest = [&](std::string const& id, std::vector<std::string> people) {
        records::DocumentArtifact const artifact = test::artifact(id, "Lamp room");
        ASSERT_TRUE(storage::save_document_artifact(*storage, artifact));
        records::NeuralDocumentIntelligence record;
        record.authors_or_creators = std::move(people);
        llm::harvest_graph(*storage, nullptr, artifact, record, 1'700'000'000'000);
    };
    harvest("first-document", {"Ines Duarte", " ", "Tomás Reis"});
    harvest("second-document", {"ines duarte"});
    harvest("second-document", {"ines duarte"});
    std::map<std::string, std::vector<std::string>> documents; // by author
    ASSERT_TRUE(storage->read(VaultId("personal"), [&](storage::Connection& db) {
        return db.each("SELECT source_id, target_id FROM kg_relations ORDER BY target_id",
            [&](storage::Row const& row) { documents[row.get<std::string>(0)].push_back(row.get<std::string>(1)); });
    }));
    ASSERT_EQ(documents.size(), 2u);
    EXPECT_THAT(documents, Contains(Pair(_, ElementsAre("doc:first-document", "doc:second-document"))));

    std::vector<std::string> names;
    ASSERT_TRUE(storage->read(
        VaultId("personal"), [&](storage::Connection& db, storage::ColumnCipher const& cipher) -> Result<bool> {
            for (auto const& entity :
                TRY(storage::load<records::KgEntity>(db, &cipher, "WHERE entity_type = 'Document' ORDER BY entity_id")))
                names.push_back(entity.canonical_name);
            return true;
        }));
    EXPECT_THAT(names, ElementsAre("Lamp room", StartsWith("Lamp room (")));
}
