#include "storage/activity/app_labels.h"
#include "storage/activity/projects.h"
#include "storage/activity/sessions.h"
#include "storage/activity/statistics.h"
#include "storage/activity/timeline.h"
#include "storage/activity/work_actions.h"
#include "storage/documents/documents.h"
#include "storage/knowledge/decisions.h"
#include "support/documents.h"
#include "support/temporary_storage.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::storage;
using records::ActivitySession;

class Timeline : public testing::Test {
protected:
    // fn(db, cipher) on the personal vault
    template <typename Function> auto read(Function&& fn) { return storage->read({}, fn).value(); }
    void see(std::string id, std::string app, std::string title, int64_t seconds, int64_t end, std::string path = "")
    {
        ActivitySession session {.id = std::move(id),
            .app_name = std::move(app),
            .window_title = std::move(title),
            .end_time = end,
            .duration_seconds = seconds};
        if (!path.empty())
            session.file_path = std::move(path);
        ASSERT_TRUE(save_activity_session(*storage, session));
    }
    void edit(std::string id, std::string summary, int64_t time, std::string session = "")
    {
        ASSERT_TRUE(insert_work_action(*storage,
            {.action_id = std::move(id),
                .session_id = std::move(session),
                .action_kind = records::WorkActionKind::EditedFile,
                .summary = std::move(summary),
                .lines_added = 2,
                .timestamp_ms = time}));
    }
    void store_document(std::string id, std::string title, std::string path, int64_t time)
    {
        records::DocumentArtifact artifact = test::artifact(id);
        artifact.title = std::move(title);
        artifact.file_path_or_url = std::move(path);
        artifact.last_accessed_ms = time;
        records::DocumentChunkV2 passage {
            .chunk_id = id + "#0", .artifact_id = id, .raw_text = "The ferry\nleaves at nine.", .page_number = 3};
        ASSERT_TRUE(save_document(*storage, artifact, {passage}));
    }
    std::vector<RecentActivityItem> timeline(size_t limit = 50)
    {
        return read([&](Connection& db, ColumnCipher const& cipher) {
            return build_recent_activity_timeline(db, cipher, limit, TimeZone::utc());
        });
    }
    std::string told(size_t limit = 50)
    {
        std::string result;
        for (RecentActivityItem const& item : timeline(limit))
            result += fmt::format("{}: {}, {}, {}\n", item.id, item.title, item.app_name, item.meta_badge);
        return result;
    }

    test::TemporaryStorage storage;
};

TEST_F(Timeline, edits_documents_decisions_and_windows_stand_in_one_list)
{
    see("s1", "WINWORD.EXE", "Ferry plan.docx - Word", 125, 10, "/home/ann/Ferry plan.docx");
    see("s2", "notepad.exe", "*rope.txt - Notepad", 20, 40);
    see("s3", "notepad.exe", "*rope.txt - Notepad", 30, 20);
    see("s4", "Terminal", "make", 30, 90);
    see("s5", "gedit", "wick.md - gedit", 10, 30);
    edit("a1", "Edited main.rs (+2/-0 lines)", 70, "s4");
    edit("a2", "Edited Budget.XLSX (+2/-0 lines)", 60);
    store_document("d1", "Ferry plan", "/home/ann/Ferry plan.docx", 50);
    store_document("d2", "100% \"agenda\"", "/home/ann/agenda.txt", 45);
    store_document("d3", "Rental agreement", "/home/ann/rental.pdf", 44);
    store_document("d4", "Photo", "/home/ann/photo.png", 43);
    DecisionOrNote decision = new_decision_or_note("", {}, "Rope", "of hemp", "architecture", {});
    decision.id = "n1";
    decision.created_at = 70;
    ASSERT_TRUE(save_decision_or_note(*storage, decision));

    EXPECT_EQ(told(),
        "wa-a1: Code Edit Captured, Terminal, +2 / -0 lines\n"
        "dec-n1: Architecture Decision, Decision Recorded, architecture\n"
        "wa-a2: Spreadsheet Edited, Microsoft Excel, +2 / -0 lines\n"
        "doc-d1: Document / Note Reviewed, Microsoft Word, 2m focus\n"
        "doc-d2: Document / Note Reviewed, Notepad, Indexed\n"
        "doc-d3: Contract Clause Reviewed, Notepad, Indexed\n"
        "sess-s2: Note / Text Edited (Unsaved), Notepad, 50s focus\n"
        "sess-s5: Note / Document Opened, gedit, 10s focus\n");
    EXPECT_EQ(told(1), "wa-a1: Code Edit Captured, Terminal, +2 / -0 lines\n");

    RecentActivityItem const document = timeline()[3];
    EXPECT_EQ(document.time_formatted, "12:00 AM");
    EXPECT_EQ(document.subtitle, "Indexed Page 3 Ferry plan locally with exact quote match.");
    EXPECT_EQ(document.quote_excerpt, "The ferry leaves at nine.");
}

