#include "rag/rank/source_rules.h"

#include "base/lists.h"
#include "base/text.h"
#include "rag/scope_checks.h"

#include <algorithm>

namespace vembra::rag {

namespace {
// One of the directives for a type of source, and what counts as that type. Kinds are whole, the rest are parts.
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

constexpr std::string_view EDIT_TITLES[] = {"Edited ", "Uncommitted Git Diff:"};
constexpr std::string_view EDIT_IDS[] = {"workaction:", "livegitdiff:", "modifieddoc:"};
constexpr std::string_view DECISION_TITLES[] = {"Decision:", "Note:"};

constexpr std::string_view SIGN_IN_PAGES[] = {"accounts.google.com/signin", "accounts.google.com/o/oauth2",
    "login.microsoftonline.com", "auth0.com", "/oauth2/", "/oauth/", "/signin/oauth", "/oauth/v3/consent"};

bool is_project_overview(RetrievalCandidate const& candidate)
{
    return candidate.source_kind == "ProjectIntel" || candidate.item_id.starts_with("projectintel:")
        || candidate.title.starts_with("Project Architecture:");
}
} // namespace

bool is_sign_in_page(std::string_view url)
{
    return text::contains_any(text::ascii_lower(url), SIGN_IN_PAGES);
}

SourceRules::SourceRules(Retrieval const& retrieval)
    : m_retrieval(retrieval)
    , m_has_project_overview(std::ranges::any_of(
          retrieval.candidates, [](RetrievalCandidate const& one) { return one.source_kind == "ProjectIntel"; }))
{
}

bool SourceRules::admit(RetrievalCandidate const& candidate) const
{
    return is_in_scope(candidate) && is_of_wanted_type(candidate) && fits_intent(candidate)
        && !is_sign_in_page(candidate.file_path_or_url);
}

bool SourceRules::is_in_scope(RetrievalCandidate const& candidate) const
{
    ScopeDirectives const& scope = m_retrieval.scope;
    int64_t const time = candidate.timestamp_ms;
    if (time > 0 && ((scope.start_ms && time < *scope.start_ms) || (scope.end_ms && time > *scope.end_ms)))
        return false;
    DocumentNames const& files = m_retrieval.files;
    return (files.empty() || files.match(candidate.file_path_or_url, candidate.title))
        && (scope.workspace_scopes.empty() || matches_workspace_scope(ItemPlace(candidate), scope.workspace_scopes))
        && (scope.branch_scopes.empty() || candidate.matches_filter_tokens)
        && (!scope.active_window || candidate.matches_active_window);
}

bool SourceRules::is_of_wanted_type(RetrievalCandidate const& candidate) const
{
    ScopeDirectives const& scope = m_retrieval.scope;
    if (!scope.decisions_only && !scope.activity_only && !scope.code_only && !scope.docs_only && !scope.web_only)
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
            || (kind == "activitysession"
                && (text::contains_any(title, BROWSERS) || text::contains_any(candidate.snippet, WEB_ADDRESSES))));
}

// "Which files did I edit" wants edits, and not a manual that speaks of editing.
bool SourceRules::fits_intent(RetrievalCandidate const& candidate) const
{
    if (m_retrieval.is_cross_source || candidate.matches_document_scope)
        return true;
    if (m_retrieval.is_file_edit && candidate.source_kind != "WorkAction"
        && !text::starts_with_any(candidate.title, EDIT_TITLES) && !text::starts_with_any(candidate.item_id, EDIT_IDS)
        && !(candidate.source_kind == "FocusBlock" && text::contains(m_retrieval.lowered_search_text, "work on")))
        return false;
    if ((m_retrieval.scope.decisions_only || m_retrieval.is_decision_listing) && candidate.source_kind != "Decision"
        && !candidate.item_id.starts_with("decision:") && !text::starts_with_any(candidate.title, DECISION_TITLES)
        && !text::contains(candidate.file_path_or_url, "/decisions/"))
        return false;
    return !m_retrieval.is_architecture || !m_has_project_overview || is_project_overview(candidate);
}

} // namespace vembra::rag
