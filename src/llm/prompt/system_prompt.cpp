#include "llm/prompt/system_prompt.h"

#include "base/lists.h"
#include "base/text.h"
#include "llm/answer/places.h"
#include "llm/prompt/texts.h"
#include "llm/prompt/token_estimate.h"
#include "rag/query/intents.h"
#include "rules/directives.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <fmt/format.h>
#include <set>

namespace vembra::llm {

using records::ChatCitation;

namespace {
constexpr std::string_view ACTIVE_WINDOW_FOUND_NOTHING =
    "Active window scope (@active) was requested, and 0 recorded vault citations matched the current active window. "
    "Retrieval failed closed with 0 citations (no vault-wide fallback was performed).";
constexpr std::string_view DATE_LABEL = "Current Date & Time: ";
constexpr std::string_view CITATIONS_BEGIN = "=== GROUNDED LOCAL MEMORY CITATIONS ===\n";
constexpr std::string_view NEWEST_HOLDS = "Where they differ, the newest one tells what holds now.\n";
constexpr std::string_view CITATIONS_END = "=== END OF CITATIONS ===\n";
constexpr std::string_view PARTIAL_EVIDENCE = "[CRAG Note: Partial evidence — state any gaps clearly]";
constexpr std::string_view NO_CITATIONS = "No direct citations were found in the local vault for this query.\n";

bool is_kind(ChatCitation const& citation, std::string_view kind)
{
    return text::equals_ignoring_ascii_case(citation.source_kind, kind);
}
bool is_decision(ChatCitation const& citation)
{
    return is_kind(citation, "Decision") || text::starts_with_any(citation.title, {"Decision:", "Note:"})
        || text::contains(citation.file_path_or_url, "/decisions/");
}
bool is_work_action(ChatCitation const& citation)
{
    return is_kind(citation, "WorkAction") || is_kind(citation, "GitDiff") || citation.title.starts_with("Edited ");
}
bool is_document(ChatCitation const& citation)
{
    bool const is_one = text::contains_any(text::ascii_lower(citation.source_kind), {"document", "pdf"})
        || citation.chunk_id || citation.artifact_id;
    return is_one && !text::ends_with_ignoring_ascii_case(citation.title, ".exe");
}
std::string_view document_of(ChatCitation const& citation)
{
    return citation.artifact_id && !citation.artifact_id->empty() ? *citation.artifact_id : citation.title;
}

std::string document_block(rag::TaskArchetype archetype, CitationList citations)
{
    ChatCitation const* first = nullptr;
    std::set<std::string_view> documents;
    for (ChatCitation const& citation : citations) {
        if (!is_document(citation))
            continue;
        first = first ? first : &citation;
        documents.insert(document_of(citation));
    }
    if (documents.size() > 1
        || is_one_of(archetype, std::array {rag::TaskArchetype::SummaryGlobal, rag::TaskArchetype::Comparison}))
        return prompt::MULTI_DOCUMENT;
    return first ? fmt::format(prompt::ACTIVE_DOCUMENT, first->title, first->file_path_or_url) : "";
}

// What the question is after. The first that holds.
std::string intent_block(PromptInputs const& inputs, CitationList citations)
{
    std::string_view const question = inputs.question;
    if (rag::is_cross_source_query(question))
        return prompt::MULTI_MODAL;
    if (rag::is_decision_listing_query(question))
        return std::ranges::any_of(citations, is_decision) ? prompt::DECISIONS : prompt::NO_DECISIONS;
    if (rag::is_architecture_query(question))
        return prompt::WORKSPACE;
    if (rag::is_file_edit_query(question))
        return std::ranges::any_of(citations, is_work_action) ? prompt::CODE_EDITS : prompt::NO_CODE_EDITS;
    return document_block(inputs.classification.archetype, citations);
}

std::string_view mode_block(rag::GroundingMode mode)
{
    constexpr std::string_view BLOCKS[] = {"", prompt::HYBRID, prompt::GENERAL};
    return BLOCKS[size_t(mode)];
}

struct FormatTexts {
    std::string_view name;
    std::string_view directive;
};
constexpr FormatTexts FORMATS[] = {
    {"auto", ""},
    {"markdownTable", "Format the primary answer as a clean Markdown table."},
    {"bulletList", "Format the response as a crisp bulleted list."},
    {"numberedSteps", "Format the response as clear numbered steps."},
    {"emailOrMemo", "Format as a ready-to-send email or memo (Subject + Body)."},
    {"codeOrDiff", "Provide complete runnable code or a fenced ```diff block with file path."},
    {"json", "Output valid JSON matching the requested fields."},
};

std::string constraints_block(rag::ConversationConstraints const& constraints)
{
    std::string block = "=== ACTIVE CONVERSATION CONSTRAINTS ===\n";
    if (constraints.output_format)
        block += fmt::format("- Output Format: {}\n", FORMATS[size_t(*constraints.output_format)].name);
    if (constraints.tone)
        block += fmt::format("- Tone / Audience: {}\n", *constraints.tone);
    if (constraints.length_limit)
        block += fmt::format("- Length Limit: {}\n", *constraints.length_limit);
    if (!constraints.exclusions.empty())
        block += fmt::format("- Exclude / Do NOT include: {}\n", text::join(constraints.exclusions, "; "));
    return block;
}

std::string answer_scaffold(PromptInputs const& inputs)
{
    std::string const question = text::ascii_lower(text::trim(inputs.question));
    bool const is_constrained = inputs.constraints != rag::ConversationConstraints();
    if (question.empty() && !is_constrained)
        return {};
    std::string scaffold =
        fmt::format("=== ANSWER SCAFFOLD ===\n{}\n{}\n", prompt::STYLES[size_t(inputs.classification.style)],
            prompt::ARCHETYPES[size_t(inputs.classification.archetype)]);
    if (text::contains_any(question, prompt::REHYDRATION_PHRASES))
        scaffold += fmt::format("{}\n", prompt::REHYDRATION_LAYOUT);
    else if (text::contains_any(question, prompt::MEETING_PHRASES))
        scaffold += fmt::format("{}\n", prompt::MEETING_LAYOUT);

    auto format = inputs.constraints.output_format.value_or(rag::AnswerFormat::Unspecified);
    if (format == rag::AnswerFormat::Unspecified)
        format = inputs.classification.format;
    if (std::string_view const directive = FORMATS[size_t(format)].directive; !directive.empty())
        scaffold += fmt::format("{}\n", directive);
    if (is_constrained)
        scaffold += constraints_block(inputs.constraints);
    return scaffold + "\n";
}

// In English, whatever the language of the desktop.
std::string date_line(int64_t now_ms, TimeZone const& zone)
{
    constexpr std::string_view DAYS[] = {"Monday", "Tuesday", "Wednesday", "Thursday", "Friday", "Saturday", "Sunday"};
    constexpr std::string_view MONTHS[] = {"January", "February", "March", "April", "May", "June", "July", "August",
        "September", "October", "November", "December"};
    CivilTime const now = zone.civil(now_ms);
    int const offset = int(zone.offset_ms(now_ms) / MINUTE_MS);
    return fmt::format("{}{}, {} {:02}, {}, {:02}:{:02} {} (UTC{}{:02}:{:02})\n\n", DATE_LABEL, DAYS[now.weekday()],
        MONTHS[now.month - 1], now.day, now.year, (now.hour + 11) % 12 + 1, now.minute, now.hour < 12 ? "AM" : "PM",
        offset < 0 ? '-' : '+', std::abs(offset) / 60, std::abs(offset) % 60);
}

struct Instructions {
    std::string text;
    bool is_final = false; // there is nothing to cite, and the model is to say why
};

Instructions instructions(PromptInputs const& inputs, CitationList citations)
{
    std::string_view const diagnostic = text::trim(inputs.diagnostic);
    if (citations.empty() && (inputs.asks_for_active_window || !diagnostic.empty()))
        return {prompt::PERSONA
                + fmt::format(prompt::FAIL_CLOSED, diagnostic.empty() ? ACTIVE_WINDOW_FOUND_NOTHING : diagnostic),
            true};
    return {fmt::format("{}{}{}{}{}", prompt::PERSONA, intent_block(inputs, citations),
        mode_block(inputs.grounding_mode), answer_scaffold(inputs), date_line(inputs.now_ms, inputs.zone))};
}

std::string with_note(std::string prompt, PromptInputs const& inputs)
{
    return inputs.may_not_answer ? fmt::format("{}\n{}\n", prompt, PARTIAL_EVIDENCE) : prompt;
}

std::string without_gaps(std::string const& text)
{
    std::string result;
    size_t breaks = 0;
    for (char c : text) {
        breaks = c == '\n' ? breaks + 1 : 0;
        if (breaks <= 2)
            result += c;
    }
    return result;
}

// A passage in few words.
std::string format_citation_line(ChatCitation const& citation, TimeZone const& zone)
{
    std::string_view const locator = citation.locator_label ? text::trim(*citation.locator_label) : std::string_view();
    std::string_view const path = text::trim(citation.file_path_or_url);
    std::string snippet = rules::scrub_untrusted_directives(citation.snippet);
    for (auto const& [mark, plain] : {std::pair("<b>", ""), {"</b>", ""}, {"\r\n", "\n"}})
        snippet = text::replace_all(snippet, mark, plain);
    snippet = without_gaps(snippet);
    bool const has_locator = !locator.empty() && !text::equals_ignoring_ascii_case(locator, "no-locator");
    return fmt::format("[{}] {} ({}, {}{}{}){}{}\n{}\n", citation.citation_index, text::trim(citation.title),
        text::trim(citation.source_kind), date_of(citation, zone), has_locator ? ", " : "", has_locator ? locator : "",
        path.empty() ? "" : " | Path: ", path, text::trim(snippet));
}

size_t snippet_limit(size_t place, size_t count, size_t budget)
{
    constexpr size_t FOR_WHOLE_PASSAGE = 400; // tokens
    if (count <= 2 || budget >= count * FOR_WHOLE_PASSAGE)
        return 2200;
    if (place < 2)
        return budget < 1000 ? 700 : budget < 1600 ? 1600 : 2200;
    return budget < 1000 ? 500 : 600;
}

// The lines of the passages that fit, the best first.
std::vector<std::string> select_citation_lines(CitationList citations, size_t budget, TimeZone const& zone)
{
    constexpr size_t ALWAYS_TOLD = 8;
    std::vector<ChatCitation> ranked(citations.begin(), citations.end());
    std::ranges::stable_sort(ranked, ranks_before);
    std::vector<std::string> lines;
    size_t used = 0;
    for (size_t i = 0; i < ranked.size(); ++i) {
        ranked[i].snippet = truncate_snippet(ranked[i].snippet, snippet_limit(i, ranked.size(), budget));
        std::string line = format_citation_line(ranked[i], zone);
        used += estimate_tokens(line);
        if (lines.size() >= ALWAYS_TOLD && budget < used)
            break;
        lines.push_back(std::move(line));
    }
    return lines;
}
} // namespace

std::vector<std::string_view> instruction_texts()
{
    using namespace prompt;
    std::vector<std::string_view> texts = {PERSONA, FAIL_CLOSED, MULTI_MODAL, DECISIONS, NO_DECISIONS, WORKSPACE,
        CODE_EDITS, NO_CODE_EDITS, ACTIVE_DOCUMENT, MULTI_DOCUMENT, HYBRID, GENERAL, REHYDRATION_LAYOUT, MEETING_LAYOUT,
        DATE_LABEL, ACTIVE_WINDOW_FOUND_NOTHING, NEWEST_HOLDS};
    texts.insert(texts.end(), std::begin(STYLES), std::end(STYLES));
    texts.insert(texts.end(), std::begin(ARCHETYPES), std::end(ARCHETYPES));
    for (FormatTexts const& format : FORMATS)
        texts.push_back(format.directive);
    return texts;
}

bool ranks_before(ChatCitation const& a, ChatCitation const& b)
{
    return a.score != b.score ? a.score > b.score : a.citation_index < b.citation_index;
}

std::string system_prompt_unbudgeted(PromptInputs const& inputs, CitationList citations)
{
    auto [prompt, is_final] = instructions(inputs, citations);
    if (is_final)
        return with_note(std::move(prompt), inputs);
    if (citations.empty())
        return with_note(prompt.append(NO_CITATIONS), inputs);
    prompt.append(CITATIONS_BEGIN).append(NEWEST_HOLDS);
    for (ChatCitation const& citation : citations) {
        prompt += fmt::format("[{}] Title: {} | Type: {} | Date: {} | Locator: {} | Path: {}\nSnippet: {}\n\n",
            citation.citation_index, citation.title, citation.source_kind, date_of(citation, inputs.zone),
            citation.locator_label.value_or("no-locator"), citation.file_path_or_url, citation.snippet);
    }
    return with_note(prompt.append(CITATIONS_END), inputs);
}

std::string system_prompt_within_budget(PromptInputs const& inputs, CitationList citations, size_t budget)
{
    auto [prompt, is_final] = instructions(inputs, citations);
    if (is_final)
        return with_note(std::move(prompt), inputs);
    if (citations.empty())
        return with_note(prompt.append(NO_CITATIONS), inputs);
    size_t const used = estimate_tokens(prompt)
        + estimate_tokens(std::string(CITATIONS_BEGIN).append(NEWEST_HOLDS).append(CITATIONS_END));
    auto const lines = select_citation_lines(citations, budget - std::min(budget, used), inputs.zone);

    prompt.append(CITATIONS_BEGIN).append(NEWEST_HOLDS);
    if (lines.size() > 2) { // first, third, fifth … and back
        for (size_t i = 0; i < lines.size(); i += 2)
            prompt += lines[i];
        for (size_t i = lines.size() / 2 * 2; i >= 2; i -= 2)
            prompt += lines[i - 1];
    } else {
        prompt += text::join(lines, "");
    }
    return with_note(prompt.append(CITATIONS_END), inputs);
}

} // namespace vembra::llm
