#include "base/text.h"
#include "daemon/capture/content_capture.h"
#include "daemon/capture/tracker.h"
#include "daemon/care/gdpr_export.h"
#include "storage/databases/connection.h"
#include "support/command_test.h"
#include "support/git_repository.h"
#include "support/one_of_each.h"

#include <gmock/gmock.h>

using namespace vembra;
using testing::IsEmpty;
using testing::Not;
using Places = std::set<std::string>;

namespace {
// Words that somebody's work brings in, each in a way of its own, are looked for after it is forgotten. Those about the
// quagga belong to a folder.
struct Forgetting : test::CommandTest {
    Forgetting()
        : folder(home.path() / "QuaggaFolder")
    {
        folder.write("quaggafile.md", "# The quaggatext\n\nNobody has seen one for years, says Ann Quaggaauthor.\n");
        folder.git("add .");
        folder.git("commit -qm quaggacommit");
    }
    void see(std::string const& title, std::string const& program, std::optional<std::string> const& address = {})
    {
        for (int second = 0; second < 20; ++second) {
            collector::ForegroundSample sample {.title = title, .app_name = program, .browser_url = address};
            sample.sampled_at_ms = time_ms += SECOND_MS;
            daemon->activity().tick(sample);
            daemon->activity().wait();
        }
    }
    void work()
    {
        std::string const window = (folder.folder() / "quaggafile.md").native() + " - Mousepad";
        see(window, "mousepad");
        folder.write("quaggafile.md", "# The quaggatext\n\nquaggachange\n");
        see(window, "mousepad");
        ASSERT_TRUE(daemon->projects().extract("QuaggaFolder", {}));
        ASSERT_TRUE(daemon::capture_focused_content(*daemon,
            {"A heronpage in the grass", "herontitle", "firefox-esr", "https://heronhost.example/", {}, time_ms}));
        see("herontitle", "firefox-esr", "https://heronhost.example/");
        see("heronwindow", "gimp");
        daemon->worker().wait();
    }
    // "kg_entities: quaggafolder", and "export: …" for what somebody takes along.
    Places kept(std::string_view word)
    {
        Places found;
        auto const look = [&](std::string const& place, std::string_view text) {
            for (std::string const& one : test::texts_in(text::lower(text), word))
                found.insert(place + ": " + one);
        };
        auto const read = [&](storage::Connection& db, storage::ColumnCipher const& cipher) -> Result<void> {
            std::vector<std::pair<std::string, int>> tables;
            TRY(db.each("SELECT name, (SELECT COUNT(*) FROM pragma_table_info(t.name)) FROM sqlite_master t "
                        "WHERE type = 'table'",
                [&](storage::Row const& row) { tables.emplace_back(row.text(0), row.get<int>(1)); }));
            for (auto const& [table, columns] : tables) {
                TRY(db.each("SELECT * FROM " + table, [&](storage::Row const& row) {
                    for (int i = 0; i < columns; ++i)
                        look(table, cipher.open(row.text(0), row.text(i)).value_or(std::string(row.text(i))));
                }));
            }
            return {};
        };
        EXPECT_TRUE(daemon->storage().read({}, read));
        auto const archive = daemon::compliance::gather_gdpr_export(daemon->storage(), {}).value();
        look("export", daemon::compliance::build_gdpr_export_archive(archive));
        look("export", daemon::compliance::build_gdpr_export_report(archive));
        return found;
    }

    test::GitRepository folder;
    int64_t const begin_ms = now_ms() - 5 * MINUTE_MS;
    int64_t time_ms = begin_ms;
};
} // namespace

TEST_F(Forgetting, of_a_time_leaves_no_word_of_it)
{
    work();
    for (std::string const word : {"quaggafile", "quaggafolder", "quaggatext", "quaggaauthor", "quaggachange",
             "heronpage", "herontitle", "heronhost", "heronwindow"})
        EXPECT_THAT(kept(word), Not(IsEmpty())) << word;
    ASSERT_FALSE(call("gdpr_purge_data", {{"sinceMs", begin_ms}}).is_string());
    EXPECT_THAT(kept("quagga"), IsEmpty());
    EXPECT_THAT(kept("heron"), IsEmpty());
}

TEST_F(Forgetting, of_a_forbidden_folder_leaves_no_word_of_it)
{
    work();
    ASSERT_FALSE(call(
        "add_privacy_rule", {{"kind", "titleKeyword"}, {"pattern", folder.folder().native()}, {"purgeExisting", true}})
                     .is_string());
    EXPECT_THAT(kept("quagga"), IsEmpty());
    EXPECT_THAT(kept("heronwindow"), Not(IsEmpty()));
}

TEST_F(Forgetting, of_a_projects_last_document_leaves_no_word_of_the_project)
{
    auto const document = call("ingest_document_path", {{"filePath", folder.folder() / "quaggafile.md"}});
    daemon->worker().wait();
    ASSERT_TRUE(daemon->projects().extract("QuaggaFolder", {}));
    EXPECT_THAT(kept("quaggafolder"), Not(IsEmpty()));
    EXPECT_TRUE(call("delete_document", {{"artifactId", document["artifactId"]}}).is_null());
    EXPECT_THAT(kept("quagga"), IsEmpty());
}

TEST_F(Forgetting, of_an_hour_leaves_the_project_as_it_was_before)
{
    folder.write("plan.md", "# The heronplan\n\nHerons fish at the weir each morning.\n");
    folder.git("add .");
    folder.git("commit -qm plan");
    time_ms -= 5 * HOUR_MS;
    see((folder.folder() / "plan.md").native() + " - Mousepad", "mousepad");
    ASSERT_TRUE(daemon->storage().write({}, [&](storage::Connection& db) {
        return db.run("UPDATE document_artifacts SET first_seen_ms = ?1, last_accessed_ms = ?1", time_ms);
    }));
    time_ms = begin_ms;
    work();
    ASSERT_FALSE(call("gdpr_purge_data", {{"sinceMs", begin_ms - HOUR_MS}}).is_string());
    for (std::string const word : {"quaggafile", "quaggatext", "quaggaauthor", "quaggachange", "heronwindow"})
        EXPECT_THAT(kept(word), IsEmpty()) << word;
    EXPECT_THAT(kept("heronplan"), Not(IsEmpty()));
    EXPECT_THAT(kept("quaggafolder"), Not(IsEmpty()));
}
