#include "ingestor/ingestor.h"

#include "base/path_text.h"
#include "ingestor/folder.h"
#include "platform/data_folders.h"
#include "rules/privacy.h"
#include "storage/activity/work_actions.h"
#include "support/picture.h"
#include "support/temporary_storage.h"

#include <fmt/format.h>
#include <fstream>
#include <gtest/gtest.h>
#include <map>
#include <thread>

using namespace vembra;
using storage::Connection;
using storage::DocumentArtifact;
using storage::DocumentChunkV2;

namespace {
class IngestorTest : public testing::Test {
protected:
    std::filesystem::path write(std::string const& name, std::string_view content)
    {
        std::filesystem::path const path = storage.home() / name;
        std::ofstream(path, std::ios::binary) << content;
        return path;
    }

    Result<std::optional<DocumentArtifact>> ingest(std::filesystem::path const& path)
    {
        return ingestor.ingest_document({.path = path, .now_ms = ++now});
    }

    std::vector<DocumentChunkV2> chunks(DocumentArtifact const& artifact)
    {
        return storage::load_artifact_chunks_v2(*storage, artifact.artifact_id).value();
    }

    int64_t count(std::string const& table)
    {
        return storage->read(
                          VaultId(), [&](Connection& db) { return db.one<int64_t>("SELECT COUNT(*) FROM " + table); })
            .value();
    }

    test::TemporaryStorage storage;
    ingestor::Ingestor ingestor {storage.shared(), "dev_test"};
    int64_t now = 1000;
};
} // namespace

