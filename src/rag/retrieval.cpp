#include "rag/retrieval.h"

#include "base/lists.h"
#include "base/text.h"
#include "rag/query/document_references.h"
#include "rag/query/intents.h"
#include "rag/query/small_talk.h"

#include <algorithm>
#include <iterator>

namespace vembra::rag {

namespace {
constexpr size_t MOST_PASSAGES = 20;
constexpr size_t FEWEST_FOR_INVENTORY = 12; // a list of repositories is of little use when it is short

size_t effective_top_k(std::string_view question, size_t top_k)
{
    bool const is_inventory = is_repository_inventory_query(question);
    return std::clamp(top_k, is_inventory ? FEWEST_FOR_INVENTORY : 1, MOST_PASSAGES);
}

// "@tracker-app status": where there is a project of that name, it is a directive.
ScopeDirectives resolve_project_names(ScopeDirectives scope, VaultReader& vault)
{
    if (!text::contains(scope.clean_query, '@'))
        return scope;
    std::vector<std::string_view> words = text::words(scope.clean_query);
    std::vector<std::string>& projects = scope.project_scopes;
    std::erase_if(words, [&](std::string_view word) {
        std::string_view const name = word.starts_with('@') ? text::trim_chars(word.substr(1), "!\"',.:;?") : "";
        auto const is_name = [&](std::string_view known) { return text::equals_ignoring_ascii_case(known, name); };
        if (name.empty() || std::ranges::none_of(vault.projects(), is_name, &storage::projects::ProjectPlace::name))
            return false;
        if (std::ranges::none_of(projects, is_name))
            projects.emplace_back(name);
        return true;
    });
    scope.clean_query = text::join(words, " ");
    return scope;
}

// What is left of a question that consists of directives only is what they name.
std::string search_text_of(ScopeDirectives const& scope, ForegroundSample const* foreground, std::string_view question)
{
    if (!text::trim(scope.clean_query).empty())
        return scope.clean_query;
    std::vector<std::string_view> names;
    for (auto const* list :
        {&scope.doc_scopes, &scope.file_scopes, &scope.project_scopes, &scope.workspace_scopes, &scope.branch_scopes})
        std::ranges::copy(*list, std::back_inserter(names));
    if (scope.active_window && foreground) {
        names.push_back(foreground->app_name);
        names.push_back(foreground->window_title);
    }
    std::string const joined = text::join(names, " ");
    std::string_view const text = text::trim(joined);
    return std::string(text.empty() ? text::trim(question) : text);
}

int64_t recent_work_start(
    ScopeDirectives const& scope, std::string_view lowered_question, int64_t now_ms, int64_t today_ms)
{
    if (scope.start_ms)
        return *scope.start_ms;
    if (text::contains(lowered_question, "yesterday"))
        return today_ms - DAY_MS;
    if (text::contains(lowered_question, "week") || text::contains(lowered_question, "recent"))
        return now_ms - 7 * DAY_MS;
    return scope.code_only || scope.activity_only ? now_ms - 30 * DAY_MS : today_ms;
}
} // namespace

Retrieval::Retrieval(RagEngineContext const& engine, VaultReader& vault, std::string_view asked,
    ForegroundSample const* foreground, size_t wanted)
    : engine(engine)
    , vault(vault)
    , question(asked)
    , lowered_question(text::ascii_lower(asked))
    , foreground(foreground)
    , now_ms(engine.clock.now_ms())
    , top_k(effective_top_k(asked, wanted))
    , scope(resolve_project_names(parse_scope_directives(asked, now_ms, engine.zone), vault))
    , search_text(search_text_of(scope, foreground, asked))
    , lowered_search_text(text::ascii_lower(search_text))
    , words(vault.weigh_words(search_text))
    , file_names(infer_doc_scopes(search_text))
    , recall(analyse_recall_cue(asked))
    , archetype(classify_task_archetype(asked, engine.embed_text()).archetype)
    , is_file_edit(is_file_edit_query(asked))
    , is_decision_listing(is_decision_listing_query(asked))
    , is_architecture(is_architecture_query(asked))
    , is_handoff(is_handoff_query(asked))
    , is_cross_source(is_handoff || is_cross_source_query(asked))
    , today_ms(engine.zone.start_of_day(now_ms))
    , recent_work_ms(recent_work_start(scope, lowered_question, now_ms, today_ms))
{
    std::erase_if(file_names, [](std::string const& name) { return !text::contains(name, '.'); });
    files = vault.document_names(scope.file_scopes);
    named = vault.document_names(named_documents());
}

std::vector<std::string> Retrieval::named_documents() const
{
    std::vector<std::string> names;
    for (auto const* list : {&scope.doc_scopes, &scope.file_scopes, &file_names}) {
        for (std::string const& name : *list) {
            if (!is_one_of(name, names))
                names.push_back(name);
        }
    }
    return names;
}

bool Retrieval::asks_for_something() const
{
    if (scope.is_given())
        return true;
    size_t letters = 0;
    for (std::string_view run : text::alphanumeric_runs(search_text))
        letters += text::char_len(run);
    return letters > 1 && !is_small_talk_query(search_text);
}

} // namespace vembra::rag
