#include "rag/scope_checks.h"

#include "base/lists.h"
#include "base/text.h"
#include "rag/query/document_names.h"
#include "rag/query/phrases.h"
#include "resolver/git.h"

#include <algorithm>
#include <optional>
#include <vector>

namespace vembra::rag {

namespace {
std::string_view last_component(std::string_view path)
{
    return path.substr(path.rfind('/') + 1);
}

// "api" stands in "/home/ann/api/src", but not in "/home/ann/api-old".
bool name_in_path(std::string_view path, std::string_view name)
{
    return !path.empty() && (path == name || is_one_of(name, text::runs_of(path, is_hyphenated_word_char)));
}

std::string normalize_app_name(std::string_view name)
{
    constexpr std::pair<std::string_view, std::string_view> SHORT_NAMES[] = {{"visual studio code", "code"},
        {"vscode", "code"}, {"mozilla firefox", "firefox"}, {"google chrome", "chrome"}, {"microsoft edge", "msedge"}};
    std::string const path = slashed(text::trim(name));
    std::string_view program = last_component(path);
    if (program.ends_with(".exe"))
        program.remove_suffix(4);
    for (auto const& [long_name, short_name] : SHORT_NAMES) {
        if (program == long_name)
            return std::string(short_name);
    }
    return std::string(program);
}

std::string normalize_branch_ref(std::string_view name)
{
    constexpr std::string_view LOCAL = "refs/heads/";
    constexpr std::string_view REMOTE = "refs/remotes/";
    std::string const lowered = text::ascii_lower(text::trim(name));
    std::string_view branch = lowered;
    if (branch.starts_with(LOCAL))
        branch.remove_prefix(LOCAL.size());
    if (branch.starts_with(REMOTE)) {
        branch.remove_prefix(REMOTE.size());
        branch = branch.substr(branch.find('/') + 1);
    }
    return std::string(branch);
}

bool branch_names_match(std::string_view a, std::string_view b)
{
    auto const without_remote = [](std::string_view name) {
        for (std::string_view remote : {"origin/", "upstream/"}) {
            if (name.starts_with(remote))
                return name.substr(remote.size());
        }
        return name;
    };
    std::string const first = normalize_branch_ref(a);
    std::string const second = normalize_branch_ref(b);
    return !without_remote(first).empty() && without_remote(first) == without_remote(second);
}

// The branches that a text names: "(branch: 'feature/x')".
std::vector<std::string_view> branches_in(std::string_view text)
{
    constexpr std::string_view MARK = "branch:";
    std::vector<std::string_view> names;
    for (size_t at = 0; (at = text::find_ignoring_ascii_case(text, MARK, at)) != text.npos;) {
        at += MARK.size();
        std::string_view name = text::trim_start(text.substr(at));
        name = name.substr(0, name.find_first_of(" \t\r\n),;]|}"));
        names.push_back(text::trim_chars(name, "\"'"));
    }
    return names;
}

std::optional<std::string> checked_out_branch(std::string const& path)
{
    std::error_code ignored;
    if (path.empty() || text::contains(path, "://") || !std::filesystem::exists(path, ignored))
        return std::nullopt;
    return resolver::git::read_git_head_branch(path);
}
} // namespace

ItemPlace::ItemPlace(std::string_view root, std::string_view project, std::string_view path, std::string_view title)
    : root(root)
    , project(project)
    , path(path)
    , title(title)
{
}

ItemPlace::ItemPlace(RetrievalCandidate const& candidate)
    : root(candidate.workspace_path ? std::string_view(*candidate.workspace_path) : "")
    , project(candidate.project_name ? std::string_view(*candidate.project_name) : "")
    , path(candidate.file_path_or_url)
    , title(candidate.title)
{
}

bool path_within(std::string_view path, std::string_view outer)
{
    std::string const inner_form = normalize_scope_path(path);
    std::string const outer_form = normalize_scope_path(outer);
    return !inner_form.empty() && !outer_form.empty()
        && (inner_form == outer_form || inner_form.starts_with(outer_form + "/"));
}

bool matches_workspace_scope(ItemPlace const& item, std::span<std::string const> scopes)
{
    if (scopes.empty())
        return false;
    std::string const root = normalize_scope_path(item.root);
    std::string const project = slashed(text::trim(item.project));
    std::string const path = slashed(text::trim(item.path));
    std::string const title = slashed(text::trim(item.title));
    return std::ranges::any_of(scopes, [&](std::string const& given) {
        std::string const scope = slashed(text::trim(given));
        if (scope.empty())
            return false;
        if (scope.find_first_of("/:") == scope.npos)
            return name_in_path(project, scope) || name_in_path(last_component(root), scope)
                || name_in_path(path, scope) || name_in_path(title, scope);
        if (path_within(root, scope) || path_within(scope, root) || path_within(path, scope))
            return true;
        bool const has_no_place = root.empty() && (path.empty() || path.starts_with("vembra://none"));
        return has_no_place && !project.empty() && text::trim(last_component(scope)) == project;
    });
}

bool matches_active_window(ForegroundSample const* window, ItemPlace const& item)
{
    constexpr std::string_view PROGRAMS[] = {"visual studio code", "vscode", "cursor", "windsurf", "antigravity",
        "mozilla firefox", "firefox", "google chrome", "chrome", "microsoft edge", "edge", "brave", "safari", "opera",
        "vivaldi", "arc", "notepad", "notepad++", "adobe acrobat", "adobe reader", "acrobat"};
    constexpr std::string_view SEPARATORS[] = {" - ", " — ", " – ", " | ", " · ", " • ", "● ", "*"};
    constexpr size_t SHORTEST_NAME = 3;
    if (!window)
        return false;
    bool const is_page = item.path.starts_with("http://") || item.path.starts_with("https://");
    if (is_page && window->url && normalize_scope_path(*window->url) == normalize_scope_path(item.path))
        return true;
    std::string title = text::ascii_lower(window->window_title);
    for (std::string_view separator : SEPARATORS)
        title = text::replace_all(title, separator, "\n");
    std::string const path = slashed(text::trim(item.path));
    std::string const item_title = text::ascii_lower(text::trim(item.title));
    return std::ranges::any_of(text::split(title, "\n"), [&](std::string_view name) {
        name = text::trim(name);
        return name.size() >= SHORTEST_NAME && !is_one_of(name, PROGRAMS)
            && (name == item_title || name == last_component(path));
    });
}

bool same_application(std::string_view a, std::string_view b)
{
    std::string const name = normalize_app_name(a);
    return !name.empty() && name == normalize_app_name(b);
}

bool matches_branch_scope(RetrievalCandidate const& candidate, std::span<std::string const> branches)
{
    if (branches.empty())
        return false;
    std::vector<std::string> own;
    if (candidate.git_branch && !text::trim(*candidate.git_branch).empty()) {
        own.push_back(*candidate.git_branch);
    } else {
        for (std::string const& text : {candidate.locator_label.value_or(""), candidate.snippet})
            for (std::string_view name : branches_in(text))
                own.emplace_back(name);
        for (std::string const& path : {candidate.workspace_path.value_or(""), candidate.file_path_or_url}) {
            if (auto const branch = checked_out_branch(path))
                own.push_back(*branch);
        }
    }
    return std::ranges::any_of(branches, [&](std::string const& wanted) {
        return std::ranges::any_of(own, [&](std::string const& branch) { return branch_names_match(branch, wanted); });
    });
}

bool matches_project_scope(std::string_view project, std::span<std::string const> scopes)
{
    return std::ranges::any_of(
        scopes, [&](std::string const& scope) { return text::contains_ignoring_ascii_case(project, scope); });
}

bool names_project(std::string_view lowered_question, std::string_view project)
{
    constexpr size_t SHORTEST_NAME = 3;
    constexpr std::string_view NO_NAMES[] = {"general", "default"};
    std::string const name = text::ascii_lower(text::trim(project));
    return name.size() >= SHORTEST_NAME && !is_one_of(name, NO_NAMES)
        && (text::contains(lowered_question, name + " project") || text::contains(lowered_question, "project " + name));
}

} // namespace vembra::rag
