#include "daemon/care/compliance.h"

#include "records/chat.h"
#include "records/graph.h"
#include "records/meetings.h"
#include "storage/activity/sessions.h"
#include "storage/activity/work_actions.h"
#include "storage/databases/record_rows.h"
#include "storage/documents/documents.h"
#include "storage/knowledge/decisions.h"
#include "storage/vaults/vault_profiles.h"
#include "support/documents.h"
#include "support/stopped_clock.h"
#include "support/temporary_storage.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::storage;
using daemon::compliance::enforce_retention_ttl;
using daemon::compliance::update_compliance_policy;

class Retention : public testing::Test {
protected:
    template <typename T> void write(T const& record)
    {
        auto const written =
            storage->write({}, [&](Connection& db, ColumnCipher const& cipher) { return upsert(db, cipher, record); });
        ASSERT_TRUE(written) << written.error().message;
    }
    std::string all(std::string_view sql)
    {
        std::string found;
        EXPECT_TRUE(storage->read({}, [&](Connection& db) {
            return db.each(sql, [&](Row const& row) { found += std::string(row.text(0)) + " "; });
        }));
        return found;
    }

    test::StoppedClock clock {100 * DAY_MS};
    test::TemporaryStorage storage {{.clock = &clock}};
    int64_t const cutoff = clock.ms - 30 * DAY_MS;
};

TEST_F(Retention, takes_what_ended_before_and_tells_it_once)
{
    using namespace records;
    write(ChatThread {.id = "live", .title = "Ferries", .updated_at_ms = clock.ms});
    for (auto const& [id, end] : std::vector<std::pair<std::string, int64_t>> {{"old", cutoff - 1}, {"new", cutoff}}) {
        ASSERT_TRUE(
            save_activity_session(*storage, {.id = id, .app_name = "Editor", .window_title = id, .end_time = end}));
        write(FocusBlock {.id = "f_" + id, .end_time = end});
        DocumentArtifact document = test::artifact("doc_" + id);
        document.file_path_or_url = "/" + id;
        document.last_accessed_ms = end;
        ASSERT_TRUE(save_document(*storage, document, {test::chunk(document.artifact_id, 0, "words")}));
        write(ChatMessage {.id = "m_" + id, .thread_id = "live", .role = "user", .created_at_ms = end});
        write(MeetingRecord {.id = "meet_" + id, .started_at_ms = end, .capture_mode = "pipewire"});
    }
    // What the user did lately outlives the session that it belonged to, but not what was only captured there.
    for (auto const kind : {WorkActionKind::EditedFile, WorkActionKind::ViewportCapture})
        write(WorkAction {.action_id = "act_" + std::to_string(int(kind)),
            .session_id = "old",
            .action_kind = kind,
            .timestamp_ms = clock.ms});

    EXPECT_EQ(enforce_retention_ttl(*storage, {}).value(), 0U); // everything is kept at first
    ASSERT_TRUE(update_compliance_policy(*storage, {}, ComplianceMode::GdprStrict, 30, false));
    auto const purged = enforce_retention_ttl(*storage, {});
    ASSERT_TRUE(purged) << purged.error().message;
    EXPECT_EQ(*purged, 5U);
    EXPECT_EQ(all("SELECT id FROM activity_sessions UNION SELECT id FROM focus_blocks UNION SELECT artifact_id FROM "
                  "document_artifacts UNION SELECT id FROM chat_messages UNION SELECT id FROM meetings"),
        "doc_new f_new m_new meet_new new ");
    EXPECT_EQ(all("SELECT action_id FROM work_actions"), "act_1 ");
    EXPECT_EQ(all("SELECT entity_id FROM sync_tombstones ORDER BY entity_id"), "doc_old f_old m_old meet_old old ");

    EXPECT_EQ(enforce_retention_ttl(*storage, {}).value(), 0U);
    EXPECT_EQ(all("SELECT summary FROM compliance_audit_log WHERE event_type = 'RETENTION_TTL_PRUNED'"),
        "Retention TTL (30 days) pruned 1 sessions, 1 focus blocks, 1 documents, 0 actions, 0 chat threads, 0 facts, 0 "
        "procedures in vault 'personal' ");
}

TEST_F(Retention, leaves_no_name_of_an_expired_project_in_the_graph)
{
    using namespace records;
    for (auto const& [name, end] :
        std::vector<std::pair<std::string, int64_t>> {{"Lamp", cutoff - 1}, {"Pier", cutoff}}) {
        ASSERT_TRUE(
            save_activity_session(*storage, {.id = name, .window_title = name, .project_name = name, .end_time = end}));
        ASSERT_TRUE(storage->write({},
            [&](Connection& db) { return db.run("UPDATE projects SET updated_at = ?2 WHERE name = ?1", name, end); }));
        write(KgEntity {.entity_id = "proj:" + name, .canonical_name = name, .entity_type = "Project"});
        write(KgEntity {.entity_id = "person:" + name, .canonical_name = "Ann " + name, .entity_type = "Person"});
        write(KgRelation {
            .relation_id = name, .source_id = "proj:" + name, .target_id = "person:" + name, .relation_type = "KNOWS"});
    }
    ASSERT_TRUE(update_compliance_policy(*storage, {}, ComplianceMode::Standard, 30, false));
    ASSERT_TRUE(enforce_retention_ttl(*storage, {}));
    EXPECT_EQ(all("SELECT entity_id FROM kg_entities ORDER BY entity_id"), "person:Pier proj:Pier ");
}

