#include "resolver/git_changes.h"

#include "base/pattern.h"
#include "base/text.h"
#include "resolver/git_command.h"
#include "rules/privacy.h"
#include "rules/secrets.h"

#include <algorithm>
#include <fmt/format.h>
#include <map>
#include <tuple>

namespace vembra::resolver::git {

namespace fs = std::filesystem;

namespace {
constexpr std::chrono::milliseconds PATIENCE(5000);
constexpr std::chrono::seconds REUSE_FOR(5);

using Snippets = std::map<std::string, std::string>;

// What has changed since the last commit. Before the first one there are only the staged and the other changes.
std::optional<std::string> ask_for_changes(fs::path const& root, std::vector<std::string> const& form,
    std::chrono::milliseconds patience, std::string_view since)
{
    std::vector<std::string> question {since == "HEAD" ? "diff-index" : "diff"};
    question.insert(question.end(), form.begin(), form.end());
    question.insert(question.end(),
        {"--no-renames", "--no-ext-diff", "--no-textconv", "--no-color", "--src-prefix=a/", "--dst-prefix=b/",
            "--ignore-submodules=dirty"});
    if (!since.empty())
        question.emplace_back(since);
    question.emplace_back("--");
    return ask_git_about_files(root, question, patience);
}

std::string_view unquoted(std::string_view path)
{
    return text::trim_chars(path, "\"");
}

// "12\t3\tsrc/mill.c"; a picture has "-" for both numbers.
std::vector<GitFileDiffStat> parse_numstat(std::string_view output)
{
    std::vector<GitFileDiffStat> files;
    for (std::string_view const line : text::lines(output)) {
        auto const parts = text::split(line, "\t");
        if (parts.size() < 3)
            continue;
        std::string_view const path = unquoted(text::trim(line.substr(parts[0].size() + parts[1].size() + 2)));
        if (!path.empty())
            files.push_back({text::repaired(path), text::number<uint32_t>(text::trim(parts[0])).value_or(0),
                text::number<uint32_t>(text::trim(parts[1])).value_or(0)});
    }
    return files;
}

// The file in "diff --git a/src/mill.c b/src/mill.c".
std::string path_in_header(std::string_view header)
{
    for (std::string_view const separator : {" b/", " \"b/"}) {
        if (size_t const at = header.find(separator); at != header.npos)
            return text::repaired(unquoted(header.substr(at + separator.size())));
    }
    return {};
}

Snippets parse_unified_diff(std::string_view output)
{
    constexpr std::string_view HEADER = "diff --git ";
    constexpr size_t MOST_LINES = 100;
    Snippets snippets;
    std::string* snippet = nullptr;
    size_t count = 0;
    for (std::string_view const line : text::lines(output)) {
        if (line.starts_with(HEADER)) {
            std::string const path = path_in_header(line.substr(HEADER.size()));
            snippet = path.empty() ? nullptr : &snippets[path];
            count = 0;
        } else if (snippet && count < MOST_LINES && text::starts_with_any(line, {"@@", "+", "-", " "})
            && !text::starts_with_any(line, {"--- ", "+++ "})) {
            (*snippet += count++ ? "\n" : "") += text::repaired(line);
        }
    }
    return snippets;
}

void attach(Snippets const& snippets, std::vector<GitFileDiffStat>& files)
{
    for (GitFileDiffStat& file : files) {
        if (auto const found = snippets.find(file.file_path); found != snippets.end() && !found->second.empty())
            file.diff_snippet = rules::redact_secrets(found->second);
    }
}

void attach_diff_snippets(fs::path const& root, std::vector<GitFileDiffStat>& files)
{
    Snippets snippets;
    if (auto const all = ask_for_changes(root, {"-p", "-U2"}, PATIENCE, "HEAD")) {
        snippets = parse_unified_diff(*all);
    } else {
        for (std::string_view const which : {"--cached", ""}) // a staged change goes before a later one
            snippets.merge(parse_unified_diff(ask_for_changes(root, {"-p", "-U2"}, PATIENCE, which).value_or("")));
    }
    attach(snippets, files);
}

std::vector<GitFileDiffStat> staged_diff_numstat(fs::path const& root)
{
    std::vector<GitFileDiffStat> files;
    if (auto const all = ask_for_changes(root, {"--numstat"}, PATIENCE, "HEAD")) {
        files = parse_numstat(*all);
    } else {
        for (std::string_view const which : {"--cached", ""}) {
            auto const changes = ask_for_changes(root, {"--numstat"}, PATIENCE, which).value_or("");
            for (GitFileDiffStat& file : parse_numstat(changes)) {
                auto const known = std::ranges::find(files, file.file_path, &GitFileDiffStat::file_path);
                if (known == files.end()) {
                    files.push_back(std::move(file));
                } else {
                    known->lines_added += file.lines_added;
                    known->lines_removed += file.lines_removed;
                }
            }
        }
    }
    if (!files.empty())
        attach_diff_snippets(root, files);
    return files;
}
} // namespace

// Rules may have changed since the files were read.
static std::vector<GitFileDiffStat> filtered(
    ResolverCaches const& caches, fs::path const& root, std::vector<GitFileDiffStat> files)
{
    std::erase_if(files, [&](GitFileDiffStat const& file) { return rules::is_file_blocked(root / file.file_path); });
    for (GitFileDiffStat& file : files) {
        if (caches.filter && file.diff_snippet)
            file.diff_snippet = caches.filter(root / file.file_path, *file.diff_snippet);
        if (file.diff_snippet && file.diff_snippet->empty())
            file.diff_snippet.reset();
    }
    return files;
}

std::optional<std::vector<GitFileDiffStat>> cached_repo_context(ResolverCaches& caches, fs::path const& path)
{
    auto const repository = find_repository(path);
    if (!repository)
        return std::nullopt;
    std::error_code ignored;
    auto const staged_at = fs::last_write_time(repository->git_dir / "index", ignored);
    auto const now = std::chrono::steady_clock::now();
    if (auto known = caches.changes.find(repository->root);
        known && known->staged_at == staged_at && now - known->at < REUSE_FOR)
        return filtered(caches, repository->root, std::move(known->files));
    auto files = staged_diff_numstat(repository->root);
    caches.changes.put(repository->root, {files, staged_at, now});
    return filtered(caches, repository->root, std::move(files));
}

// What a hunk holds is told by its first line: its own lines may look like anything.
static void parse_changed_files(std::string_view patch, std::vector<ChangedFile>& files)
{
    constexpr std::string_view OLD_FILE = "--- a/", NEW_FILE = "+++ b/";
    static Pattern const HUNK(R"(^@@ -\d+(?:,(\d+))? \+\d+(?:,(\d+))? @@)");
    ChangedFile* file = nullptr;
    bool was_committed = true;
    uint32_t removed = 0, added = 0; // lines that the hunk still has
    for (std::string_view const line : text::split(patch, "\n")) {
        if (removed + added > 0) {
            if (!text::starts_with_any(line, {"-", "+"}))
                continue; // "\ No newline at end of file"
            (line[0] == '-' ? removed : added) -= 1;
            if (file)
                file->patch.push_back(text::repaired(text::trim_end_chars(line, "\r")));
        } else if (line.starts_with("diff --git ")) {
            file = nullptr;
            was_committed = true;
        } else if (line.starts_with("new file mode ")) {
            was_committed = false;
        } else if (text::starts_with_any(line, {OLD_FILE, NEW_FILE})) { // a removed file has no second name
            std::string_view const path = text::trim_end_chars(line.substr(NEW_FILE.size()), "\t");
            auto const known = std::ranges::find(files, path, &ChangedFile::path);
            file = known == files.end() ? &files.emplace_back(ChangedFile {.path = std::string(path)}) : &*known;
            file->was_committed = was_committed;
        } else if (auto const hunk = HUNK.find(line)) {
            auto const count = [&](size_t group) {
                return (*hunk)[group].empty() ? 1 : text::number<uint32_t>((*hunk)[group]).value_or(0);
            };
            std::tie(removed, added) = std::pair(count(1), count(2));
            if (file) {
                file->lines_removed += removed;
                file->lines_added += added;
                file->patch.emplace_back((*hunk)[0]);
            }
        }
    }
}

std::optional<std::vector<ChangedFile>> read_changed_files(RepositoryLocation const& repository)
{
    auto const is_at_work = [&] {
        std::error_code ignored;
        return fs::exists(repository.git_dir / "index.lock", ignored);
    };
    if (is_at_work())
        return std::nullopt;
    std::vector<ChangedFile> files;
    if (auto const all = ask_for_changes(repository.root, {"-p", "-U0"}, PATIENCE, "HEAD")) {
        parse_changed_files(*all, files);
    } else {
        for (std::string_view const which : {"--cached", ""}) {
            auto const part = ask_for_changes(repository.root, {"-p", "-U0"}, PATIENCE, which);
            if (!part)
                return std::nullopt;
            parse_changed_files(*part, files);
        }
    }
    return is_at_work() ? std::nullopt : std::optional(std::move(files));
}

std::optional<std::vector<std::string>> list_new_files(
    RepositoryLocation const& repository, std::chrono::milliseconds patience)
{
    constexpr std::string_view ZERO("\0", 1);
    auto const paths = ask_git(repository.root, {"ls-files", "--others", "--exclude-standard", "-z"}, patience);
    if (!paths)
        return std::nullopt;
    std::vector<std::string> files;
    for (std::string_view const path : text::split(*paths, ZERO)) {
        if (!path.empty() && !path.ends_with('/')) // which is a repository of its own
            files.emplace_back(path);
    }
    return files;
}

std::vector<GitFileDiffStat> last_commit_changes(ResolverCaches const& caches, fs::path const& path)
{
    auto const repository = find_repository(path);
    if (!repository || recent_commits(path, 1).empty()) // or nothing is told of it
        return {};
    auto const show = [&](std::vector<std::string> form) {
        form.insert(form.begin(), "show");
        form.insert(form.end(), {"--format=", "--no-renames", "--no-ext-diff", "--no-textconv", "HEAD", "--"});
        return ask_git(repository->root, form, PATIENCE).value_or("");
    };
    auto files = parse_numstat(show({"--numstat"}));
    if (!files.empty())
        attach(parse_unified_diff(show({"-p", "-U2"})), files);
    return filtered(caches, repository->root, std::move(files));
}

std::vector<std::string> recent_commits(fs::path const& path, size_t count)
{
    constexpr size_t MOST_FILES = 6;
    std::vector<std::string> commits;
    auto const repository = find_repository(path);
    auto const log = repository ? ask_git(repository->root,
                         {"log", fmt::format("-{}", count), "--format=%x01%h %as %s", "--name-only",
                             "--no-show-signature", "--no-ext-diff", "--no-textconv"})
                                : std::nullopt;
    for (std::string_view const entry : text::split(log ? *log : std::string_view(), "\x01")) {
        auto lines = text::lines(text::trim(entry));
        if (lines.empty() || lines[0].empty() || rules::is_name_blocked(text::repaired(lines[0])))
            continue;
        std::erase_if(lines, [](std::string_view line) { return line.empty(); });
        std::vector<std::string_view> files(lines.begin() + 1, lines.end());
        size_t const hidden = std::erase_if(
            files, [&](std::string_view file) { return rules::is_file_blocked(repository->root / file); });
        if (hidden > 0 && files.empty())
            continue; // it is about nothing else
        std::string const more =
            files.size() > MOST_FILES ? fmt::format(" and {} more", files.size() - MOST_FILES) : "";
        files.resize(std::min(files.size(), MOST_FILES));
        std::string const changed = files.empty() ? "" : fmt::format(" ({}{})", text::join(files, ", "), more);
        commits.push_back(rules::redact_secrets(text::repaired(lines[0])) + text::repaired(changed));
    }
    return commits;
}

} // namespace vembra::resolver::git
