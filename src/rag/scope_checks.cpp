#include "rag/scope_checks.h"

#include "base/lists.h"
#include "base/text.h"
#include "rag/query/document_names.h"
#include "rag/query/phrases.h"
#include "resolver/git.h"

#include <algorithm>
#include <array>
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
    // The address of a page, or the file that an editor shows.
    if (window->url && !item.path.empty() && normalize_scope_path(*window->url) == normalize_scope_path(item.path))
        return true;
    // A document's title may have such separators, too.
    auto const in_lines = [&](std::string_view text) {
        std::string lines = text::ascii_lower(text::trim(text));
        for (std::string_view separator : SEPARATORS)
            lines = text::replace_all(lines, separator, "\n");
        return "\n" + lines + "\n";
    };
    std::string const title = in_lines(window->window_title);
    std::string const path = slashed(text::trim(item.path));
    return std::ranges::any_of(std::array {std::string_view(item.title), last_component(path)}, [&](auto name) {
        return text::trim(name).size() >= SHORTEST_NAME && !is_one_of(text::ascii_lower(text::trim(name)), PROGRAMS)
            && text::contains(title, in_lines(name));
    });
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

// One of the directives for a type of source, and what counts as that type. Kinds are whole, the rest are parts.
namespace {
struct SourceType {
    bool ScopeDirectives::*directive;
    std::vector<std::string_view> kinds;
    std::vector<std::string_view> id_beginnings;
    std::vector<std::string_view> endings = {}; // of the path or the title
    std::string_view path_part = {};
};
SourceType const SOURCE_TYPES[] = {
    {&ScopeDirectives::decisions_only, {"decision"}, {"decision:"}, {}, "/decisions/"},
    {&ScopeDirectives::activity_only, {"activitysession", "session", "focusblock", "workaction", "vaultanalytics"},
        {"activitysession:", "focusblock:", "workaction:", "modifieddoc:"}},
    {&ScopeDirectives::code_only, {"code", "workaction", "projectintel"},
        {"workaction:", "modifieddoc:", "projectintel:"},
        {".rs", ".ts", ".tsx", ".js", ".jsx", ".py", ".go", ".c", ".cpp", ".h", ".hpp", ".java", ".kt", ".cs", ".rb",
            ".php", ".sql", ".sh", ".ps1", ".toml", ".yaml", ".yml", ".kicad_sch", ".kicad_pcb"}},
};
constexpr std::string_view NO_DOCUMENTS[] = {
    "activitysession", "session", "focusblock", "workaction", "decision", "projectintel", "vaultanalytics"};
constexpr std::string_view WEB_KINDS[] = {"html", "mhtml", "uiaviewport", "web", "webpage"};
constexpr std::string_view WEB_ADDRESSES[] = {"http://", "https://"};
constexpr std::string_view BROWSERS[] = {"firefox", "chrome", "edge", "brave"};
constexpr std::string_view SIGN_IN_PAGES[] = {"accounts.google.com/signin", "accounts.google.com/o/oauth2",
    "login.microsoftonline.com", "auth0.com", "/oauth2/", "/oauth/", "/signin/oauth", "/oauth/v3/consent"};

bool restricts_type(ScopeDirectives const& scope)
{
    return scope.decisions_only || scope.activity_only || scope.code_only || scope.docs_only || scope.web_only;
}

bool is_of_wanted_type(ScopeDirectives const& scope, RetrievalCandidate const& candidate)
{
    if (!restricts_type(scope))
        return true;
    std::string const kind = text::ascii_lower(candidate.source_kind);
    std::string const path = text::ascii_lower(candidate.file_path_or_url);
    std::string const title = text::ascii_lower(candidate.title);
    auto const is_of = [&](SourceType const& type) {
        return scope.*type.directive
            && (is_one_of(kind, type.kinds) || text::starts_with_any(candidate.item_id, type.id_beginnings)
                || text::ends_with_any(path, type.endings) || text::ends_with_any(title, type.endings)
                || (!type.path_part.empty() && text::contains(path, type.path_part)));
    };
    if (std::ranges::any_of(SOURCE_TYPES, is_of))
        return true;
    if (scope.docs_only && (candidate.chunk_id || candidate.artifact_id) && !is_one_of(kind, NO_DOCUMENTS))
        return true;
    return scope.web_only
        && (is_one_of(kind, WEB_KINDS) || text::starts_with_any(path, WEB_ADDRESSES)
            || (kind == "session"
                && (text::contains_any(title, BROWSERS) || text::contains_any(candidate.snippet, WEB_ADDRESSES))));
}
} // namespace

