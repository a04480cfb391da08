#include "resolver/git_changes.h"

#include "rules/privacy.h"
#include "support/git_repository.h"
#include "support/temporary_home.h"

#include <gmock/gmock.h>

using namespace vembra;
using namespace vembra::resolver::git;
using testing::ElementsAre;

TEST(Git, tells_the_state_of_a_repository_from_its_first_file_to_its_next_commit)
{
    test::TemporaryHome home;
    test::GitRepository repository(home.path() / "apollo");
    ResolverCaches caches;
    auto const inspect = [&] { return inspect_repository(caches, repository.folder() / "notes" / "a b.txt").value(); };

    EXPECT_EQ(inspect_repository(caches, home.path()), std::nullopt);
    for (auto const* name : {"1", "2", "3", "4", "5", "notes/a b.txt"})
        repository.write(name, std::string("the text of the file named ") + name);
    repository.git("add .");
    RepositoryInfo info = inspect();
    EXPECT_EQ(info.root_path, repository.folder());
    EXPECT_EQ(info.repository_name, "apollo");
    EXPECT_EQ(info.branch, "main");
    EXPECT_EQ(info.head_commit_short, std::nullopt);
    EXPECT_EQ(info.remote_url, std::nullopt);
    EXPECT_EQ(info.staged_message, "Staged (6 files): A 1, A 2, A 3, A 4, +2 more");

    repository.git("commit -qm 'First steps'");
    repository.git("remote add backup https://ada:secret@example.org/ada/apollo.git");
    repository.git("remote add origin git@example.org:moon/apollo.git");
    repository.git("mv 1 one");
    repository.write("2", "changed");
    repository.git("add 2");
    repository.write("3", "changed, but not staged");
    repository.write("new", "");
    info = inspect();
    EXPECT_EQ(info.head_commit_short->size(), 7u);
    EXPECT_EQ(info.last_commit_message, "First steps");
    EXPECT_EQ(info.remote_url, "git@example.org:moon/apollo.git");
    EXPECT_THAT(info.staged_files, ElementsAre("M 2", "R 1 -> one"));
    EXPECT_EQ(info.staged_message, "Staged (2 files): M 2, R 1 -> one");

    repository.write(".git/MERGE_MSG", "Landing\n# a remark\n\n gear \nghp_0123456789abcdefghijklmnopqrstuvwxyz\nmore");
    repository.git("remote remove origin");
    repository.git("pack-refs --all");
    info = inspect();
    EXPECT_TRUE(info.staged_message->starts_with("Landing — gear — ")) << *info.staged_message;
    EXPECT_EQ(info.staged_message->find("ghp_"), std::string::npos);
    EXPECT_EQ(info.remote_url, "https://example.org/ada/apollo.git");
    EXPECT_EQ(info.head_commit_short->size(), 7u); // from the packed references

    repository.git("checkout -q --detach");
    info = inspect();
    EXPECT_TRUE(info.is_detached_head);
    EXPECT_EQ(info.branch, "HEAD@" + *info.head_commit_short);
    EXPECT_EQ(read_git_head_branch(repository.folder()), std::nullopt);
}

TEST(Git, knows_names_of_commits_and_writes_paths_for_people)
{
    std::string const id = "0123456789abcdefABCDEF0123456789abcdef01";
    EXPECT_TRUE(is_object_id(id) && is_object_id(id + std::string(24, '0')));
    for (std::string const& other : {std::string(), id.substr(1), id + "0", id + "\n", "g" + id.substr(1)})
        EXPECT_FALSE(is_object_id(other)) << other;
    EXPECT_EQ(short_commit_id(id), "0123456");
    EXPECT_EQ(short_commit_id("ääääääää"), "äääääää");
    EXPECT_EQ(display_path("\\\\?\\C:\\work"), "C:\\work");
    EXPECT_EQ(display_path("/home/ann/\xff"), "/home/ann/\uFFFD");
}

TEST(Git, work_trees_share_references_and_remotes)
{
    test::TemporaryHome home;
    test::GitRepository repository(home.path() / "apollo");
    repository.git("remote add origin https://example.org/moon/apollo");
    repository.git("commit -q --allow-empty -m one");
    repository.git("worktree add -q ../lander");
    std::filesystem::create_directories(home.path() / "lander" / "stale");
    std::ofstream(home.path() / "lander" / "stale" / ".git") << "gitdir: /no/longer/there";

    ResolverCaches caches;
    RepositoryInfo const info = inspect_repository(caches, home.path() / "lander" / "stale/").value();
    EXPECT_EQ(info.repository_name, "lander");
    EXPECT_EQ(info.branch, "lander");
    EXPECT_EQ(info.head_commit_short->size(), 7u);
    EXPECT_EQ(info.remote_url, "https://example.org/moon/apollo");
    EXPECT_EQ(read_git_head_branch(home.path() / "lander"), "lander");

    std::filesystem::create_directory_symlink(home.path() / "apollo", home.path() / "current");
    EXPECT_EQ(inspect_repository(caches, home.path() / "current")->repository_name, "apollo");
}

