#include "rag/query/scope_parser.h"

#include "base/lists.h"
#include "base/text.h"
#include "rag/query/document_references.h"
#include "rag/query/quoted_phrases.h"
#include "rag/query/scope_tokens.h"
#include "rag/query/time_window.h"

namespace vembra::rag {

namespace {
using Names = std::vector<std::string>;

struct OperandDirective {
    std::string_view prefix;
    Names ScopeDirectives::*list;
    bool any_next_word; // others take their operand from the next word only when it stands in quotes
};
constexpr OperandDirective OPERAND_DIRECTIVES[] = {
    {"@workspace:", &ScopeDirectives::workspace_scopes, true},
    {"@branch:", &ScopeDirectives::branch_scopes, true},
    {"@doc:", &ScopeDirectives::doc_scopes, false},
    {"@file:", &ScopeDirectives::file_scopes, false},
    {"@project:", &ScopeDirectives::project_scopes, false},
    {"@active:", &ScopeDirectives::doc_scopes, false},
};

enum class Days { None, Today, Yesterday, Week };
struct BareDirective {
    std::string_view name;
    bool ScopeDirectives::*flag;
    Days days = Days::None;
};
// Longer names stand before those they begin with, as far as a question word may be glued to them.
constexpr BareDirective BARE_DIRECTIVES[] = {
    {"@workstream", &ScopeDirectives::activity_only},
    {"@this-week", nullptr, Days::Week},
    {"@yesterday", nullptr, Days::Yesterday},
    {"@workspace", &ScopeDirectives::current_workspace},
    {"@decisions", &ScopeDirectives::decisions_only},
    {"@documents", &ScopeDirectives::docs_only},
    {"@decision", &ScopeDirectives::decisions_only},
    {"@activity", &ScopeDirectives::activity_only},
    {"@active", &ScopeDirectives::active_window},
    {"@notes", &ScopeDirectives::decisions_only},
    {"@today", nullptr, Days::Today},
    {"@docs", &ScopeDirectives::docs_only},
    {"@code", &ScopeDirectives::code_only},
    {"@week", nullptr, Days::Week},
    {"@web", &ScopeDirectives::web_only},
    {"@act", &ScopeDirectives::active_window},
};
constexpr std::string_view GLUED_ONLY = "@act";
constexpr std::string_view GLUED_WORDS[] = {
    "what", "who", "where", "when", "why", "how", "which", "summarize", "explain", "list", "show", "tell"};
constexpr std::string_view PATH_BEGINNINGS[] = {"C:\\", "c:\\", "D:\\", "d:\\", "/", "~/"};
constexpr std::string_view WORDS_BEFORE_PATH[] = {"of", "og", "in", "at", "for", "workspace", "project"};
constexpr std::string_view OWN_WORKSPACE = "vembra";
constexpr size_t SHORTEST_QUOTED_TITLE = 5;

bool begins_with_quote(std::string_view token)
{
    token = strip_leading_punctuation(token);
    return token.starts_with('"') || token.starts_with('\'');
}

bool is_path(std::string_view token)
{
    if (text::contains(token, "://"))
        return false;
    return (token.size() >= 3 && text::starts_with_any(token, PATH_BEGINNINGS)) || text::contains(token, ":\\")
        || text::contains(token, ":/");
}

class Parser {
public:
    Parser(std::string_view question, int64_t now_ms, TimeZone const& zone, KnowsFolder const& knows_folder)
        : m_tokens(scope_token_split(question))
        , m_now(now_ms)
        , m_zone(zone)
        , m_knows_folder(knows_folder)
    {
    }

    ScopeDirectives parse()
    {
        while (m_next < m_tokens.size())
            take_token(m_tokens[m_next++]);
        m_scope.clean_query = text::trim(text::join(m_kept, " "));
        for (std::string_view phrase : extract_quoted_phrases(m_scope.clean_query)) {
            if (text::char_len(phrase) >= SHORTEST_QUOTED_TITLE)
                add_new(m_scope.doc_scopes, phrase);
        }
        if (m_scope.doc_scopes.empty()) {
            for (std::string const& reference : infer_doc_scopes(m_scope.clean_query))
                add_new(m_scope.doc_scopes, reference);
        }
        if (!m_has_days) {
            TemporalWindow const window = parse_temporal_window(m_scope.clean_query, m_now, m_zone);
            m_scope.start_ms = window.start_ms;
            m_scope.end_ms = window.end_ms;
        }
        return std::move(m_scope);
    }

private:
    void take_token(std::string_view token)
    {
        std::string_view const normalized = normalize_scope_token(token);
        std::string const lowered = text::ascii_lower(normalized);
        if (take_operand_directive(normalized, lowered))
            return;
        std::string_view const bare = text::trim_end_chars(lowered, ":");
        if (take_glued_directive(bare) || take_bare_directive(bare) || take_path(token))
            return;
        m_kept.emplace_back(token);
    }