void note_matches(Question const& question, VaultReader& vault, RetrievalCandidate& candidate)
{
    ScopeDirectives const& scope = question.scope;
    // What was added from a project's folder belongs to it, whoever had it on the screen.
    if (!candidate.project_name && !scope.project_scopes.empty())
        candidate.project_name = vault.project_at(candidate.file_path_or_url);
    std::string_view const project = candidate.project_name ? std::string_view(*candidate.project_name) : "";
    if (!candidate.workspace_path && !scope.workspace_scopes.empty())
        candidate.workspace_path = vault.workspace_of(candidate.project_name, candidate.file_path_or_url);
    ItemPlace const place(candidate);
    candidate.matches_document_scope = question.named.match(candidate.file_path_or_url, candidate.title)
        || (candidate.artifact_id && is_one_of(*candidate.artifact_id, scope.doc_scopes))
        // "What did we decide about the Anna?" names decisions as much as the files that are called so.
        || (candidate.source_kind == "Decision" && std::ranges::any_of(question.names, [&](std::string const& name) {
               return text::equals_ignoring_ascii_case(name, project);
           }));
    std::string const path = slashed(candidate.file_path_or_url);
    candidate.matches_project = matches_project_scope(project, scope.project_scopes)
        || names_project(question.lowered, project) || std::ranges::any_of(scope.project_scopes, [&](auto const& name) {
               return name_in_path(path, slashed(name));
           });
    candidate.matches_workspace = matches_workspace_scope(place, scope.workspace_scopes);
    candidate.is_working_memory_anchor = matches_active_window(question.foreground, place);
    candidate.matches_active_window = scope.active_window && candidate.is_working_memory_anchor;
    candidate.matches_filter_tokens = matches_branch_scope(candidate, scope.branch_scopes);
}

bool restricts_documents(Question const& question)
{
    ScopeDirectives const& scope = question.scope;
    return question.this_document || question.restricts_time || restricts_type(scope) || scope.active_window
        || !scope.file_scopes.empty() || !scope.project_scopes.empty() || !scope.workspace_scopes.empty()
        || !scope.branch_scopes.empty();
}

bool is_of_time(Question const& question, records::DocumentArtifact const& document)
{
    ScopeDirectives const& scope = question.scope;
    return !question.restricts_time
        || ((!scope.start_ms || epoch_ms(document.last_accessed_ms) >= *scope.start_ms)
            && (!scope.end_ms || epoch_ms(document.first_seen_ms) < *scope.end_ms));
}

bool is_wanted(Question const& question, RetrievalCandidate const& candidate)
{
    ScopeDirectives const& scope = question.scope;
    int64_t const time = candidate.timestamp_ms;
    // Whether a document is of a time was looked at before its passages were searched.
    if (question.restricts_time && time > 0 && !candidate.artifact_id
        && ((scope.start_ms && time < *scope.start_ms) || (scope.end_ms && time > *scope.end_ms)))
        return false;
    return (!question.this_document || candidate.artifact_id == question.this_document)
        && (question.files.empty() || question.files.match(candidate.file_path_or_url, candidate.title))
        && (scope.project_scopes.empty() || candidate.matches_project)
        && (scope.workspace_scopes.empty() || candidate.matches_workspace)
        && (scope.branch_scopes.empty() || candidate.matches_filter_tokens)
        && (!scope.active_window || candidate.matches_active_window) && is_of_wanted_type(scope, candidate)
        && !text::contains_any(text::ascii_lower(candidate.file_path_or_url), SIGN_IN_PAGES);
}

} // namespace vembra::rag