TEST_F(IngestorTest, stores_a_text_file_as_passages)
{
    auto const path = write("plan_for-may.md", "# Garden\nPlant the roses.\n\n# House\nPaint the door.\n");
    DocumentArtifact const artifact = ingest(path).value().value();
    EXPECT_EQ(artifact.title, "Garden");
    EXPECT_EQ(artifact.artifact_id, "doc_" + artifact.content_blake3.substr(0, 16));
    EXPECT_TRUE(artifact.metadata_json->starts_with(
        R"({"extractionTelemetry":{"extractionTier":1,"detectedEncoding":"utf-8","usedOcr":false,"tableCount":0,"warnings":[],"passwordLocked":false},"reader":"markdown )"));
    auto const stored = chunks(artifact);
    ASSERT_EQ(stored.size(), artifact.chunk_count);
    EXPECT_NE(stored[0].raw_text.find("Plant the roses."), std::string::npos);
    EXPECT_TRUE(stored[0].contextual_text.starts_with("[Document: Garden | ")) << stored[0].contextual_text;
}

TEST_F(IngestorTest, takes_personal_data_out_where_the_vaults_rules_say_so_or_cannot_be_read)
{
    auto const is_kept = [&](char const* profile_change) {
        EXPECT_TRUE(storage->write_system([&](Connection& db) { return db.execute(profile_change); }));
        auto const path = write("note.txt", "Call 555-123-4567 or ann@example.org on day " + std::to_string(now));
        return chunks(ingest(path).value().value())[0].raw_text.find("555-123-4567 or ann@example.org")
            != std::string::npos;
    };
    EXPECT_TRUE(is_kept("UPDATE vault_profiles SET compliance_mode = 'soc2Audit'"));
    EXPECT_FALSE(is_kept("UPDATE vault_profiles SET compliance_mode = 'HIPAA'"));
    ASSERT_TRUE(storage->write_system(
        [](Connection& db) { return db.execute("UPDATE vault_profiles SET compliance_mode = 'standard'"); }));
    auto const unchanged = chunks(ingest(storage.home() / "note.txt").value().value());
    EXPECT_NE(unchanged[0].raw_text.find("ann@example.org"), std::string::npos);
    EXPECT_FALSE(is_kept("ALTER TABLE vault_profiles RENAME COLUMN compliance_mode TO lost"));
}

TEST_F(IngestorTest, reads_nothing_again_until_the_file_changes)
{
    auto const path = write("a.txt", "First version about roses.");
    auto const first = ingest(path).value().value();
    auto const second = ingest(path).value().value();
    EXPECT_EQ(second.artifact_id, first.artifact_id);
    EXPECT_EQ(second.first_seen_ms, first.first_seen_ms);
    EXPECT_GT(second.last_accessed_ms, first.last_accessed_ms);

    write("a.txt", "Second version about tulips.");
    auto const third = ingest(path).value().value();
    EXPECT_NE(third.artifact_id, first.artifact_id);
    EXPECT_EQ(count("document_artifacts"), 1);
    EXPECT_EQ(count("document_chunks"), 1);
    EXPECT_EQ(count("document_chunks_v2"), 1);
    EXPECT_EQ(count("document_chunks_fts_v2 WHERE document_chunks_fts_v2 MATCH 'roses'"), 0);
    EXPECT_EQ(count("document_chunks_fts_v2 WHERE document_chunks_fts_v2 MATCH 'tulips'"), 1);
}

TEST_F(IngestorTest, reads_a_document_again_that_lost_its_passages)
{
    auto const path = write("a.txt", "About roses.");
    auto const artifact = ingest(path).value().value();
    ASSERT_TRUE(storage->write(VaultId(), [](Connection& db) -> Result<void> {
        TRY(db.run("DELETE FROM document_chunks"));
        TRY(db.run("DELETE FROM document_chunks_v2"));
        return {};
    }));
    ASSERT_TRUE(ingest(path));
    EXPECT_EQ(chunks(artifact).size(), 1u);
}

TEST_F(IngestorTest, stores_a_damaged_passage_anew)
{
    auto const path = write("a.txt", "About roses.");
    auto const artifact = ingest(path).value().value();
    ASSERT_TRUE(storage->write(
        VaultId(), [](Connection& db) { return db.run("UPDATE document_chunks_v2 SET raw_text = 'enc:v1:00'"); }));
    ASSERT_FALSE(storage::load_artifact_chunks_v2(*storage, artifact.artifact_id));
    ASSERT_TRUE(ingest(path));
    EXPECT_EQ(chunks(artifact).at(0).raw_text, "About roses.");
}

TEST_F(IngestorTest, reads_a_document_again_once_its_reader_has_learnt_something)
{
    auto const path = write("a.txt", "About roses.");
    auto const artifact = ingest(path).value().value();
    // Another of the user's computers may have a newer program.
    for (auto const& [reader, heading] : {std::pair("plainText 99", "as it was read"), {"plainText 1", "Section"}}) {
        ASSERT_TRUE(storage->write(VaultId(), [&](Connection& db) -> Result<void> {
            TRY(db.run(
                "UPDATE document_artifacts SET metadata_json = json_set(metadata_json, '$.reader', ?1)", reader));
            TRY(db.run("UPDATE document_chunks_v2 SET section_heading = 'as it was read'"));
            return {};
        }));
        ingest(path).value();
        EXPECT_EQ(chunks(artifact).at(0).section_heading, heading) << reader;
    }
    EXPECT_EQ(count("work_actions"), 0); // the user has changed nothing
}

TEST_F(IngestorTest, an_empty_file_of_any_kind_has_no_text)
{
    for (std::string const extension : {"pdf", "docx", "pptx", "xlsx", "html", "eml", "odt", "epub", "rtf", "doc"}) {
        auto const artifact = ingest(write("empty." + extension, "")).value().value();
        EXPECT_TRUE(chunks(artifact).at(0).raw_text.starts_with("No extractable text layer found")) << extension;
    }
}

TEST_F(IngestorTest, leaves_out_of_the_title_what_is_left_out_of_the_text)
{
    EXPECT_TRUE(storage->write_system(
        [](Connection& db) { return db.execute("UPDATE vault_profiles SET compliance_mode = 'hipaaStrict'"); }));
    std::string const page = "<title>Patient: John Smith, born 1950-02-03</title><p>He is well.</p>";
    EXPECT_EQ(ingest(write("a.html", page)).value()->title, "[REDACTED_PHI_PATIENT], born [REDACTED_PHI_DATE]");
}

TEST_F(IngestorTest, records_edits_of_known_documents_only)
{
    std::string text;
    for (int i = 0; i < 200; ++i)
        text += "val line" + std::to_string(i) + " = " + std::to_string(i) + "\n";
    auto const path = write("a.kt", text); // cut into windows that overlap
    ingest(path).value();
    EXPECT_EQ(count("work_actions"), 0);

    text.replace(text.find("val line47 = 47"), 15, "val changed = 47; token = \"0123456789\"");
    write("a.kt", text);
    ingest(path).value();
    ingest(path).value();
    auto const actions = storage::list_work_actions(*storage, VaultId(), {}, 10).value();
    ASSERT_EQ(actions.size(), 1u);
    EXPECT_EQ(actions[0].summary, "Edited a.kt (+1/-1 lines)");
    EXPECT_EQ(actions[0].diff_patch,
        "@@ -47,3 +47,3 @@\n val line46 = 46\n-val line47 = 47\n+val changed = 47; "
        "token = \"[SECRET_REDACTED]\"\n val line48 = 48");

    ingest(write("a.md", "# Garden\n## Roses\nRed.\n## Tulips\nYellow.")).value();
    ingest(write("a.md", "# My garden\n## Roses\nRed.\n## Tulips\nYellow.")).value();
    EXPECT_EQ(
        storage::list_work_actions(*storage, VaultId(), {}, 1).value().at(0).summary, "Edited a.md (+1/-1 lines)");
}

TEST_F(IngestorTest, a_mailbox_that_grew_stores_only_the_new_messages)
{
    auto const message = [](std::string const& subject) { return "From a\nSubject: " + subject + "\n\nText.\n\n"; };
    auto const first = ingest(write("inbox", message("One") + message("Two"))).value().value();
    auto const stamps = [&] {
        std::vector<std::string> result;
        for (DocumentChunkV2 const& chunk : chunks(first))
            result.push_back(*chunk.section_heading + " " + std::to_string(chunk.created_at_ms));
        return result;
    };
    ASSERT_EQ(stamps(), (std::vector<std::string> {"One 1001", "Two 1001"}));
    auto const second = ingest(write("inbox", message("One") + message("Two") + message("Three"))).value().value();
    EXPECT_EQ(second.artifact_id, first.artifact_id);
    EXPECT_NE(second.content_blake3, first.content_blake3);
    EXPECT_EQ(stamps(), (std::vector<std::string> {"One 1001", "Two 1001", "Three 1002"}));

    ingest(write("copy", message("One") + message("Two") + message("Three"))).value();
    ingest(write("inbox", message("One"))).value();
    EXPECT_NE(ingest(storage.home() / "copy").value()->artifact_id, first.artifact_id); // it still has all three
}

TEST_F(IngestorTest, stores_a_whole_folder_and_tells_what_became_of_each_file)
{
    std::filesystem::create_directories(storage.home() / "folder" / ".git");
    for (int i = 0; i < 200; ++i)
        write(fmt::format("folder/{}.txt", i), fmt::format("Text of file {}.", i));
    write("folder/broken.docx", "no archive");
    write("folder/.git/config", "hidden");
    write("folder/a.tmp", "of a program");
    std::vector<ingestor::IngestRequest> requests;
    for (auto const& path : ingestor::list_documents(storage.home() / "folder").documents)
        requests.push_back({.path = path, .now_ms = 5});
    requests.push_back({.path = storage.home() / "missing.txt"});

    std::map<std::string, int> outcomes;
    ingestor.ingest_documents(requests, [&](ingestor::IngestRequest const&, auto const& stored) {
        ++outcomes[!stored ? stored.error().message.substr(0, 25) : *stored ? "stored" : "skipped"];
    });
    EXPECT_EQ(
        outcomes, (std::map<std::string, int> {{"stored", 200}, {"skipped", 1}, {"Invalid .docx ZIP archive", 1}}));
    EXPECT_EQ(count("document_chunks_fts_v2 WHERE document_chunks_fts_v2 MATCH 'file'"), 200);
}

TEST_F(IngestorTest, renamed_files_keep_their_texts)
{
    auto const folder = storage.home() / "book";
    std::filesystem::create_directory(folder);
    auto const chapter = [&](int number) { return folder / fmt::format("{:02}.md", number); };
    auto const add_folder = [&] {
        now = now_ms(); // files know when they were moved
        std::vector<ingestor::IngestRequest> requests;
        for (auto const& path : ingestor::list_documents(folder).documents)
            requests.push_back({.path = path, .now_ms = ++now});
        ingestor.ingest_documents(requests, [](auto&, auto const& stored) { EXPECT_TRUE(stored.value()); });
        std::map<std::string, std::string> texts;
        auto const documents = storage::list_document_artifacts(*storage, VaultId(), 100).value();
        for (DocumentArtifact const& document : documents)
            texts[document.file_path_or_url] = chunks(document).at(0).raw_text;
        return texts;
    };
    std::map<std::string, std::string> expected;
    for (int i = 1; i <= 40; ++i) {
        write("book/" + chapter(i).filename().string(), fmt::format("Chapter of day {}.", i));
        expected[chapter(i + 1)] = fmt::format("Chapter of day {}.", i);
    }
    add_folder();
    for (int i = 40; i > 0; --i)
        std::filesystem::rename(chapter(i), chapter(i + 1));
    write("book/01.md", "A preface.");
    expected[chapter(1)] = "A preface.";
    EXPECT_EQ(add_folder(), expected);

    std::filesystem::rename(chapter(2), folder / "swap");
    std::filesystem::rename(chapter(3), chapter(2));
    std::filesystem::rename(folder / "swap", chapter(3));
    std::swap(expected[chapter(2)], expected[chapter(3)]);
    ingest(chapter(2)).value(); // the one that its user looks at
    EXPECT_EQ(add_folder(), expected);
}

TEST_F(IngestorTest, a_new_file_under_the_name_of_a_moved_one_takes_only_its_name)
{
    std::filesystem::create_directories(storage.home() / "notes/old");
    auto const plan = write("notes/plan.md", "About roses.");
    auto const ingest_now = [&] {
        now = now_ms(); // files know when they were moved
        ingest(plan).value();
    };
    ingest_now();
    for (std::string const kept : {"notes/old/plan.md", "plan of May.md"}) {
        std::filesystem::rename(plan, storage.home() / kept);
        write("notes/plan.md", "About tulips, " + kept);
        ingest_now();
        EXPECT_EQ(count("document_chunks_fts_v2 WHERE document_chunks_fts_v2 MATCH 'roses'"), 1);
        EXPECT_EQ(count("document_artifacts WHERE file_path_or_url = '" + (storage.home() / kept).string() + "'"), 1);
        std::filesystem::rename(storage.home() / kept, plan);
        ingest_now();
        EXPECT_EQ(count("document_artifacts"), 1); // tulips are nowhere
    }
}

TEST_F(IngestorTest, what_was_taken_out_of_a_file_goes_whatever_copies_lie_around)
{
    auto const plan = write("plan.md", "The rent is 900.");
    auto const let_time_pass = [] { std::this_thread::sleep_for(std::chrono::milliseconds(30)); }; // for the files' own
    std::filesystem::copy_file(plan, storage.home() / "older copy.md"); // nobody adds it
    let_time_pass();
    now = now_ms();
    ingest(plan).value();
    let_time_pass();
    std::filesystem::copy_file(plan, storage.home() / "newer copy.md");
    write("plan.md", "About tulips.");
    ingest(plan).value();
    EXPECT_EQ(count("document_artifacts"), 1);
    EXPECT_EQ(count("document_chunks_fts_v2 WHERE document_chunks_fts_v2 MATCH 'rent'"), 0);
}

TEST_F(IngestorTest, files_named_in_another_encoding_are_told_apart)
{
    std::map<std::string, std::string> titles;
    for (std::string const name : {"caf\xe9.txt", "caf\xe8.txt", "caf\xef\xbf\xbd.txt"}) {
        auto const path = write(name, "About " + std::to_string(now));
        auto const artifact = ingest(path).value().value();
        EXPECT_EQ(path_of_text(artifact.file_path_or_url), path);
        titles[artifact.file_path_or_url] = artifact.title;
    }
    EXPECT_EQ(count("document_artifacts"), 3);
    EXPECT_EQ(titles[text_of_path(storage.home() / "caf\xe9.txt")], "Café");
}

TEST_F(IngestorTest, a_rule_for_titles_holds_for_the_title_that_a_document_gives_itself)
{
    rules::publish_privacy_rules({{"divorce", rules::PrivacyRuleKind::TitleKeyword}});
    EXPECT_FALSE(ingest(write("letter.md", "# Divorce\n\nDear Ada")).value());
    EXPECT_TRUE(ingest(write("plan.md", "# Garden\n\nAfter the divorce")).value());
    rules::publish_privacy_rules({});
}

TEST_F(IngestorTest, skips_what_is_no_document)
{
    EXPECT_EQ(ingest(storage.home() / "missing.txt").value(), std::nullopt);
    EXPECT_EQ(ingest(storage.home()).value(), std::nullopt);
    EXPECT_EQ(ingest(write("yarn.lock", "text")).value(), std::nullopt);
}

TEST_F(IngestorTest, finds_a_document_where_it_was_seen_last)
{
    auto const path = write("a.txt", "About roses.");
    ingest(path).value();
    auto const copy = write("red-roses.txt", "About roses.");
    EXPECT_EQ(ingest(copy).value()->file_path_or_url, copy.string());
    EXPECT_EQ(ingest(copy).value()->title, "Red Roses");
    write("a.txt", "About tulips.");
    ingest(path).value();
    EXPECT_EQ(count("document_artifacts"), 2); // the copy still says what it said

    write("a.txt", "About roses.");
    ingest(path).value();
    EXPECT_EQ(count("document_artifacts"), 1); // nothing says anything else any more
    EXPECT_EQ(count("document_chunks_fts_v2 WHERE document_chunks_fts_v2 MATCH 'tulips'"), 0);
}

TEST_F(IngestorTest, an_edited_copy_leaves_the_original_its_text)
{
    auto const original = write("a.txt", "About roses.");
    ingest(original).value();
    auto const copy = write("copied.txt", "About roses.");
    ingest(copy).value();
    write("copied.txt", "About tulips.");
    ingest(copy).value();
    EXPECT_EQ(count("document_chunks_fts_v2 WHERE document_chunks_fts_v2 MATCH 'roses'"), 1);
    EXPECT_EQ(count("document_artifacts WHERE title = 'A' AND file_path_or_url = '" + original.string() + "'"), 1);

    // A file that was moved is no copy.
    auto const moved = storage.home() / "moved.txt";
    std::filesystem::rename(original, moved);
    ingest(moved).value();
    write("moved.txt", "About oaks.");
    ingest(moved).value();
    EXPECT_EQ(count("document_chunks_fts_v2 WHERE document_chunks_fts_v2 MATCH 'roses'"), 0);
}

TEST_F(IngestorTest, vaults_know_nothing_of_each_others_documents)
{
    VaultId const organisation("org:acme");
    auto const shared = write("shared.txt", "About roses.");
    ASSERT_TRUE(ingestor.ingest_document({.path = shared, .vault = organisation, .now_ms = ++now}));
    auto const own = write("own.txt", "About roses.");
    EXPECT_EQ(ingest(own).value()->vault_id, "personal");
    EXPECT_EQ(count("document_chunks_v2"), 1);
    EXPECT_EQ(
        storage
            ->read(organisation,
                [](Connection& db) { return db.one<std::string>("SELECT file_path_or_url FROM document_artifacts"); })
            .value(),
        shared.string());
}

TEST_F(IngestorTest, a_document_has_one_path_however_it_is_written)
{
    auto const folder = storage.home() / "notes";
    std::filesystem::create_directory(folder);
    std::filesystem::create_directory_symlink("notes", storage.home() / "linked");
    std::filesystem::current_path(folder);
    for (std::string const& path : {folder.string() + "/todo.txt", std::string("./todo.txt"), std::string("todo.txt"),
             folder.string() + "//../notes/todo.txt", storage.home().string() + "/linked/../notes/todo.txt"}) {
        write("notes/todo.txt", "Water the roses, day " + std::to_string(now));
        EXPECT_EQ(ingest(path).value()->file_path_or_url, (folder / "todo.txt").string());
        EXPECT_EQ(count("document_artifacts"), 1) << path;
    }
    std::filesystem::current_path("/");
}

TEST_F(IngestorTest, never_opens_what_belongs_to_the_program)
{
    ASSERT_TRUE(ingest(write("a.txt", "About roses.")));
    auto const data = storage.database_path().parent_path();
    std::filesystem::create_symlink(data / "vaults" / "personal.db", storage.home() / "notes.txt");
    std::ofstream(data / "notes.txt") << "A folder that the user has chosen may hold documents too.";
    for (auto const& [path, is_stored] : {std::pair(storage.database_path(), false),
             std::pair(std::filesystem::path(storage.database_path().string() + "-wal"), false),
             std::pair(data / "vaults" / "personal.db.key", false), std::pair(storage.home() / "notes.txt", false),
             std::pair(*platform::secrets_folder() / ".master_key", false), std::pair(data / "notes.txt", true)}) {
        ASSERT_TRUE(std::filesystem::exists(path)) << path;
        EXPECT_EQ(ingest(path).value().has_value(), is_stored) << path;
    }
}

TEST_F(IngestorTest, keeps_a_private_key_out_that_runs_through_several_sections)
{
    std::string key = "# Key\n-----BEGIN RSA PRIVATE KEY-----\n";
    for (int i = 0; i < 60; ++i)
        key += "MIIEpAIBAAKCAQEA" + std::string(40, char('a' + i % 26)) + "\n";
    key += "-----END RSA PRIVATE KEY-----\nThe end of the file.\n";
    // Plain text is searched for keys before it is cut, a page only afterwards.
    for (auto const& [name, content] : {std::pair("key.yaml", key), std::pair("key.html", "<pre>" + key + "</pre>")}) {
        auto const artifact = ingest(write(name, content)).value().value();
        for (DocumentChunkV2 const& chunk : chunks(artifact))
            EXPECT_EQ(chunk.contextual_text.find("MIIEp"), std::string::npos) << name;
    }
}

TEST_F(IngestorTest, reads_the_text_in_pictures)
{
    auto const artifact = ingest(write("scan.png", test::picture_of({"The harbour was quiet."}))).value().value();
    EXPECT_NE(artifact.metadata_json->find(R"("extractionTier":3,"detectedEncoding":"binary/image","usedOcr":true)"),
        std::string::npos);
    EXPECT_EQ(chunks(artifact).at(0).raw_text, "The harbour was quiet.");
}

TEST_F(IngestorTest, compressed_files_leave_no_noise)
{
    auto const artifact = *ingest(write("old.gz", "\x1f\x8b\b\b\1\2 xKqZt7\4\xfe\xff")).value();
    EXPECT_TRUE(chunks(artifact).at(0).raw_text.starts_with("No extractable text layer found"));
}

TEST_F(IngestorTest, answers_clearly_for_odd_files)
{
    struct Case {
        char const* name;
        std::string content;
        char const* encoding;
        char const* text;
    };
    std::string const binary = std::string(400, '\0') + "libexample.so" + std::string(400, '\1');
    Case const CASES[] = {
        {"empty.txt", "", "utf-8", "No extractable text layer found"},
        {"blank.txt", " \n \n", "utf-8", "No extractable text layer found"},
        {"binary.txt", binary, "binary/unstructured", "Extracted Header Strings: libexample.so"},
        {"latin.txt", "caf\xe9 au lait, s'il vous pla\xeet", "windows-1252", "café au lait"},
        {"odd\n\xff name.txt", "About roses.", "utf-8", "About roses."},
    };
    for (Case const& c : CASES) {
        auto const artifact = ingest(write(c.name, c.content)).value();
        ASSERT_TRUE(artifact) << c.name;
        EXPECT_NE(artifact->metadata_json->find(c.encoding), std::string::npos) << *artifact->metadata_json;
        auto const stored = chunks(*artifact);
        ASSERT_EQ(stored.size(), 1u) << c.name;
        EXPECT_NE(stored[0].raw_text.find(c.text), std::string::npos) << stored[0].raw_text;
    }
    EXPECT_EQ(ingest(write("short.dcm", "No picture.")).error().message,
        "Not a valid DICOM file (missing DICM magic at offset 128)");
}
