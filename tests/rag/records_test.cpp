#include "rag/find_passages.h"
#include "records/activity.h"
#include "records/knowledge.h"
#include "records/meetings.h"
#include "records/projects.h"
#include "storage/activity/sessions.h"
#include "storage/databases/full_text.h"
#include "storage/databases/record_rows.h"
#include "storage/documents/documents.h"
#include "support/documents.h"
#include "support/sessions.h"
#include "support/stopped_clock.h"
#include "support/temporary_storage.h"

#include <gmock/gmock.h>

using namespace vembra;
using namespace vembra::records;

namespace {
int64_t const NOON = TimeZone::utc().ms({2026, 7, 15, 12}); // a Wednesday

class Records : public testing::Test {
protected:
    void SetUp() override
    {
        for (int i = 0; i < 5; ++i) {
            std::string const id = "doc" + std::to_string(i);
            ASSERT_TRUE(storage::save_document(*m_storage, test::artifact(id, "Manual " + std::to_string(i)),
                {test::chunk(id, 0, "How the boiler, the parser, the budget and the ferry work, volume " + id)}));
        }
    }
    template <typename Record> void store(Record const& record)
    {
        auto const stored = m_storage->write({}, [&](storage::Connection& db, storage::ColumnCipher const& cipher) {
            return storage::upsert(db, cipher, record);
        });
        ASSERT_TRUE(stored) << stored.error().message;
    }
    rag::RetrievalResult ask(std::string_view question)
    {
        return rag::decompose_query(
            {.storage = *m_storage, .clock = m_clock, .zone = TimeZone::utc()}, question, {}, nullptr, 8);
    }
    std::string first(std::string_view question)
    {
        rag::RetrievalResult const result = ask(question);
        return result.passages.empty() ? "" : result.passages[0].title;
    }

    test::TemporaryStorage m_storage;
    test::StoppedClock m_clock {NOON};
};
} // namespace