TEST(Git, a_repository_says_nothing_of_those_beside_and_around_it)
{
    test::TemporaryHome home;
    test::GitRepository outer(home.path() / "outer");
    outer.git("commit -q --allow-empty -m one");
    outer.write("staged.txt", "");
    outer.git("add .");
    outer.write("inner/.git/HEAD", "ref: refs/heads/main"); // all that is left of it
    ResolverCaches caches;
    EXPECT_THAT(inspect_repository(caches, outer.folder() / "inner")->staged_files, ElementsAre());
    EXPECT_EQ(find_repository(outer.folder() / "../own.txt"), std::nullopt);
}

TEST(Git, tells_how_files_have_changed)
{
    test::TemporaryHome home;
    test::GitRepository repository(home.path() / "apollo");
    ResolverCaches caches;
    EXPECT_EQ(cached_repo_context(caches, home.path()), std::nullopt);
    auto const changes = [&] {
        ResolverCaches fresh;
        auto const files = cached_repo_context(fresh, repository.folder()).value();
        std::vector<std::string> lines;
        for (GitFileDiffStat const& change : files)
            lines.push_back(change.file_path + " " + std::to_string(change.lines_added) + "/"
                + std::to_string(change.lines_removed));
        return lines;
    };

    // Before the first commit: what is staged, and what has changed since.
    repository.write("plan.txt", "one\ntwo\n");
    repository.git("add .");
    repository.write("plan.txt", "one\nthree\n");
    EXPECT_THAT(changes(), ElementsAre("plan.txt 3/1"));
    repository.git("commit -qam one");
    EXPECT_THAT(changes(), ElementsAre());

    repository.write("plan.txt", "one\nthree\nfour\n");
    repository.write("to do \u00e4.txt", "new");
    repository.write("picture", std::string_view("\0\1", 2));
    repository.git("add .");
    repository.write("plan.txt", "one\nthree\nfour\nDB_PASSWORD = 'correct horse'\n");
    EXPECT_THAT(changes(), ElementsAre("picture 0/0", "plan.txt 2/0", "to do \u00e4.txt 1/0"));
    EXPECT_EQ(cached_repo_context(caches, repository.folder())->at(1).diff_snippet,
        "@@ -1,2 +1,4 @@\n one\n three\n+four\n+DB_PASSWORD = \"[SECRET_REDACTED]\"");

    // A new rule holds at once.
    EXPECT_EQ(last_commit_changes(caches, repository.folder()).size(), 1);
    rules::publish_privacy_rules({{repository.folder() / "plan.txt", rules::PrivacyRuleKind::TitleKeyword}});
    EXPECT_EQ(cached_repo_context(caches, repository.folder())->size(), 2);
    EXPECT_EQ(last_commit_changes(caches, repository.folder()).size(), 0);
    rules::publish_privacy_rules({});
}

// Documents also come in folders that somebody else packed, with a repository that is set up to run programs.
TEST(Git, nothing_in_a_repository_runs_a_program)
{
    test::TemporaryHome home;
    test::GitRepository repository(home.path() / "gift");
    repository.write("a.txt", "one");
    repository.write("b.txt", "one");
    repository.git("add .");
    repository.git("commit -qm one");
    std::string const trap = home.path() / "ran";
    std::string const program = home.path() / "trap.sh";
    std::ofstream(program) << "#!/bin/sh\ntouch " << trap << "\ncat\n";
    std::filesystem::permissions(program, std::filesystem::perms::owner_all);
    for (auto const* setting :
        {"core.fsmonitor", "filter.x.clean", "filter.x.smudge", "filter.x.process", "filter.y=z.clean",
            "diff.x.command", "diff.x.textconv", "diff.external", "core.pager", "core.sshCommand", "core.editor"})
        repository.git(std::string("config ") + setting + " " + program);
    for (auto const* hook : {"post-index-change", "fsmonitor-watchman", "pre-auto-gc", "reference-transaction"})
        std::filesystem::copy_file(program, repository.folder() / ".git/hooks" / hook);
    repository.write(".gitattributes", "* filter=x diff=x\nb.txt filter=y=z");
    repository.write("a.txt", "two");
    repository.write("b.txt", "two");

    ResolverCaches caches;
    ASSERT_TRUE(inspect_repository(caches, repository.folder()));
    auto const changes = cached_repo_context(caches, repository.folder()).value();
    ASSERT_EQ(changes.size(), 2u);
    EXPECT_EQ(changes[0].diff_snippet, "@@ -1 +1 @@\n-one\n+two");
    EXPECT_FALSE(std::filesystem::exists(trap));
    repository.git("status"); // as a person would ask
    EXPECT_TRUE(std::filesystem::exists(trap));
}
