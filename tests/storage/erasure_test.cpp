#include "storage/erasure/erasure.h"

#include "storage/documents/documents.h"
#include "support/documents.h"
#include "support/temporary_storage.h"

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
    EXPECT_EQ(tombstones(storage), "documentArtifact doc_1 " + edited->hlc_timestamp + " dev_1");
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
