#include "crypto/aead.h"
#include "protocol/hlc.h"
#include "records/activity.h"
#include "records/projects.h"
#include "records/record.h"
#include "storage/databases/record_rows.h"
#include "support/temporary_storage.h"

#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::storage;

// What a version of the program before this one has left in the database is brought into shape by the next start.
namespace {
struct EarlierVersions : testing::Test {
    void run(char const* sql)
    {
        auto const done = storage->write({}, [&](Connection& db) { return db.execute(sql); });
        ASSERT_TRUE(done) << done.error().message;
    }
    std::string value(std::string const& sql)
    {
        return storage->read({}, [&](Connection& db) { return db.one<std::string>(sql); }).value();
    }
    test::TemporaryStorage storage;
};
} // namespace

TEST_F(EarlierVersions, rows_stamped_with_dates_or_nothing_get_the_stamp_of_their_time)
{
    run("INSERT INTO activity_sessions (id, app_name, app_category, window_title, start_time, end_time, "
        "origin_device_id, hlc_timestamp) VALUES "
        "('date', '', '', 'enc:v1:', 1, 1, 'dev_A1B2C3D4E5F6', '2024-03-01T10:00:00Z'), "
        "('same', '', '', 'enc:v1:', 1, 1, 'dev_A1B2C3D4E5F6', '2024-03-01T12:00:00+02:00'), "
        "('blank', '', '', 'enc:v1:', 1, 1, NULL, ' '), "
        "('sound', '', '', 'enc:v1:', 1, 1, NULL, '018df974d500:0000:abcdefgh')");
    run("INSERT INTO chat_threads (id, title, created_at_ms, updated_at_ms, hlc_timestamp) VALUES "
        "('blank', '', 0, 4096, ''), ('fragment', '', 0, -5, '018df9')");
    run("DELETE FROM daemon_kv_settings WHERE setting_key = 'all_stamps_repaired'"); // it knows nothing of that
    storage.reopen();
    auto const stamp = [&](std::string const& table, std::string const& id) {
        return value("SELECT hlc_timestamp FROM " + table + " WHERE id = '" + id + "'");
    };
    EXPECT_EQ(stamp("activity_sessions", "date"), "018df974d500:0000:a1b2c3d4");
    EXPECT_EQ(stamp("activity_sessions", "same"), "018df974d500:0001:a1b2c3d4");
    EXPECT_EQ(stamp("activity_sessions", "blank"), " ");
    EXPECT_EQ(stamp("activity_sessions", "sound"), "018df974d500:0000:abcdefgh");
    EXPECT_EQ(stamp("chat_threads", "blank"), "000000001000:0000:localmig");
    EXPECT_EQ(stamp("chat_threads", "fragment"), "000000000000:0000:localmig");

    run("UPDATE chat_threads SET hlc_timestamp = '2024-03-01T10:00:00Z' WHERE id = 'blank'"); // by an older program
    storage.reopen();
    EXPECT_EQ(stamp("chat_threads", "blank"), "018df974d500:0000:localmig");
}

TEST_F(EarlierVersions, changes_logged_in_clear_are_sealed_as_the_records_are_now)
{
    records::ProjectIntelligenceRecord const project {.project_id = "p",
        .project_name = "Apollo",
        .vault_id = "personal",
        .executive_summary = "Land on the moon.",
        .hlc_timestamp = "018df974d500:0000:abcdefgh"};
    ASSERT_TRUE(
        storage->write({}, [&](Connection& db, ColumnCipher const& cipher) { return upsert(db, cipher, project); }));
    run("INSERT INTO sync_oplog (op_id, hlc_timestamp, origin_device_id, vault_id, entity_kind, entity_id, op_kind, "
        "payload_json, created_at_ms) VALUES "
        "('by name', 'h', '', 'personal', 'project_intelligence', 'Apollo', 'UPSERT', '{\"old\": \"words\"}', 1), "
        "('sealed', 'h', '', 'personal', 'project_intelligence', 'gone', 'UPSERT', 'enc:v1: 00Ff', 1), "
        "('gone', 'h', '', 'personal', 'project_intelligence', 'gone', 'UPSERT', '{}', 1), "
        "('no action', 'h', '', 'personal', 'work_action', 'gone', 'UPSERT', NULL, 1), "
        "('tombstone', 'h', '', 'personal', 'session', 's', 'TOMBSTONE', NULL, 1)");
    storage.reopen();
    EXPECT_EQ(
        value("SELECT group_concat(op_id) FROM sync_oplog WHERE payload_json IS NULL"), "by name,sealed,tombstone");
    EXPECT_EQ(value("SELECT hex(payload_cipher) FROM sync_oplog WHERE op_id = 'sealed'"), "00FF");
    Bytes const payload = *hex_decode(value("SELECT hex(payload_cipher) FROM sync_oplog WHERE op_id = 'by name'"));
    auto const cipher = storage->cipher({}).value();
    auto const opened = crypto::decrypt_aead_frame(cipher.key().view(), payload, {});
    EXPECT_EQ(text_of(opened.value()), records::serialize(project));
}
