#include "base/text.h"
#include "base/time.h"
#include "ingestor/ingestor.h"
#include "storage/activity/work_actions.h"
#include "support/repeated.h"
#include "support/temporary_storage.h"

#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::ingestor;

TEST(WindowCapture, joins_what_was_read_of_one_page)
{
    struct Case {
        char const* earlier;
        char const* captured;
        char const* merged;
    };
    for (auto const& [earlier, captured, merged] : std::initializer_list<Case> {
             {"The first lamp\nThe second lamp burns well tonight", "The second lamp burns well.\nThe third lamp",
                 "The first lamp\n\nThe second lamp burns well tonight\n\nThe third lamp"},
             // Scrolled back: only what is new comes to it.
             {"One apple\nTwo pears\nThree plums", "Zero cherries\nOne apple",
                 "One apple\n\nTwo pears\n\nThree plums\n\nZero cherries"},
             {"One\n\nTwo", "Two\n\nThree\nlines", "One\n\nTwo\n\nThree\nlines"},
         })
        EXPECT_EQ(merge_captured_text(earlier, captured), merged) << captured;
    EXPECT_EQ(paragraph_similarity("a b c", "B, c! d"), 0.5);
    EXPECT_EQ(paragraph_similarity("...", "!!"), 0);
}

TEST(WindowCapture, keeps_the_newest_of_a_long_reading)
{
    std::string const page(10'000, 'a');
    EXPECT_EQ(join_recent_paragraphs({page, page, page}).size(), 30'004u);
    EXPECT_EQ(join_recent_paragraphs({"first", page, page, page}).size(), 30'011u);
    EXPECT_EQ(join_recent_paragraphs({page, page, page, page}).size(), 30'004u);
    std::string const umlauts = test::repeated("ä", 20'000);
    EXPECT_EQ(join_recent_paragraphs({"first", "x" + umlauts}).size(), 32'767u);
    EXPECT_EQ(join_recent_paragraphs({}), "");
}

TEST(WindowCapture, names_the_page_and_not_the_program)
{
    for (auto const& [window, title] : std::initializer_list<std::pair<char const*, char const*>> {
             {"Lamps — Mozilla Firefox", "Lamps"},
             {"● plan.md - Visual Studio Code", "plan.md"},
             {"Lamps — Summary", "Lamps — Summary"},
             {"/home/ada/plan.md - Mousepad", "plan.md"},
             {"~/notes/plan.md - Mousepad", "plan.md"},
             {"plan.md (~/notes) - Text Editor", "plan.md"},
             {"*", "*"},
         })
        EXPECT_EQ(title_of_window(window), title);
}

namespace {
struct StoredCaptureTest : testing::Test {
    std::optional<storage::DocumentArtifact> store(std::string text, int64_t minute)
    {
        WindowCapture next = capture;
        next.text = std::move(text);
        next.captured_at_ms = minute * MINUTE_MS;
        return ingestor.ingest_viewport_capture(next).value();
    }
    std::string text_of(storage::DocumentArtifact const& artifact)
    {
        auto const chunks = storage::load_artifact_chunks_v2(*storage, artifact.artifact_id).value();
        std::vector<std::string> passages;
        for (auto const& chunk : chunks)
            passages.push_back(chunk.raw_text);
        return text::join(passages, "|");
    }

    test::TemporaryStorage storage;
    ingestor::Ingestor ingestor {storage.shared(), "dev_test"};
    WindowCapture capture {
        .source = "https://lamps.example/mending",
        .title = "Lamps — Mozilla Firefox",
        .page_url = "https://lamps.example/mending",
        .app_name = "firefox-esr",
    };
};
} // namespace

TEST_F(StoredCaptureTest, grows_while_the_page_is_read)
{
    auto const first = store("How to mend a lamp\nTake the old wick out\u200b.", 10);
    ASSERT_TRUE(first);
    EXPECT_EQ(first->title, "Lamps");
    EXPECT_EQ(text_of(*first), "How to mend a lamp\nTake the old wick out.");

    auto const second = store("Take the old wick out.\nPut the new wick in; password=hunter2 stays.", 20);
    EXPECT_EQ(second->artifact_id, first->artifact_id);
    EXPECT_EQ(second->first_seen_ms, first->first_seen_ms);
    EXPECT_EQ(text_of(*second),
        "How to mend a lamp\n\nTake the old wick out.\n\nPut the new wick in; password=[SECRET_REDACTED] stays.");

    auto const next_day = store("Another way to mend a lamp", 36);
    EXPECT_NE(next_day->artifact_id, first->artifact_id);
    EXPECT_EQ(text_of(*second).substr(0, 18), "How to mend a lamp"); // stays as well

    auto const actions = storage::list_work_actions(*storage, VaultId(), std::nullopt, 10).value();
    ASSERT_EQ(actions.size(), 3u);
    EXPECT_EQ(actions[2].summary, "Captured viewport: Lamps");
}

TEST_F(StoredCaptureTest, leaves_what_was_read_before_alone)
{
    auto const grown = store("How to mend a lamp at home", 10);
    store("How to mend a lamp at home\nTake the old wick out.", 12);
    store("How to mend a lamp at home", 60);
    EXPECT_EQ(text_of(*grown), "How to mend a lamp at home\n\nTake the old wick out.");

    // As a damaged disk leaves it.
    ASSERT_TRUE(storage->write({}, [](storage::Connection& db) {
        return db.run("UPDATE document_chunks_v2 SET raw_text = 'enc:v1:00' WHERE raw_text <> ''");
    }));
    EXPECT_NE(store("Trim the new wick before you light it", 61)->artifact_id, grown->artifact_id);
    EXPECT_EQ(storage
                  ->read({},
                      [](storage::Connection& db) {
                          return db.one<int>("SELECT COUNT(*) FROM document_chunks_v2 WHERE raw_text = 'enc:v1:00'");
                      })
                  .value(),
        2);
}

TEST_F(StoredCaptureTest, an_edit_is_one_however_long_it_took)
{
    capture = {.source = "plan.md - Mousepad", .title = "plan.md - Mousepad", .app_name = "mousepad"};
    store("The roof is mended in May.", 10);
    store("The roof is mended in June.", 60);
    auto const actions = storage::list_work_actions(*storage, VaultId(), std::nullopt, 10).value();
    EXPECT_EQ(actions.at(0).summary, "Edited plan.md (+1/-1 lines)");
}

TEST_F(StoredCaptureTest, leaves_nothing_of_a_longer_text_behind)
{
    std::string const key = "-----BEGIN PRIVATE KEY-----\n"
        + test::repeated("MIIEvQIBADANBgkqhkiG9w0BAQEFAASCMIIEvQIBADANBgkqhkiG9w0BAQEFAASC\n", 40)
        + "-----END PRIVATE KEY-----\nbehind it";
    auto const stored = store("A key on a page\n" + key, 10);
    std::string const text = text_of(*stored);
    EXPECT_FALSE(text::contains(text, "MIIE")) << text;
    EXPECT_TRUE(text::contains(text, "behind it"));
}

TEST_F(StoredCaptureTest, keeps_no_dialogs)
{
    EXPECT_FALSE(store("too short", 10));
    capture.source = "Save As";
    EXPECT_FALSE(store("A text that is long enough to be kept", 10));
    capture.source = " \u200b ";
    EXPECT_FALSE(store("A text that is long enough to be kept", 10));
}
