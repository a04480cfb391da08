#include "rag/scope_checks.h"

#include "base/text.h"
#include "rag/query/document_names.h"
#include "rag/query/phrases.h"

#include <algorithm>

namespace vembra::rag {

namespace {
std::string slashed(std::string_view text)
{
    return text::replace_all(text::ascii_lower(text::trim(text)), "\\", "/");
}

std::string_view last_component(std::string_view path)
{
    return path.substr(path.rfind('/') + 1);
}

// "api" stands in "/home/ann/api/src", but not in "/home/ann/api-old".
bool name_in_path(std::string_view path, std::string_view name)
{
    auto const belongs = [](char32_t character) {
        return text::is_letter_or_number(character) || character == U'-' || character == U'_';
    };
    return !path.empty() && (path == name || is_one_of(name, text::runs_of(path, belongs)));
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
    std::string const project = slashed(item.project);
    std::string const path = slashed(item.path);
    std::string const title = slashed(item.title);
    return std::ranges::any_of(scopes, [&](std::string const& given) {
        std::string const scope = slashed(given);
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
    std::string const path = slashed(item.path);
    std::string const item_title = text::ascii_lower(text::trim(item.title));
    return std::ranges::any_of(text::split(title, "\n"), [&](std::string_view name) {
        name = text::trim(name);
        return name.size() >= SHORTEST_NAME && !is_one_of(name, PROGRAMS)
            && (name == item_title || name == last_component(path));
    });
}

bool matches_project_scope(std::string_view project, std::span<std::string const> scopes)
{
    return std::ranges::any_of(scopes,
        [&](std::string const& scope) { return text::find_ignoring_ascii_case(project, scope) != project.npos; });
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