TEST_F(Timeline, figures_count_what_lies_in_the_time)
{
    see("s1", "code", "a", 100, 0);
    see("s2", "Code.exe", "b", 50, 0);
    see("s3", "firefox", "c", -5, 0);
    edit("a1", "Edited a", 2000);
    edit("a2", "Edited b", 1'700'000'000); // in seconds
    auto const noted = [&](std::string id, std::string metadata) {
        records::DocumentArtifact artifact = test::artifact(id);
        artifact.title = id;
        artifact.metadata_json = std::move(metadata);
        ASSERT_TRUE(save_document_artifact(*storage, artifact));
    };
    noted("locked", R"({"extractionTelemetry":{"passwordLocked":true},"phiScrubbedCount":2})");
    noted("open", R"({"extractionTelemetry":{"passwordLocked":false,"usedOcr":true},"note":"passwordLocked"})");
    noted("odd", R"({"extractionTelemetry":[],"phiScrubbedCount":-3,"privilegeFlag":"true"})");
    noted("broken", "{");

    auto const stats = read([](Connection& db) {
        return load_vault_activity_stats(db, VaultId::personal(), std::nullopt, 1'699'999'999'999);
    });
    using testing::ElementsAre;
    using testing::Pair;
    EXPECT_THAT(stats.top_apps, ElementsAre(Pair("VS Code", 150), Pair("Mozilla Firefox", 0)));
    EXPECT_EQ(stats.active_seconds, 150);
    EXPECT_EQ(stats.work_action_count, 1);
    EXPECT_EQ(stats.artifact_count, 4);
    EXPECT_THAT(stats.password_locked_titles, ElementsAre("locked"));
    EXPECT_THAT(stats.phi_scrubbed_titles, ElementsAre("locked"));
    EXPECT_THAT(stats.ocr_fallback_titles, ElementsAre("open"));
    EXPECT_TRUE(stats.privileged_titles.empty());
}

TEST_F(Timeline, projects_are_listed_with_the_time_that_went_into_them)
{
    auto const work = [&](std::string id, std::string project, int64_t seconds) {
        ASSERT_TRUE(save_activity_session(
            *storage, {.id = id, .app_name = "a", .project_name = project, .duration_seconds = seconds}));
    };
    work("s1", "Apollo", 10);
    work("s2", "Gemini", 30);
    work("s3", "Apollo", 25);
    std::string listed;
    for (auto const& project : read(list_projects))
        listed += fmt::format("{} {} {}, ", project.name, project.session_count, project.total_duration_seconds);
    EXPECT_EQ(listed, "Apollo 2 35, Gemini 1 30, ");

    edit("a1", "Edited apollo.md", 1);
    edit("a2", "Edited plan.md", 2, "s2");
    auto const of_project = [&](std::string_view project) {
        std::string ids;
        for (WorkAction const &action : read([&](Connection&db, ColumnCipher const&cipher) {
                 return list_project_work_actions(db, cipher, project, 8);
             }))
            ids += action.action_id + " ";
        return ids;
    };
    EXPECT_EQ(of_project("gemini "), "a2 ");
    EXPECT_EQ(of_project("Apollo"), "a1 "); // it only mentions the project
}

TEST(AppLabels, programs_are_shown_under_one_name)
{
    struct Case {
        std::string_view app;
        std::string_view label;
    };
    constexpr Case CASES[] = {{" WINWORD.EXE ", "Microsoft Word"}, {"Code.exe", "VS Code"},
        {"notepad++.exe", "Notepad++"}, {"MyTool.exe", "MyTool"}, {"MyTool.Exe", "MyTool.Exe"}, {" ", "Application"}};
    for (auto const& [app, label] : CASES)
        EXPECT_EQ(activity_label_for_app(app), label);
}