    bool take_operand_directive(std::string_view normalized, std::string_view lowered)
    {
        for (OperandDirective const& directive : OPERAND_DIRECTIVES) {
            if (!lowered.starts_with(directive.prefix))
                continue;
            bool const active = directive.prefix == "@active:";
            m_scope.active_window |= active;
            std::string_view operand = clean_scope_value(normalized.substr(directive.prefix.size()));
            if (operand.empty() && next_is_name() && (directive.any_next_word || begins_with_quote(m_tokens[m_next])))
                operand = take_next_as_name();
            Names& list = m_scope.*directive.list;
            if (operand.empty())
                return true;
            if (active)
                add_new(list, operand);
            else
                list.emplace_back(operand);
            return true;
        }
        return false;
    }

    // "@todaywhat did I do"
    bool take_glued_directive(std::string_view bare)
    {
        for (BareDirective const& directive : BARE_DIRECTIVES) {
            if (!bare.starts_with(directive.name)
                || !text::starts_with_any(bare.substr(directive.name.size()), GLUED_WORDS))
                continue;
            apply(directive);
            m_kept.emplace_back(bare.substr(directive.name.size()));
            return true;
        }
        return false;
    }

    bool take_bare_directive(std::string_view bare)
    {
        if (bare == "@branch") {
            if (next_is_name())
                add(m_scope.branch_scopes, take_next_as_name());
            return true;
        }
        for (BareDirective const& directive : BARE_DIRECTIVES) {
            if (bare != directive.name || bare == GLUED_ONLY)
                continue;
            apply(directive);
            if (bare == "@workspace" && next_is_name() && next_is_workspace())
                add(m_scope.workspace_scopes, take_next_as_name());
            return true;
        }
        return false;
    }

    bool take_path(std::string_view token)
    {
        std::string_view const path = is_path(token) ? clean_scope_value(token) : std::string_view();
        if (path.empty() || (m_knows_folder && !m_knows_folder(path)))
            return false;
        m_scope.workspace_scopes.emplace_back(path);
        if (!m_kept.empty() && is_one_of(text::ascii_lower(m_kept.back()), WORDS_BEFORE_PATH))
            m_kept.pop_back();
        return true;
    }

    // The last word about time decides the whole window.
    void apply(BareDirective const& directive)
    {
        if (directive.flag)
            m_scope.*directive.flag = true;
        if (directive.days == Days::None)
            return;
        int64_t const today = m_zone.start_of_day(m_now);
        m_has_days = true;
        m_scope.start_ms = today
            - (directive.days == Days::Week               ? 7
                      : directive.days == Days::Yesterday ? 1
                                                          : 0)
                * DAY_MS;
        m_scope.end_ms = directive.days == Days::Yesterday ? std::optional(today) : std::nullopt;
    }

    bool next_is_name() const
    {
        return m_next < m_tokens.size() && !normalize_scope_token(m_tokens[m_next]).starts_with('@');
    }
    bool next_is_workspace() const
    {
        std::string_view const next = normalize_scope_token(m_tokens[m_next]);
        return next.find_first_of("\\/") != next.npos || begins_with_quote(m_tokens[m_next])
            || text::equals_ignoring_ascii_case(next, OWN_WORKSPACE);
    }
    std::string_view take_next_as_name() { return clean_scope_value(strip_leading_punctuation(m_tokens[m_next++])); }
    static void add(Names& names, std::string_view name)
    {
        if (!name.empty())
            names.emplace_back(name);
    }

    std::vector<std::string_view> m_tokens;
    size_t m_next = 0;
    int64_t m_now;
    TimeZone const& m_zone;
    KnowsFolder const& m_knows_folder;
    std::vector<std::string> m_kept;
    ScopeDirectives m_scope;
    bool m_has_days = false;
};
} // namespace

bool ScopeDirectives::is_given() const
{
    return start_ms || end_ms || !doc_scopes.empty() || !file_scopes.empty() || !project_scopes.empty()
        || !workspace_scopes.empty() || !branch_scopes.empty() || active_window || current_workspace || docs_only
        || code_only || web_only || activity_only || decisions_only;
}

ScopeDirectives parse_scope_directives(
    std::string_view question, int64_t now_ms, TimeZone const& zone, KnowsFolder const& knows_folder)
{
    return Parser(question, now_ms, zone, knows_folder).parse();
}

} // namespace vembra::rag
