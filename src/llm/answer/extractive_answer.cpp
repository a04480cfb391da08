#include "llm/answer/extractive_answer.h"

#include "base/lists.h"
#include "base/text.h"
#include "llm/answer/activity_timeline.h"
#include "llm/answer/citation_classes.h"
#include "llm/answer/grounded_synthesis.h"
#include "llm/answer/passage_text.h"
#include "llm/answer/replies.h"
#include "rag/query/grounding_mode.h"
#include "rag/query/intents.h"
#include "rag/query/own_work.h"
#include "rag/query/small_talk.h"
#include "rag/rank/judge.h"
#include "rules/directives.h"

#include <algorithm>
#include <fmt/format.h>

namespace vembra::llm {

namespace {
using records::ChatCitation;

constexpr std::string_view GREETINGS[] = {"hi ", "hello ", "hey ", "good morning", "good afternoon", "good evening"};
constexpr std::string_view HELP_QUESTIONS[] = {"help", "/help", "what is this", "what is this?", "what is this app",
    "what is this app?", "what is this tool", "what is this tool?", "what are you", "what are you?"};
constexpr std::string_view HELP_PHRASES[] = {"what can you do", "who are you", "how does this work", "how do i use"};
constexpr char FOOTER[] =
    "---\n*Grounded offline synthesis generated from {} verified {} citations in your encrypted local vault.*";

std::optional<std::string> answer_empty_scope(ExtractiveQuestion const& asked, rag::ScopeDirectives const& scope)
{
    if (!asked.citations.empty())
        return std::nullopt;
    if (std::string_view const diagnostic = text::trim(asked.diagnostic); !diagnostic.empty())
        return fmt::format(replies::SCOPE_FOUND_NOTHING, diagnostic);
    return scope.active_window ? std::optional<std::string>(replies::ACTIVE_WINDOW_FOUND_NOTHING) : std::nullopt;
}

std::optional<std::string> answer_small_talk(std::string_view question)
{
    if (rag::is_farewell_message(question))
        return replies::GOODBYE;
    if (rag::is_thanks_message(question))
        return replies::YOU_ARE_WELCOME;
    if (text::alphanumeric_runs(question).empty())
        return replies::GREETING;
    std::string const lowered = text::ascii_lower(question);
    if (rag::is_assistant_help_question(question) || is_one_of(lowered, HELP_QUESTIONS)
        || text::contains_any(lowered, HELP_PHRASES))
        return replies::HELP;
    if (rag::is_small_talk_query(question) || text::starts_with_any(lowered, GREETINGS))
        return replies::GREETING;
    return std::nullopt;
}

std::string list_edited_file(ChatCitation const& edit, std::string_view place)
{
    return fmt::format("- **[{}] {}**{}\n  `{}`\n", edit.citation_index, edit.title, place, edit.file_path_or_url);
}

std::string summarize_sources(std::string_view question, Citations const& citations)
{
    std::string answer = fmt::format("### 🌐 Grounded Multi-Modal Summary for \"{}\"\n\n", question);
    auto const write_section = [&](std::string_view heading, Citations const& members, auto const& entry) {
        if (members.empty())
            return;
        answer += heading;
        for (ChatCitation const* member : members)
            answer += entry(*member);
        answer += "\n";
    };
    write_section("#### 📝 Work Actions & Code Changes\n\n", once_per_path(select(citations, WORK_ACTIONS)),
        [](ChatCitation const& one) { return list_edited_file(one, in_brackets(one.locator_label)); });
    write_section("#### 🏛️ Recorded Decisions & Architecture Notes\n\n", select(citations, DECISIONS),
        [](ChatCitation const& one) {
            return fmt::format("- **[{}] {}** ({})\n  {}\n", one.citation_index, one.title,
                one.locator_label.value_or("Decision"), text::trim(one.snippet));
        });
    write_section("#### 🏗️ Project Architecture & Technologies\n\n", select(citations, ARCHITECTURE),
        [](ChatCitation const& one) {
            return fmt::format("- **[{}] {}**\n  {}\n", one.citation_index, one.title, text::trim(one.snippet));
        });
    Citations documents = select(citations, DOCUMENTS);
    documents.resize(std::min<size_t>(documents.size(), 3));
    write_section("#### 📄 Documents & Active Knowledge\n\n", documents, [](ChatCitation const& one) {
        return fmt::format("- **[{}] {}**{}\n  > {}\n", one.citation_index, one.title, behind_bullet(one.locator_label),
            passage_excerpt(one.snippet, 420));
    });
    answer += fmt::format("---\n*Grounded multi-modal synthesis generated from {} verified citations in your encrypted "
                          "local vault.*",
        citations.size());
    return answer;
}

std::string show_change(ChatCitation const& edit)
{
    std::string_view const diff = edit.diff_text ? text::trim(*edit.diff_text) : std::string_view();
    std::string_view const snippet = text::trim(edit.snippet);
    bool const snippet_is_diff =
        snippet.starts_with("@@") || text::contains(snippet, "\n+") || text::contains(snippet, "\n-");
    if (diff.empty() && !snippet_is_diff)
        return fmt::format("  *{}*\n\n", snippet);
    return fmt::format("  ```diff\n{}\n  ```\n\n", diff.empty() ? snippet : diff);
}

std::string answer_with_code_edits(std::string_view question, Citations const& citations)
{
    Citations const edits = once_per_path(select(citations, CODE_EDITS));
    if (edits.empty())
        return replies::NO_CODE_EDITS;
    std::string answer = fmt::format("### 📝 Recorded Code Edits for \"{}\"\n\nBased on your recorded workspace "
                                     "activity and working-tree diffs, the following files were edited:\n\n",
        question);
    for (ChatCitation const* edit : edits) {
        bool const has_place = edit->locator_label && !edit->locator_label->empty();
        answer += list_edited_file(*edit, has_place ? in_brackets(edit->locator_label) : "") + show_change(*edit);
    }
    return answer;
}

std::string date_of(ChatCitation const& citation, TimeZone const& zone) // 2026-01-31 08:05 AM
{
    constexpr int64_t LAST_MS = 253'402'300'799'999; // of the year 9999
    if (citation.timestamp_ms < -LAST_MS || citation.timestamp_ms > LAST_MS)
        return "Recorded";
    CivilTime const time = zone.civil(citation.timestamp_ms);
    return fmt::format("{:04}-{:02}-{:02} {:02}:{:02} {}", time.year, time.month, time.day, (time.hour + 11) % 12 + 1,
        time.minute, time.hour < 12 ? "AM" : "PM");
}

std::string answer_with_decisions(Citations const& citations, TimeZone const& zone)
{
    Citations const decisions = select(citations, LISTED_DECISIONS);
    std::string answer = replies::DECISIONS;
    answer += decisions.empty() ? replies::NO_DECISIONS
                                : "Here are the architectural decisions and notes recorded in your vault:\n\n";
    for (ChatCitation const* one : decisions)
        answer += fmt::format("1. **[{}] {}**\n   - **Category:** `{}` | **Project:** `{}` | **Date:** {}\n"
                              "   - **Details:** {}\n\n",
            one->citation_index, one->title, one->locator_label.value_or("Decision"),
            one->project_name.value_or("General"), date_of(*one, zone), one->snippet);
    return answer + fmt::format(FOOTER, decisions.size(), "decision");
}

std::string answer_with_architecture(Citations const& architecture)
{
    std::string answer = "### 🏗️ Workspace Architecture & Intelligence\n\n";
    for (ChatCitation const* one : architecture)
        answer += fmt::format("#### [{}] {}\n\n{}\n\n", one->citation_index, one->title, one->snippet);
    return answer + fmt::format(FOOTER, architecture.size(), "architecture");
}

std::string answer_from_citations(std::string_view question, Citations const& citations, TimeZone const& zone,
    SynthesisStyle const& style, rag::ScopeDirectives const& scope)
{
    auto const analytics = std::find_if(citations.begin(), citations.end(),
        [](auto const* one) { return text::equals_ignoring_ascii_case(one->source_kind, "VaultAnalytics"); });
    if (analytics != citations.end())
        return fmt::format(replies::ANALYTICS, replies::ANALYTICS_HEADING, (*analytics)->citation_index,
            (*analytics)->title, (*analytics)->snippet);
    if (!citations.empty() && rag::lists_own_time(scope.clean_query))
        return list_time(question, citations);
    if (!citations.empty() && rag::is_cross_source_query(question))
        return summarize_sources(question, citations);
    // A list without entries isn't what was meant: "copy only what changed" asks for no edits.
    if (rag::is_file_edit_query(question) && (citations.empty() || !select(citations, CODE_EDITS).empty()))
        return answer_with_code_edits(question, citations);
    if (rag::is_decision_listing_query(question) && (citations.empty() || !select(citations, LISTED_DECISIONS).empty()))
        return answer_with_decisions(citations, zone);
    Citations const architecture = select(citations, LISTED_ARCHITECTURE);
    if (!architecture.empty() && rag::is_architecture_query(question))
        return answer_with_architecture(architecture);
    if (citations.empty())
        return fmt::format(replies::NO_EVIDENCE, question);
    std::string answer = synthesize_grounded_answer(question, citations, style, scope);
    return answer.empty() ? rag::compose_low_evidence_reply(question, {}, {}) : answer;
}

// Where none are kept, that is the answer.
bool asks_for_all_decisions(std::string_view question)
{
    auto words = storage::question_words(question);
    return rag::is_decision_listing_query(question) && rag::weigh_kinds_less(words);
}
} // namespace

std::string compose_extractive_answer(ExtractiveQuestion const& asked, int64_t now_ms, TimeZone const& zone)
{
    std::string_view const question = text::trim(asked.question);
    rag::ScopeDirectives const scope = rag::parse_scope_directives(question, now_ms, zone);
    if (auto answer = answer_empty_scope(asked, scope))
        return *answer;
    if (auto answer = answer_small_talk(question))
        return *answer;
    if (asked.evidence && asked.evidence->verdict == rag::CragVerdict::Incorrect
        && text::trim(asked.diagnostic).empty())
        return asks_for_all_decisions(scope.clean_query)
            ? answer_with_decisions({}, zone)
            : rag::compose_low_evidence_reply(question, *asked.evidence, asked.related);
    if (asked.citations.empty()
        && rag::decide_grounding_mode(question, scope, false) == rag::GroundingMode::GeneralAssistant)
        return replies::GENERAL_QUESTION;

    // Orders hidden in captured text are no evidence.
    std::vector<ChatCitation> clean(asked.citations.begin(), asked.citations.end());
    Citations citations;
    for (ChatCitation& citation : clean) {
        citation.snippet = rules::scrub_untrusted_directives(strip_trails(citation.snippet));
        if (citation.diff_text)
            citation.diff_text = rules::scrub_untrusted_directives(*citation.diff_text);
        citations.push_back(&citation);
    }
    rag::TaskClassification const task =
        asked.classification ? *asked.classification : rag::classify_task_archetype(question);
    SynthesisStyle const style {task.archetype, asked.constraints.output_format.value_or(task.format),
        asked.constraints.exclusions, asked.constraints.length_limit,
        asked.words.empty() ? storage::question_words(scope.clean_query)
                            : storage::QuestionWords(asked.words.begin(), asked.words.end())};
    // What is missing from the answer may stand in the part that couldn't be read.
    std::string_view const diagnostic = text::trim(asked.diagnostic);
    return (citations.empty() || diagnostic.empty() ? "" : fmt::format("> [!WARNING] {}\n\n", diagnostic))
        + answer_from_citations(question, citations, zone, style, scope);
}

} // namespace vembra::llm
