#include "storage/databases/record_rows.h"
#include "storage/knowledge/decisions.h"
#include "storage/knowledge/graph.h"
#include "storage/knowledge/memories.h"
#include "storage/vaults/vault_profiles.h"
#include "support/temporary_storage.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::storage;
using records::KgEntity;
using records::KgRelation;

class Knowledge : public testing::Test {
protected:
    // fn(db, cipher) on the personal vault
    template <typename Function> auto read(Function&& fn) { return storage->read({}, fn).value(); }
    template <typename Record> void write(std::vector<Record> const& records)
    {
        auto const written = storage->write({}, [&](Connection& db, ColumnCipher const& cipher) -> Result<void> {
            for (Record const& record : records)
                TRY(upsert(db, cipher, record));
            return {};
        });
        ASSERT_TRUE(written) << written.error().message;
    }

    test::TemporaryStorage storage;
};

template <typename Record> static std::string ids_of(std::vector<Record> const& records)
{
    std::string ids;
    for (Record const& record : records)
        ids += cursor_of(record).id + " ";
    return ids;
}

TEST_F(Knowledge, a_decision_is_stored_without_secrets_and_found_by_its_project)
{
    DecisionOrNote decision = new_decision_or_note(
        "", "Apollo ", "Call Ann", "Her address is ann@example.org, her password: kingfisher7", " ", {"phone"});
    decision.summary.reset();
    ASSERT_TRUE(save_decision_or_note(*storage, decision));
    DecisionOrNote note = new_decision_or_note("", std::nullopt, "", "Buy rope", "note", {});
    note.created_at = decision.created_at - 1;
    ASSERT_TRUE(save_decision_or_note(*storage, note));

    auto const listed = list_decisions(*storage, {}, " apollo", 0).value();
    ASSERT_EQ(ids_of(listed), decision.id + " ");
    EXPECT_EQ(listed[0].category, "decision");
    EXPECT_EQ(listed[0].tags_json, R"(["phone"])");
    EXPECT_EQ(listed[0].summary, "Call Ann: Her address is ann@example.org, her password: [SECRET_REDACTED]");
    EXPECT_EQ(ids_of(list_decisions(*storage, {}, " ", 0).value()), decision.id + " " + note.id + " ");
}

TEST_F(Knowledge, of_two_playbooks_with_one_trigger_the_newer_stays)
{
    auto const store = [&](std::string id, std::string trigger, std::string stamp, int64_t evidence) {
        ProceduralMemoryRecord const playbook {.proc_id = std::move(id),
            .trigger_pattern = std::move(trigger),
            .steps = {"Build", "Deploy to staging"},
            .evidence_count = evidence,
            .hlc_timestamp = std::move(stamp)};
        ASSERT_TRUE(storage->write({}, [&](Connection& db, ColumnCipher const& cipher) {
            return upsert_procedural_memories(db, cipher, std::span(&playbook, 1));
        }));
    };
    auto const found = [&] {
        return ids_of(read([&](Connection& db, ColumnCipher const& cipher) {
            return load<ProceduralMemoryRecord>(db, &cipher, "ORDER BY proc_id");
        }));
    };
    store("p1", "Release day", "2", 5);
    store("p2", " release DAY", "1", 9);
    EXPECT_EQ(found(), "p1 ");
    store("p3", "release day", "2", 1);
    EXPECT_EQ(found(), "p3 ");
    store("p4", "New colleague, release", "2", 7);
    EXPECT_EQ(found(), "p3 p4 ");
}

TEST_F(Knowledge, the_graph_is_walked_step_by_step_along_what_holds_now)
{
    std::vector<KgEntity> entities;
    for (std::string const name : {"Ann", "Apollo", "Harbour", "Annex"})
        entities.push_back({.entity_id = "e:" + name, .canonical_name = name, .entity_type = "Thing"});
    write(entities);
    write<KgRelation>({
        {.relation_id = "r1", .source_id = "e:Ann", .target_id = "e:Apollo", .valid_from = 10},
        {.relation_id = "r2", .source_id = "e:Harbour", .target_id = "e:Apollo", .valid_from = 10},
        {.relation_id = "r3", .source_id = "e:Ann", .target_id = "e:Annex", .valid_from = 10, .valid_to = 20},
    });
    auto const around = [&](uint64_t depth, size_t most) {
        auto const graph = read([&](Connection& db, ColumnCipher const& cipher) {
            return load_entity_neighbourhood(db, cipher, "e:Ann", depth, most);
        });
        return ids_of(graph.entities) + "| " + ids_of(graph.relations);
    };
    EXPECT_EQ(around(0, 9), "e:Ann | ");
    EXPECT_EQ(around(1, 9), "e:Ann e:Apollo | r1 ");
    EXPECT_EQ(around(9, 9), "e:Ann e:Apollo e:Harbour | r1 r2 ");
    EXPECT_EQ(around(9, 2), "e:Ann e:Apollo | r1 ");

    auto const id_of = [&](std::string_view query) {
        return read([&](Connection& db, ColumnCipher const& cipher) {
            return find_kg_entity(db, cipher, query);
        }).value_or("");
    };
    EXPECT_EQ(id_of("e:Annex"), "e:Annex");
    EXPECT_EQ(id_of(" ANNEX "), "e:Annex");
    EXPECT_EQ(id_of("nn"), "e:Ann"); // the shortest name with it
    EXPECT_EQ(id_of(" "), "");

    auto const named = read([&](Connection& db, ColumnCipher const& cipher) {
        return find_kg_entities(db, cipher, {"annex", "Nobody", "ANN"});
    });
    EXPECT_THAT(named, testing::UnorderedElementsAre("e:Ann", "e:Annex"));

    auto const relations_at = [&](int64_t moment) {
        return ids_of(read([&](Connection& db) {
            return load_kg_relations_around(db, VaultId::personal(), {"e:Annex", "e:Apollo"}, moment);
        }));
    };
    EXPECT_EQ(relations_at(19), "r3 r1 r2 ");
    EXPECT_EQ(relations_at(20), "r1 r2 ");
}
