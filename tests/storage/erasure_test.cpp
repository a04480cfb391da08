#include "storage/erasure/erasure.h"

#include "protocol/hlc.h"
#include "records/graph.h"
#include "storage/databases/record_rows.h"
#include "storage/documents/documents.h"
#include "storage/sync/tombstones.h"
#include "support/documents.h"
#include "support/temporary_storage.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::storage;

static std::string tombstones(test::TemporaryStorage& storage)
{
    return storage
        ->read({},
            [](Connection& db) {
                return db.one<std::string>("SELECT COALESCE(GROUP_CONCAT(entity_kind || ' ' || entity_id || ' ' || "
                                           "hlc_timestamp || ' ' || origin_device_id, ', '), '') "
                                           "FROM (SELECT * FROM sync_tombstones ORDER BY entity_id)");
            })
        .value();
}

TEST(Erasure, the_earlier_version_of_an_edited_document_cannot_come_back)
{
    test::TemporaryStorage storage;
    ASSERT_TRUE(save_document(*storage, test::artifact("doc_1"), {test::chunk("doc_1", 0, "old words")}));
    auto const edited = replace_document(*storage, test::artifact("doc_2"), {test::chunk("doc_2", 0, "new words")}, {});
    ASSERT_TRUE(edited);
    EXPECT_EQ(edited->displaced, std::vector<std::string> {"doc_1"});
    EXPECT_EQ(tombstones(storage), "");
    ASSERT_TRUE(leave_places(*storage, {}, "doc_1", {}, "doc_2"));
    EXPECT_TRUE(tombstones(storage).starts_with("documentArtifact doc_1 ")) << tombstones(storage);
}

TEST(Erasure, the_later_of_two_deletions_is_remembered)
{
    test::TemporaryStorage storage;
    for (std::string const stamp : {"h2", "h3", "h1"}) {
        Deletion const deletion {stamp, "dev_" + stamp, "", 0};
        ASSERT_TRUE(storage->write(
            {}, [&](Connection& db) { return write_tombstone(db, {}, name_of(RecordKind::Session), "s1", deletion); }));
    }
    EXPECT_EQ(tombstones(storage), "session s1 h3 dev_h3");
}

TEST(Erasure, deletions_of_other_devices_are_followed_unless_the_record_is_newer)
{
    test::TemporaryStorage storage;
    DocumentArtifact again = test::artifact("doc_again");
    again.hlc_timestamp = "h5";
    for (DocumentArtifact const& document : {test::artifact("doc_1"), test::artifact("doc_2"), again})
        ASSERT_TRUE(save_document(*storage, document, {test::chunk(document.artifact_id, 0, "words")}));
    std::string const far_future = protocol::format_hlc(uint64_t(now_ms()) + 3'600'000, 0, "dev_2");
    auto const deletion = [](std::string id, std::string kind, std::string stamp) {
        return records::SyncTombstoneRecord {
            .vault_id = " ", .origin_device_id = "dev_2", .hlc_timestamp = stamp, .entity_type = kind, .entity_id = id};
    };
    std::vector const deletions {deletion("doc_1", "Document_Artifacts", "h2"), deletion("doc_again", "document", "h2"),
        deletion("doc_2", "document", far_future), deletion("x", "activity-session", "h2")};
    uint64_t followed = 0;
    ASSERT_TRUE(storage->write(
        {}, [&](Connection& db) { return sync::apply_tombstones(db, {}, deletions, now_ms(), followed); }));
    EXPECT_EQ(followed, 4U);
    auto const left = storage->read({},
        [](Connection& db) { return db.one<std::string>("SELECT GROUP_CONCAT(artifact_id) FROM document_artifacts"); });
    EXPECT_EQ(left.value(), "doc_2,doc_again");
}

