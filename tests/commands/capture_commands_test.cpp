#include "storage/vaults/protected_settings.h"
#include "support/command_test.h"
#include "support/git_repository.h"

#include <fstream>
#include <gmock/gmock.h>
#include <unistd.h>

using namespace vembra;
using testing::AllOf;
using testing::Contains;
using testing::HasSubstr;
using testing::Not;
using Json = nlohmann::json;

using CaptureCommandsTest = test::CommandTest;

TEST_F(CaptureCommandsTest, copied_text_is_kept_without_its_secrets)
{
    Json const request = {{"text", "redis://:s3cret@cache:6379 is the address, says ann@harbour.org"},
        {"sourceAppName", "xterm"}, {"sourceWindowTitle", "notes"}, {"sourceUrl", "HTTPS://Docs.Example/a"},
        {"targetVaultId", " Personal "}};
    Json const captured = call("capture_smart_clipboard", {{"req", request}});
    EXPECT_EQ(captured["provenance"]["targetVaultId"], "personal") << captured;
    Json const notes = call("list_decisions", Json::object());
    ASSERT_EQ(notes.size(), 1u);
    EXPECT_EQ(notes[0]["id"], captured["persistedRecordId"]);
    EXPECT_EQ(notes[0]["category"], "smart_clipboard");
    EXPECT_THAT(std::string(notes[0]["content"]), AllOf(HasSubstr("ann@harbour.org"), Not(HasSubstr("s3cret"))));
    EXPECT_THAT(std::string(call("capture_smart_clipboard", {{"req", {{"text", "x"}}}})), HasSubstr("sourceAppName"));
}

TEST_F(CaptureCommandsTest, a_project_is_inspected_by_its_folder_or_its_name)
{
    test::GitRepository repository(home.path() / "Apollo");
    repository.write("plan.txt", "Land.");
    repository.git("add .");
    EXPECT_EQ(call("inspect_git_workspace", {{"path", "apollo"}}), Json());
    Json const inspected = call("inspect_git_workspace", {{"path", repository.folder().string()}});
    EXPECT_EQ(inspected["projectName"], "Apollo");
    EXPECT_EQ(inspected["stagedFiles"], Json({"A plan.txt"}));
    EXPECT_EQ(call("inspect_git_workspace", {{"path", "apollo"}})["repoRoot"], inspected["repoRoot"]);
}

TEST_F(CaptureCommandsTest, whoever_has_a_file_open_is_found)
{
    std::string const path = home.path() / "open.txt";
    std::ofstream const file(path);
    EXPECT_THAT(call("find_processes_locking_file", {{"filePath", path}}), Contains(getpid()));
    EXPECT_THAT(call("get_process_open_documents", {{"pid", 0}}), testing::IsEmpty());
    EXPECT_EQ(call("find_processes_locking_file", {{"filePath", "/gone"}}),
        "The specified file does not exist on disk: /gone");
}

TEST_F(CaptureCommandsTest, the_browser_clipper_is_paired_with_the_latest_token)
{
    std::string const first = call("pair_mv3_browser_clipper", Json::object());
    std::string const token = call("pair_mv3_browser_clipper", Json::object());
    EXPECT_THAT(token, testing::MatchesRegex("[0-9a-f]+"));
    EXPECT_EQ(token.size(), 64u);
    EXPECT_NE(token, first);
    auto const kept = storage::get_protected_setting(daemon->storage(), "mv3_clipper_pairing_token_v1").value();
    EXPECT_EQ(text_of(kept->view()), token);
}
