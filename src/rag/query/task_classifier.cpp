#include "rag/query/task_classifier.h"

#include "base/text.h"
#include "rag/query/phrases.h"

#include <algorithm>
#include <mutex>
#include <optional>
#include <vector>

namespace vembra::rag {

namespace {
struct FormatRule {
    AnswerFormat format;
    Phrases phrases;
};
constexpr std::string_view JSON[] = {"json"};
constexpr std::string_view MARKDOWN_TABLE[] = {
    "markdown table", "in a table", "as a table", "comparison table", "table of"};
constexpr std::string_view NUMBERED_STEPS[] = {"step by step", "step-by-step", "numbered list", "numbered steps"};
constexpr std::string_view EMAIL_OR_MEMO[] = {"email", "memo", "slack", "standup", "letter"};
constexpr std::string_view BULLET_LIST[] = {"bullet", "bullets"};
constexpr std::string_view CODE_OR_DIFF[] = {
    "code snippet", "unified diff", "git diff", "write a regex", "write a function"};
constexpr FormatRule FORMATS[] = {{AnswerFormat::Json, JSON}, {AnswerFormat::MarkdownTable, MARKDOWN_TABLE},
    {AnswerFormat::NumberedSteps, NUMBERED_STEPS}, {AnswerFormat::EmailOrMemo, EMAIL_OR_MEMO},
    {AnswerFormat::BulletList, BULLET_LIST}, {AnswerFormat::CodeOrDiff, CODE_OR_DIFF}};

struct ArchetypeRule {
    TaskArchetype archetype;
    float confidence;
    Phrases beginnings;
    Phrases phrases;
};
constexpr std::string_view META_REFINEMENT_BEGINNINGS[] = {
    "make it ", "make that ", "turn that into", "put that in", "format as ", "shorter", "more detail", "explain #"};
constexpr std::string_view META_REFINEMENT_PHRASES[] = {"without including", "exclude"};
constexpr std::string_view COMPARISON_PHRASES[] = {
    "vs.", "compare", "comparison", "versus", "difference between", "differences between", "redline"};
constexpr std::string_view DRAFTING_BEGINNINGS[] = {"draft ", "write ", "compose ", "rewrite "};
constexpr std::string_view DRAFTING_PHRASES[] = {
    "draft a", "draft an", "reply email", "pr description", "standup", "prep me", "prep a"};
constexpr std::string_view TROUBLESHOOTING_PHRASES[] = {"error", "errors", "failing", "broken", "troubleshoot", "debug",
    "debugging", "how do i fix", "how to fix", "why does it fail", "step by step", "step-by-step"};
constexpr std::string_view DECISION_REVIEW_PHRASES[] = {
    "decision", "decisions", "tradeoff", "trade-off", "should we", "risks in", "critique", "review this"};
constexpr std::string_view AGGREGATION_TEMPORAL_PHRASES[] = {"how many", "how much time", "total", "count", "list all",
    "which files", "what did i work on", "what changed since", "couple of weeks ago", "weeks ago", "last month",
    "yesterday"};
constexpr std::string_view SUMMARY_GLOBAL_PHRASES[] = {
    "summarize", "summary", "main themes", "overarching", "overview", "tl;dr", "recap", "what was that about"};
constexpr std::string_view EXPLANATION_BEGINNINGS[] = {"explain ", "why ", "how does ", "how do "};
constexpr std::string_view EXPLANATION_PHRASES[] = {"walk me through", "in plain english", "what is the rationale"};
constexpr std::string_view DIRECT_LOOKUP_BEGINNINGS[] = {"what is ", "what's ", "who ", "where ", "when ", "which "};
constexpr std::string_view DIRECT_LOOKUP_PHRASES[] = {"exact", "file path", "liability cap"};
// The first that fits decides.
constexpr ArchetypeRule ARCHETYPES[] = {
    {TaskArchetype::MetaRefinement, 0.94f, META_REFINEMENT_BEGINNINGS, META_REFINEMENT_PHRASES},
    {TaskArchetype::Comparison, 0.94f, {}, COMPARISON_PHRASES},
    {TaskArchetype::Drafting, 0.92f, DRAFTING_BEGINNINGS, DRAFTING_PHRASES},
    {TaskArchetype::Troubleshooting, 0.91f, {}, TROUBLESHOOTING_PHRASES},
    {TaskArchetype::DecisionReview, 0.90f, {}, DECISION_REVIEW_PHRASES},
    {TaskArchetype::AggregationTemporal, 0.89f, {}, AGGREGATION_TEMPORAL_PHRASES},
    {TaskArchetype::SummaryGlobal, 0.90f, {}, SUMMARY_GLOBAL_PHRASES},
    {TaskArchetype::Explanation, 0.88f, EXPLANATION_BEGINNINGS, EXPLANATION_PHRASES},
    {TaskArchetype::DirectLookup, 0.86f, DIRECT_LOOKUP_BEGINNINGS, DIRECT_LOOKUP_PHRASES}};

constexpr std::string_view CONCISE[] = {"brief", "briefly", "concise", "tl;dr", "tldr", "short", "shorter",
    "in 1 sentence", "one sentence", "just the", "only the", "quick answer"};
constexpr std::string_view DEEP_DIVE[] = {"in detail", "detailed", "deep dive", "comprehensive", "thorough",
    "thoroughly", "elaborate", "step by step", "step-by-step", "walk me through", "line by line", "everything about",
    "full breakdown"};

// By archetype, in the order of the enumeration.
constexpr std::string_view EXEMPLARS[][2] = {
    {"what is the exact value date path or name", "who wrote this or where is this file located"},
    {"explain how this works and why it is designed this way",
        "walk me through this concept or function in plain english"},
    {"summarize the main themes key findings and overview", "give me an executive summary across these documents"},
    {"draft write or compose an email memo standup or message",
        "rewrite or turn these notes into a polished deliverable"},
    {"compare differences and similarities between two options or versions",
        "what changed between version a and version b"},
    {"debug fix or troubleshoot this error step by step", "why is this failing and how do I resolve it"},
    {"how many hours count total or what happened over time", "list all items or changes from last week or yesterday"},
    {"review risks tradeoffs or recorded architectural decisions",
        "should we choose option a or evaluate this proposal"},
    {"make it shorter format as a table or adjust the tone", "tell me more about item 2 or exclude that part"}};
constexpr float SIMILAR_ENOUGH = 0.5f;

bool fits(ArchetypeRule const& rule, std::string_view text)
{
    return (rule.archetype == TaskArchetype::Comparison && says_versus(text))
        || text::starts_with_any(text, rule.beginnings) || contains_any_phrase_bounded(text, rule.phrases);
}

AnswerStyle detect_answer_style(std::string_view text, TaskArchetype archetype)
{
    if (contains_any_phrase_bounded(text, CONCISE))
        return AnswerStyle::Concise;
    if (contains_any_phrase_bounded(text, DEEP_DIVE))
        return AnswerStyle::DeepDive;
    return archetype == TaskArchetype::DirectLookup ? AnswerStyle::Concise : AnswerStyle::Standard;
}

struct Exemplar {
    TaskArchetype archetype;
    vector::Int8Embedding embedding;
};

std::vector<Exemplar> build_task_exemplar_set(EmbedText const& embed)
{
    std::vector<Exemplar> exemplars;
    for (size_t i = 0; i < std::size(EXEMPLARS); ++i) {
        std::vector<float> mean;
        float embedded = 0;
        for (std::string_view text : EXEMPLARS[i]) {
            auto const embedding = embed(text);
            if (!embedding)
                continue;
            std::vector<float> const values = vector::dequantize_int8(*embedding);
            mean.resize(embedded > 0 ? std::min(mean.size(), values.size()) : values.size());
            for (size_t d = 0; d < mean.size(); ++d)
                mean[d] += values[d];
            ++embedded;
        }
        for (float& value : mean)
            value /= embedded;
        if (auto quantized = vector::quantize_int8(mean); embedded > 0 && quantized)
            exemplars.push_back({TaskArchetype(i), std::move(*quantized)});
    }
    return exemplars;
}

// Kept once it holds something: while the model is still being fetched, every embedding fails.
std::vector<Exemplar> task_exemplar_set(EmbedText const& embed)
{
    static std::mutex mutex;
    static std::vector<Exemplar> exemplars;
    std::lock_guard const lock(mutex);
    if (exemplars.empty())
        exemplars = build_task_exemplar_set(embed);
    return exemplars;
}

std::optional<TaskClassification> classify_by_exemplars(std::string_view question, EmbedText const& embed)
{
    auto const asked = embed(question);
    if (!asked)
        return std::nullopt;
    TaskClassification best {.confidence = 0, .from_exemplar = true};
    for (Exemplar const& exemplar : task_exemplar_set(embed)) {
        float const similarity = vector::cosine_similarity_i8(asked->values, exemplar.embedding.values);
        if (similarity > best.confidence) {
            best.confidence = similarity;
            best.archetype = exemplar.archetype;
        }
    }
    best.confidence = std::min(best.confidence, 1.0f);
    return best.confidence >= SIMILAR_ENOUGH ? std::optional(best) : std::nullopt;
}

TaskClassification classify(std::string_view text, std::string_view question, EmbedText const& embed)
{
    for (ArchetypeRule const& rule : ARCHETYPES) {
        if (fits(rule, text))
            return {.confidence = rule.confidence, .archetype = rule.archetype};
    }
    if (embed && !text.empty()) {
        if (auto const found = classify_by_exemplars(question, embed))
            return *found;
    }
    return {};
}
} // namespace

AnswerFormat detect_answer_format(std::string_view text)
{
    for (FormatRule const& rule : FORMATS) {
        if (contains_any_phrase_bounded(text, rule.phrases))
            return rule.format;
    }
    return AnswerFormat::Unspecified;
}

std::string_view name_of(TaskArchetype archetype)
{
    constexpr std::string_view NAMES[] = {"directLookup", "explanation", "summaryGlobal", "drafting", "comparison",
        "troubleshooting", "aggregationTemporal", "decisionReview", "metaRefinement"};
    return NAMES[size_t(archetype)];
}

TaskClassification classify_task_archetype(std::string_view question, EmbedText const& embed)
{
    std::string const text = text::ascii_lower(text::trim(question));
    TaskClassification result = classify(text, question, embed);
    result.format = detect_answer_format(text);
    result.style = detect_answer_style(text, result.archetype);
    return result;
}

} // namespace vembra::rag
