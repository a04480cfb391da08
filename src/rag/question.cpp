#include "rag/question.h"

#include "base/lists.h"
#include "base/text.h"
#include "rag/query/answer_constraints.h"
#include "rag/query/document_references.h"
#include "rag/query/own_work.h"
#include "rag/query/phrases.h"
#include "rag/query/small_talk.h"
#include "rag/time_of_call.h"
#include "rag/working_context.h"
#include "storage/search/quoted_text.h"

#include <algorithm>
#include <iterator>

namespace vembra::rag {

namespace {
using storage::QuestionWord;
using storage::QuestionWords;

constexpr std::string_view NAMING_DIRECTIVES[] = {"@doc:", "@active:"};
constexpr std::string_view WEB_PAGES[] = {"website", "websites", "web page", "web pages", "web site", "web sites"};
constexpr std::string_view TIME_DIRECTIVES[] = {"@today", "@yesterday", "@week", "@this-week"};

// "@tracker-app status": where there is a project of that name, it is a directive.
void take_project_names(ScopeDirectives& scope, VaultReader& vault)
{
    if (!text::contains(scope.clean_query, '@'))
        return;
    std::vector<std::string_view> words = text::words(scope.clean_query);
    std::vector<std::string>& projects = scope.project_scopes;
    std::erase_if(words, [&](std::string_view word) {
        std::string_view const name = word.starts_with('@') ? text::trim_chars(word.substr(1), "!\"',.:;?") : "";
        auto const is_name = [&](std::string_view known) { return text::equals_ignoring_ascii_case(known, name); };
        if (name.empty() || std::ranges::none_of(vault.projects(), is_name, &storage::ProjectPlace::name))
            return false;
        if (std::ranges::none_of(projects, is_name))
            projects.emplace_back(name);
        return true;
    });
    scope.clean_query = text::join(words, " ");
}

// A capitalised word or a quotation is no document's name unless a document has it.
void drop_unknown_documents(ScopeDirectives& scope, std::string_view lowered, VaultReader& vault)
{
    if (!text::contains_any(lowered, NAMING_DIRECTIVES))
        std::erase_if(scope.doc_scopes, [&](std::string const& name) {
            return !text::contains(name, '.') && !vault.has_document({&name, 1});
        });
}

// A question that says nothing but directives, or what to do with them, looks for what they name.
std::string search_text_of(ScopeDirectives const& scope, ForegroundSample const* foreground, std::string_view question)
{
    if (storage::has_subject(scope.clean_query))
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
    for (std::string_view const text : {std::string_view(joined), std::string_view(scope.clean_query)}) {
        if (!text::trim(text).empty())
            return std::string(text::trim(text));
    }
    return std::string(text::trim(question));
}

// What stands in quotation marks counts as it stands, and word by word.
QuestionWords words_of(std::string_view text)
{
    storage::QuotedText const quoted = storage::split_quoted_phrases(text);
    QuestionWords words = storage::question_words(quoted.rest);
    for (std::string const& phrase : quoted.phrases) {
        if (QuestionWord whole = storage::phrase_word(phrase); whole.tokens.size() > 1)
            add_new(words, std::move(whole));
        for (QuestionWord& word : storage::question_words(phrase))
            add_new(words, std::move(word));
    }
    return words;
}

// "What did I do yesterday?", "yesterday afternoon", "@activity"
bool asks_for_all_of_time(ScopeDirectives const& scope)
{
    std::string_view const question = scope.clean_query;
    bool const names_documents = !scope.doc_scopes.empty() || !scope.file_scopes.empty() || scope.active_window;
    bool const says_nothing_else =
        names_only_time(question) || (asks_about_own_work(question) && !storage::has_subject(question));
    return lists_own_time(question)
        || ((scope.start_ms || scope.activity_only) && !names_documents && says_nothing_else);
}

// "Who wrote the offer?" looks for the offer, and not for who else wrote something.
void drop_authorship(std::string_view question, QuestionWords& words)
{
    constexpr std::string_view CUES[] = {"who wrote", "written by", "author", "authors"};
    constexpr std::string_view ASKING[] = {"wrote", "written", "author", "authors"};
    auto const is_asking = [&](QuestionWord const& word) { return is_one_of(word.written, ASKING); };
    if (contains_any_phrase_bounded(question, CUES) && !std::ranges::all_of(words, is_asking))
        std::erase_if(words, is_asking);
}

void look_up(Question& question, VaultReader& vault)
{
    QuestionWords all = words_of(question.search_text);
    drop_authorship(question.search_text, all);
    question.words = all;
    if (question.scope.start_ms || question.is_about_own_work)
        drop_time_and_work(question.is_about_own_work, question.words);
    question.lists_time = asks_for_all_of_time(question.scope);
    if (question.lists_time) {
        question.words.clear();
        question.scope.web_only |= contains_any_phrase_bounded(question.scope.clean_query, WEB_PAGES);
    } else if (question.words.empty()) {
        question.words = all;
    }
    vault.weigh(question.words);
    question.lists = weigh_kinds_less(question.words);
    question.names.clear();
    for (auto const* list : {&question.scope.doc_scopes, &question.scope.file_scopes}) {
        for (std::string const& name : *list)
            add_new(question.names, name);
    }
    for (std::string const& name : infer_doc_scopes(question.search_text)) {
        if (text::contains(name, '.'))
            add_new(question.names, name);
    }
    question.named = vault.document_names(question.names);
    question.files = vault.document_names(question.scope.file_scopes);
}
} // namespace

Question understand(
    RagEngineContext const& engine, VaultReader& vault, std::string_view text, ForegroundSample const* foreground)
{
    int64_t const now_ms = engine.clock.now_ms();
    Question question {.text = std::string(text),
        .lowered = text::ascii_lower(text),
        .foreground = foreground,
        .now_ms = now_ms,
        .today_ms = engine.zone.start_of_day(now_ms),
        .scope = parse_scope_directives(
            text, now_ms, engine.zone, [&](std::string_view folder) { return vault.has_folder(folder); }),
        .task = classify_task_archetype(text, engine.embed_text())};
    question.restricts_time = text::contains_any(question.lowered, TIME_DIRECTIVES);
    question.is_about_own_work = asks_about_own_work(text);
    if (!question.restricts_time)
        take_named_times(now_ms, engine.zone, question.scope);
    if (question.is_about_own_work)
        take_time_of_call(now_ms, vault, question.scope);
    question.restricts_time |=
        question.scope.start_ms && (question.is_about_own_work || names_only_time(question.scope.clean_query));
    take_project_names(question.scope, vault);
    drop_unknown_documents(question.scope, question.lowered, vault);
    take_working_context(question, vault);
    question.scope.clean_query = without_wishes(question.scope.clean_query);
    question.search_text = search_text_of(question.scope, foreground, text);
    look_up(question, vault);
    return question;
}

Question part_of(Question const& whole, VaultReader& vault, std::string_view part)
{
    Question question = whole;
    question.text = part;
    question.lowered = text::ascii_lower(part);
    question.search_text = part;
    question.scope.clean_query = part;
    question.scope.doc_scopes = infer_doc_scopes(part);
    question.scope.file_scopes.clear();
    question.this_document.reset();
    drop_unknown_documents(question.scope, question.lowered, vault);
    look_up(question, vault);
    return question;
}

bool Question::asks_for_something() const
{
    if (scope.is_given())
        return true;
    size_t letters = 0;
    for (std::string_view run : text::alphanumeric_runs(search_text))
        letters += text::char_len(run);
    return letters > 1 && !is_small_talk_query(search_text);
}

QuestionWords Question::subject() const
{
    std::string const all_names = text::join(names, " ");
    std::vector<bool> is_name(words.size());
    for (storage::WordPlace const& place : find_words(words, all_names))
        is_name[place.word] = true;
    QuestionWords others;
    for (size_t i = 0; i < words.size(); ++i) {
        if (!is_name[i])
            others.push_back(words[i]);
    }
    return others.empty() ? words : others;
}

} // namespace vembra::rag