TEST_F(Records, are_quoted_where_they_answer_when_they_are_long)
{
    std::string content;
    while (content.size() < 300'000)
        content += "The ink of volume " + std::to_string(content.size()) + " is dry. ";
    store(DecisionOrNote {.id = "d1",
        .title = "Minutes",
        .content = content + "The weathervane is painted green. " + content,
        .summary = "",
        .created_at = NOON - DAY_MS});
    rag::RetrievalResult const found = ask("What did we decide about the weathervane?");
    ASSERT_FALSE(found.passages.empty());
    EXPECT_THAT(found.passages[0].snippet, testing::HasSubstr("The weathervane is painted green."));
    EXPECT_LT(found.passages[0].snippet.size(), 20'000u);
}

TEST_F(Records, are_found_by_questions_about_them)
{
    for (auto const& [id, title] : {std::pair("d1", "Heat pump"), std::pair("d2", "Blue paint")})
        store(DecisionOrNote {.id = id,
            .title = title,
            .content = "It replaces the old one.",
            .summary = "",
            .created_at = NOON - DAY_MS});
    store(MeetingRecord {.id = "m",
        .vault_id = "personal",
        .title = "Roof",
        .started_at_ms = NOON - DAY_MS,
        .capture_mode = "mic_only",
        .user_bullets_md = "- Pay the tiler\n- 02:05 Die Dachluke wird GRÜN",
        .hlc_timestamp = "h"});
    store(MeetingUtteranceRecord {.id = "u",
        .meeting_id = "m",
        .vault_id = "personal",
        .speaker_label = "Anna",
        .channel = "mic",
        .start_offset_ms = 65'000,
        .text = "The scaffolding arrives on Thursday."});
    ASSERT_TRUE(storage::fill_full_text(*m_storage, {})); // as for a memory of an earlier version
    store(SemanticFactRecord {.fact_id = "f",
        .vault_id = "personal",
        .subject = "The landlord",
        .predicate = "is called",
        .object_value = "Berta Holm",
        .fact_text = "The landlord is called Berta Holm.",
        .hlc_timestamp = "h",
        .origin_device_id = "dev"});
    store(ProceduralMemoryRecord {.proc_id = "p",
        .vault_id = "personal",
        .trigger_pattern = "release",
        .playbook_title = "Publish a release",
        .steps = {"tag it", "upload it"},
        .hlc_timestamp = "h",
        .origin_device_id = "dev"});
    store(ProjectIntelligenceRecord {.project_id = "i",
        .project_name = "Kestrel",
        .vault_id = "personal",
        .executive_summary = "Watches birds.",
        .architecture_summary = "A camera feeds a classifier."});
    store(WorkAction {.action_id = "a",
        .vault_id = "personal",
        .action_kind = WorkActionKind::EditedFile,
        .summary = "Edited parser.cpp (+3/-1 lines)",
        .lines_added = 3,
        .lines_removed = 1,
        .timestamp_ms = NOON - HOUR_MS,
        .hlc_timestamp = "h"});

    store(ActivitySession {.id = "s",
        .vault_id = "personal",
        .app_name = "Firefox",
        .window_title = "Tide table of Husum",
        .project_name = "Seals",
        .start_time = NOON - DAY_MS});

    std::pair<char const*, char const*> const cases[] = {
        {"What did we decide about the heat pump?", "Decision: Heat pump"},
        {"why is the paint blue", "Decision: Blue paint"},
        {"which pump will the plumber bring on his next visit?", "Decision: Heat pump"},
        {"where is the tide table", "Firefox - Tide table of Husum"},
        {"when does the scaffolding arrive", "Meeting: Roof"},
        {"who pays the tiler of the roof?", "Meeting: Roof"},
        {"wird die Dachluke grün?", "Meeting: Roof"},
        {"What is the landlord called?", "Memory Fact: The landlord is called"},
        {"how do I publish a release", "Publish a release"},
        {"describe the architecture of Kestrel", "Project Architecture: Kestrel"},
        {"which files did I edit", "Edited parser.cpp (+3/-1 lines)"},
        {"Show recent edits", "Edited parser.cpp (+3/-1 lines)"},
        {"what edits did I make today?", "Edited parser.cpp (+3/-1 lines)"},
        {"@web tide table", "Firefox - Tide table of Husum"},
        {"@project:seals", "Firefox - Tide table of Husum"},
        {"which page did I read about the tide of Husum?", "Firefox - Tide table of Husum"},
        {"how does the boiler work", "Manual 0"},
    };
    for (auto const& [question, title] : cases)
        EXPECT_EQ(first(question), title) << question;
    EXPECT_EQ(ask("list our decisions").passages.size(), 2);
    EXPECT_EQ(ask("what files did I edit").passages.size(), 1); // and nothing that only comes near
    EXPECT_EQ(first("how much time did I spend in my editor"), "Deterministic Vault Analytics Rollup");
}

// Easily taken for the answer, so it has to be one.
TEST_F(Records, a_total_is_that_of_what_was_asked_for)
{
    auto const work = [&](int month, int minutes, std::string window, std::optional<std::string> project) {
        ASSERT_TRUE(storage::save_activity_session(*m_storage,
            test::writing(TimeZone::utc().ms({2026, month, 1, 9, minutes}), minutes * 60, std::move(window),
                std::move(project))));
    };
    work(6, 30, "tenor.mscz", "Choir");
    work(6, 15, "choir.md", {});
    work(6, 20, "computer.md", {});
    work(5, 40, "choir.md", {});
    work(3, 30, "alto.md", "Choir");
    work(3, 10, "tickets.md", "Choir-tour");
    auto in_folder = test::writing(TimeZone::utc().ms({2026, 2, 1, 9}), 600, "Editor");
    in_folder.file_path = "/home/ada/songs/bass.md";
    ASSERT_TRUE(storage::save_activity_session(*m_storage, in_folder));
    for (int64_t const start_ms : {NOON - HOUR_MS, NOON + DAY_MS}) // once, the clock was ahead
        ASSERT_TRUE(storage::save_activity_session(*m_storage, test::writing(start_ms, 600, "lamp.md", {})));
    std::pair<char const*, char const*> const cases[] = {
        {"How many hours did I sit at the computer for the choir in June?",
            "45 min (2700s) total in windows and projects named \"choir\" (others aren't counted), 2026-06-01 to "
            "2026-06-30\n- **In The Project Itself**: 30 min (1800s)\n"},
        {"how much time did I spend on the choir",
            "2h 5m (125 min) total in windows and projects named \"choir\" (others aren't counted), since"},
        {"how long did I work on choir.md in May?",
            "40 min (2400s) total in windows and projects named \"choir.md\" (others"},
        {"how much time did I spend on the choir in March",
            "40 min (2400s) total in windows and projects named \"choir\" (others aren't counted), 2026-03-01 to "
            "2026-03-31\n- **In The Project Itself**: 30 min (1800s)\n"},
        {"how long did I work on songs/bass.md",
            "10 min (600s) total in windows and projects named \"songs/bass.md\" (others"},
        {"how many hours did I work for the choir in April",
            "0 min (0s) total in windows and projects named \"choir\""},
        {"how long did I work today?", "10 min (600s) total across"},
        {"how many hours did I work in June", "1h 5m (65 min) total across"},
        {"how long did I work between 9 and 10 on 1 May?", "20 min (1200s) total across"},
        {"how long did I work on choir.md from 10:00 to 11 on 1 May", "20 min (1200s) total in"},
    };
    for (auto const& [question, total] : cases) {
        rag::RetrievalResult const result = ask(question);
        ASSERT_FALSE(result.passages.empty()) << question;
        EXPECT_THAT(result.passages[0].snippet, testing::HasSubstr(total)) << question;
    }
    EXPECT_NE(first("how long did I wait for the choir"), "Deterministic Vault Analytics Rollup");
}

TEST_F(Records, a_project_s_decisions_are_found_beside_the_files_that_have_its_name)
{
    for (std::string const id : {"gaivota-jobs.md", "gaivota-log.md"}) {
        std::vector<DocumentChunkV2> parts;
        for (uint32_t i = 0; i < 8; ++i)
            parts.push_back(test::chunk(id, i, "Gaivota, day " + std::to_string(i) + ": what we decide is " + id));
        ASSERT_TRUE(storage::save_document(*m_storage, test::artifact(id, id), parts));
    }
    store(DecisionOrNote {.id = "d",
        .project_name = "Gaivota",
        .title = "No new sails",
        .content = "Sew the old ones.",
        .summary = "",
        .created_at = NOON});
    EXPECT_THAT(ask("What did we decide about Gaivota?").passages,
        testing::Contains(testing::Field(&ChatCitation::title, "Decision: No new sails")));
}

TEST_F(Records, the_document_in_front_of_the_user_is_meant_by_this_document)
{
    ASSERT_TRUE(storage::save_document(*m_storage, test::artifact("lease", "Lease"),
        {test::chunk("lease", 0, "The flat is let for two years."), test::chunk("lease", 1, "Pets are welcome.")}));
    rag::ForegroundSample const window {"Viewer", "Lease - Viewer", {}};
    auto const ask_there = [&](std::string_view question) {
        return rag::decompose_query(
            {.storage = *m_storage, .clock = m_clock, .zone = TimeZone::utc()}, question, {}, &window, 8);
    };
    for (std::string_view question : {"What is this document about?", "what does this document say about pets"}) {
        rag::RetrievalResult const result = ask_there(question);
        ASSERT_FALSE(result.passages.empty()) << question;
        EXPECT_THAT(result.passages, testing::Each(testing::Field(&ChatCitation::title, "Lease"))) << question;
    }
}

TEST_F(Records, what_the_graph_ties_to_the_question_is_found_too)
{
    ASSERT_TRUE(storage::save_document(
        *m_storage, test::artifact("offer", "Quay Print"), {test::chunk("offer", 0, "Posters are 90 crowns each.")}));
    for (auto const& [id, name] : {std::pair("p:museum", "Harbour Museum"), std::pair("doc:offer", "Quay Print")})
        store(KgEntity {.entity_id = id, .vault_id = "personal", .canonical_name = name, .entity_type = "thing"});
    store(KgRelation {.relation_id = "r",
        .vault_id = "personal",
        .source_id = "p:museum",
        .target_id = "doc:offer",
        .relation_type = "orders_from",
        .hlc_timestamp = "h"});
    rag::RetrievalResult const result = ask("who works for the Harbour Museum");
    EXPECT_EQ(result.graph_entities.size(), 2);
    EXPECT_THAT(result.passages, testing::Contains(testing::Field(&ChatCitation::title, "Quay Print")));
    EXPECT_TRUE(ask("how does the boiler work").graph_entities.empty());
    EXPECT_FALSE(ask("what do posters cost in @doc:quay-print").graph_entities.empty());
}
