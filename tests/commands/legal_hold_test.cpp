#include "storage/program/legal_holds.h"

#include "daemon/care/compliance.h"
#include "records/chat.h"
#include "records/knowledge.h"
#include "records/meetings.h"
#include "rules/privacy.h"
#include "storage/activity/sessions.h"
#include "storage/databases/record_rows.h"
#include "storage/documents/documents.h"
#include "storage/erasure/noise.h"
#include "storage/erasure/purge.h"
#include "storage/sync/tombstones.h"
#include "storage/vaults/vault_profiles.h"
#include "support/command_test.h"
#include "support/documents.h"

#include <functional>

using namespace vembra;
using namespace vembra::storage;

namespace {

class LegalHold : public test::CommandTest {
protected:
    Storage& storage() { return daemon->storage(); }

    // One thing of each kind that somebody may want to be rid of.
    void fill()
    {
        using namespace records;
        auto const written = storage().write({}, [](Connection& db, ColumnCipher const& cipher) -> Result<void> {
            TRY(upsert(db, cipher, DecisionOrNote {.id = "decision", .title = "Plan", .summary = ""}));
            TRY(upsert(db, cipher, ChatThread {.id = "thread", .title = "Plan"}));
            TRY(upsert(db, cipher, MeetingRecord {.id = "meeting", .started_at_ms = 1, .capture_mode = "pipewire"}));
            return {};
        });
        ASSERT_TRUE(written) << written.error().message;
        constexpr int64_t LONG_AGO = 946'684'800'000; // 2000
        ASSERT_TRUE(save_activity_session(
            storage(), {.id = "session", .app_name = "Editor", .start_time = LONG_AGO, .end_time = LONG_AGO + 1}));
        DocumentArtifact document = test::artifact("document");
        ASSERT_TRUE(save_document(storage(), document, {test::chunk("document", 0, "words")}));
        document = test::artifact("noise");
        document.file_path_or_url = "/a.exe";
        ASSERT_TRUE(save_document(storage(), document, {}));
    }

    std::string records()
    {
        return storage()
            .read({},
                [](Connection& db) {
                    return db.one<std::string>(
                        "SELECT group_concat(id) FROM (SELECT id FROM decisions_and_notes UNION ALL SELECT id FROM "
                        "chat_threads UNION ALL SELECT id FROM meetings UNION ALL SELECT id FROM activity_sessions "
                        "UNION ALL SELECT artifact_id FROM document_artifacts "
                        "UNION ALL SELECT chunk_id FROM document_chunks_v2)");
                })
            .value();
    }

    Result<void> follow_deletion_of_another_computer()
    {
        return storage().write({}, [&](Connection& db) -> Result<void> {
            sync::SyncTombstoneRecord const deletion {.tombstone_id = "decision:decision",
                .vault_id = "personal",
                .origin_device_id = "dev_2",
                .hlc_timestamp = TRY(db.stamp()),
                .entity_type = "decision",
                .entity_id = "decision"};
            uint64_t followed = 0;
            return sync::apply_tombstones(db, {}, {&deletion, 1}, storage().clock().now_ms(), followed);
        });
    }

    Result<void> let_expire()
    {
        TRY(daemon::compliance::update_compliance_policy(storage(), {}, ComplianceMode::Standard, 30, false));
        return daemon::compliance::enforce_retention_ttl(storage(), {}).map([](uint64_t) {});
    }
};

struct WayOfErasing {
    char const* command; // or what the function stands for
    char const* arguments = "{}";
    std::function<Result<void>()> run = {};
};

} // namespace

TEST_F(LegalHold, stops_every_way_of_erasing)
{
    std::vector<WayOfErasing> const ways = {
        {"delete_decision", R"({"id":"decision"})"},
        {"delete_document", R"({"artifactId":"document"})"},
        {"delete_chat_thread", R"({"threadId":"thread"})"},
        {"delete_meeting", R"({"meetingId":"meeting"})"},
        {"a privacy rule", "", [&] { return purge_unwanted(storage(), unwanted_by({"editor"})).map([](uint64_t) {}); }},
        {"gdpr_purge_data", R"({"sinceMs":946684800000})"},
        {"gdpr_purge_data"},
        {"a file that was saved again", "", [&] { return save_document(storage(), test::artifact("document"), {}); }},
        {"a deletion on another computer", "", [&] { return follow_deletion_of_another_computer(); }},
        {"records that grow too old", "", [&] { return let_expire(); }},
        {"what only fills the memory", "", [&] { return purge_noisy_telemetry_and_assets(storage()); }},
        {"crypto_shred_memory"},
    };
    for (WayOfErasing const& way : ways) {
        SCOPED_TRACE(way.command);
        fill();
        std::string const before = records();
        auto const hold = [&](bool holds) {
            ASSERT_TRUE(storage().write_system([&](Connection& system) -> Result<void> {
                TRY(place_legal_hold(system, "hold", {}, 1));
                if (!holds)
                    TRY(system.run("UPDATE local_legal_holds SET active = 0"));
                return {};
            }));
        };
        auto const erase = [&] {
            if (way.run)
                (void)way.run();
            else
                (void)answer(way.command, way.arguments);
        };
        hold(true);
        erase();
        EXPECT_EQ(records(), before);
        hold(false);
        erase();
        EXPECT_NE(records(), before) << "it erases nothing anyway";
    }
}