TEST_F(Retention, is_enforced_at_each_start)
{
    ASSERT_TRUE(update_compliance_policy(*storage, {}, ComplianceMode::Standard, 30, true));
    for (std::string const vault : {"personal", "quarantine"})
        ASSERT_TRUE(save_activity_session(*storage,
            {.id = vault, .vault_id = vault, .app_name = "Editor", .window_title = "x", .end_time = cutoff - 1}));
    daemon::compliance::enforce_all_retention(*storage, {});
    EXPECT_EQ(all("SELECT id FROM activity_sessions"), "");
}

TEST_F(Retention, lets_nothing_expire_in_a_teams_memory_until_its_user_wants_that)
{
    VaultId const boat("space:boat");
    auto const is_told_of = [&] {
        return upsert_vault_profile(*storage, {.vault_id = boat.text(), .display_name = "Boat", .retention_days = 30});
    };
    ASSERT_TRUE(is_told_of());
    ASSERT_TRUE(save_decision_or_note(
        *storage, {.id = "varnish", .vault_id = boat.text(), .title = "Each May", .created_at = cutoff - 1}));
    auto const notes = [&] {
        daemon::compliance::enforce_all_retention(*storage, {});
        return storage
            ->read(boat, [](Connection& db) { return db.one<int64_t>("SELECT COUNT(*) FROM decisions_and_notes"); })
            .value();
    };
    EXPECT_EQ(notes(), 1);
    ASSERT_TRUE(update_compliance_policy(*storage, boat, ComplianceMode::Standard, 0, false));
    ASSERT_TRUE(is_told_of());
    EXPECT_EQ(notes(), 1);
    ASSERT_TRUE(update_compliance_policy(*storage, boat, ComplianceMode::Standard, 20, false));
    ASSERT_TRUE(is_told_of());
    EXPECT_EQ(notes(), 0);
}

TEST_F(Retention, a_clock_that_is_wrong_once_erases_nothing)
{
    auto const starts_at = [&](int64_t ms) {
        clock.ms = ms;
        daemon::compliance::enforce_all_retention(*storage, {});
        return all("SELECT id FROM activity_sessions");
    };
    int64_t const today = clock.ms;
    ASSERT_TRUE(update_compliance_policy(*storage, {}, ComplianceMode::Standard, 30, true));
    ASSERT_TRUE(
        save_activity_session(*storage, {.id = "s1", .app_name = "Editor", .window_title = "x", .end_time = today}));
    EXPECT_EQ(starts_at(today), "s1 ");
    EXPECT_EQ(starts_at(today + 3650 * DAY_MS), "s1 ");
    EXPECT_EQ(starts_at(today + 3650 * DAY_MS + HOUR_MS), "s1 ");
    EXPECT_EQ(starts_at(0), "s1 ");
    EXPECT_EQ(starts_at(today + DAY_MS), "s1 ");
    // After a long journey the right time is believed on the second day.
    EXPECT_EQ(starts_at(today + 40 * DAY_MS), "s1 ");
    EXPECT_EQ(starts_at(today + 41 * DAY_MS), "");
}

TEST_F(Retention, keeps_to_its_bounds)
{
    EXPECT_EQ(update_compliance_policy(*storage, {}, ComplianceMode::Standard, 3651, true).error().message,
        "Retention period cannot exceed 3650 days (10 years).");
    EXPECT_EQ(update_compliance_policy(*storage, VaultId("org:none"), ComplianceMode::Standard, 1, true).error().code,
        ErrorCode::NoRow);
    auto const profile = update_compliance_policy(*storage, {}, ComplianceMode::HipaaStrict, 3650, false);
    ASSERT_TRUE(profile);
    EXPECT_EQ(profile->retention_days, 3650U);
    EXPECT_EQ(all("SELECT summary FROM compliance_audit_log WHERE event_type = 'COMPLIANCE_POLICY_UPDATED'"),
        "Updated vault 'personal' policy: mode=hipaaStrict, retention_days=3650, allow_cloud_llm=false ");

    ASSERT_TRUE(storage->write_system([](Connection& system) {
        return system.run("INSERT INTO local_legal_holds (hold_id, vault_id, applied_at) VALUES ('h', 'personal', 0)");
    }));
    EXPECT_EQ(enforce_retention_ttl(*storage, {}).error().message,
        "LEGAL_HOLD_ACTIVE: Cannot enforce retention TTL on vault 'personal' while an active legal hold is enforced.");
}