// The identifiers of the graph are made of names.
TEST(Erasure, tells_others_without_a_name_who_is_gone)
{
    test::TemporaryStorage here, there;
    std::string const ann = "person:ann-quagga:1a2b3c4d", ben = "person:ben:5e6f7a8b";
    std::string const link = "rel:knows:ben:ann-quagga:9c8d7e6f", overview = "project#Quagga";
    auto const write = [](Connection& db, ColumnCipher const& cipher, auto const& record) -> Result<void> {
        TRY(upsert(db, cipher, record));
        return {};
    };
    std::string const long_ago = protocol::format_hlc(1, 0, "dev_1");
    DocumentArtifact document = test::artifact(overview);
    document.hlc_timestamp = long_ago;
    for (test::TemporaryStorage* storage : {&here, &there}) {
        ASSERT_TRUE(save_document(**storage, document, {}));
        ASSERT_TRUE((*storage)->write({}, [&](Connection& db, ColumnCipher const& cipher) -> Result<void> {
            TRY(write(
                db, cipher, records::KgEntity {.entity_id = ann, .canonical_name = "A", .entity_type = "Person"}));
            TRY(write(
                db, cipher, records::KgEntity {.entity_id = ben, .canonical_name = "B", .entity_type = "Person"}));
            return write(db, cipher,
                records::KgRelation {.relation_id = link,
                    .source_id = ben,
                    .target_id = ann,
                    .relation_type = "KNOWS",
                    .hlc_timestamp = long_ago});
        }));
    }
    ASSERT_TRUE(here->write({}, [&](Connection& db) -> Result<void> {
        Deletion const deletion = TRY(deletion_now(*here, db, ""));
        TRY(erase_record(db, {}, RecordKind::KgRelation, link, deletion));
        TRY(erase_record(db, {}, RecordKind::KgEntity, ann, deletion));
        TRY(erase_record(db, {}, RecordKind::Document, overview, deletion));
        return {};
    }));
    EXPECT_THAT(tombstones(here), testing::Not(testing::ContainsRegex("[qQ]uagga")));

    auto told = here->read({}, [](Connection& db) { return sync::load_tombstones_after(db, {}, {}, 9); }).value();
    uint64_t followed = 0;
    ASSERT_TRUE(there->write({}, [&](Connection& db) -> Result<void> {
        TRY(sync::NamesHere().put_into(db, told));
        return sync::apply_tombstones(db, {}, told, now_ms(), followed);
    }));
    EXPECT_EQ(followed, 3U);
    auto const left = there->read({}, [](Connection& db) {
        return db.one<std::string>("SELECT group_concat(id) FROM (SELECT entity_id AS id FROM kg_entities "
                                   "UNION ALL SELECT relation_id FROM kg_relations "
                                   "UNION ALL SELECT artifact_id FROM document_artifacts)");
    });
    EXPECT_EQ(left.value(), ben);
    EXPECT_THAT(tombstones(there), testing::Not(testing::ContainsRegex("[qQ]uagga")));
    // Nor does an older version of her come back.
    auto const covering = there->read({}, [&](Connection& db) {
        return sync::load_tombstones_by_entity_ids(db, {}, {ann, ben});
    });
    ASSERT_EQ(covering.value().size(), 1U);
    EXPECT_TRUE(sync::apply_inbound_tombstone(ann, long_ago, *covering));
}

TEST(Erasure, each_tombstone_is_read_once_though_many_share_a_stamp)
{
    test::TemporaryStorage storage;
    std::vector<std::string> const ids {"a", "a-b", "a:b", "ab", "b"};
    ASSERT_TRUE(storage->write({}, [&](Connection& db) -> Result<void> {
        for (std::string const& id : ids)
            TRY(write_tombstone(db, {}, "session", id, {"h1", "dev_1", "", 7}));
        return write_tombstone(db, {}, "session", "0", {"h2", "dev_1", "", 7});
    }));
    std::string seen;
    std::optional<ChangeCursor> cursor;
    while (true) {
        auto const page =
            storage->read({}, [&](Connection& db) { return sync::load_tombstones_after(db, {}, cursor, 2); });
        if (page.value().empty())
            break;
        for (auto const& tombstone : *page)
            seen += tombstone.tombstone_id + " ";
        cursor = ChangeCursor {page->back().hlc_timestamp, page->back().tombstone_id};
    }
    EXPECT_EQ(seen, "a-b:session a:b:session a:session ab:session b:session 0:session ");
}

TEST(Erasure, a_record_is_covered_by_its_deletion_until_it_is_written_again)
{
    int64_t const now = 1'700'000'000'000;
    auto const at = [&](int64_t ms, uint16_t counter = 0) {
        return protocol::format_hlc(uint64_t(now + ms), counter, "dev_1");
    };
    std::vector<records::SyncTombstoneRecord> const tombstones {{.hlc_timestamp = at(-10, 1), .entity_id = "r1"},
        {.hlc_timestamp = at(-5), .entity_id = "r1"}, {.hlc_timestamp = at(600'001), .entity_id = "wrong clock"},
        {.hlc_timestamp = at(600'000), .entity_id = "fast clock"}};
    struct Case {
        std::string id;
        std::optional<std::string> stamp;
        bool covered;
    };
    for (Case const& one : std::vector<Case> {{"r1", at(-10, 2), true}, {"r1", at(-5), true}, {"r1", at(-5, 1), false},
             {"r1", std::nullopt, true}, {"R1", std::nullopt, false}, {"wrong clock", std::nullopt, false},
             {"fast clock", at(0), true}})
        EXPECT_EQ(sync::apply_inbound_tombstone(one.id, one.stamp, tombstones, now), one.covered)
            << one.id << " " << one.stamp.value_or("-");
}
