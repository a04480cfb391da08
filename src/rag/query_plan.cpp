#include "rag/query_plan.h"

#include "base/lists.h"
#include "base/text.h"
#include "rag/query/document_references.h"
#include "rag/query/phrases.h"

#include <span>

namespace vembra::rag {

namespace {
constexpr std::string_view COMPARISON_LEADS[] = {"compare ", "comparison of ", "comparison between ",
    "differences between ", "difference between ", "diff between "};
constexpr std::string_view ENUMERATION_LEADS[] = {"compare ", "contrast ", "synthesize ", "summarize "};
constexpr std::string_view GROUP_SEPARATORS[] = {" across ", " among "};
constexpr std::string_view ITEM_SEPARATORS[] = {", and ", ", AND ", " and ", " AND "};
constexpr std::string_view GROUP_ARTICLES[] = {"the ", "all ", "both "};
constexpr std::string_view NO_FILE_QUESTION_WORDS[] = {
    "compare", "comparison", "contrast", "across", "between", "among", "the", "and", "in"};
constexpr std::string_view VERSUS[] = {" vs. ", " vs ", " versus ", " and ", " with ", " to "};
constexpr size_t PLAIN_VERSUS = 3; // those that mean a comparison even without a lead
constexpr std::string_view FACETS[] = {" on ", " for ", " regarding ", " about ", " in terms of "};
constexpr std::string_view QUESTION_SEPARATORS[] = {"; ", " and also ", " then "};
constexpr size_t LONGEST_PLAN = 4;
constexpr size_t LONGEST_ITEM = 5; // in words
constexpr size_t SHORTEST_QUESTION = 3;

std::string_view clean(std::string_view piece)
{
    return text::trim(text::trim_chars(text::trim(piece), "!\"',.:;?"));
}

std::string_view without_first_of(std::string_view text, Phrases beginnings)
{
    for (std::string_view beginning : beginnings) {
        if (text.size() > beginning.size() && text::starts_with_ignoring_ascii_case(text, beginning))
            return text::trim(text.substr(beginning.size()));
    }
    return text;
}

struct Halves {
    std::string_view before;
    std::string_view after;
};
std::optional<Halves> split_at(std::string_view text, std::string_view separator)
{
    size_t const at = text::find_ignoring_ascii_case(text, separator);
    if (at == text.npos)
        return std::nullopt;
    return Halves {text.substr(0, at), text.substr(at + separator.size())};
}

// "progress across alpha, beta and gamma"
QueryPlan plan_enumeration(std::string_view body)
{
    for (std::string_view separator : GROUP_SEPARATORS) {
        auto const halves = split_at(body, separator);
        if (!halves)
            continue;
        std::string list(halves->after);
        for (std::string_view item_separator : ITEM_SEPARATORS)
            list = text::replace_all(list, item_separator, ", ");
        std::vector<std::string_view> items;
        for (std::string_view item : text::split(list, ",")) {
            if (item = clean(item); !item.empty() && text::words(item).size() <= LONGEST_ITEM)
                items.push_back(item);
        }
        std::string_view const group = without_first_of(text::trim(halves->before), GROUP_ARTICLES);
        if (group.empty() || items.size() < 2 || items.size() > LONGEST_PLAN)
            continue;
        QueryPlan plan;
        for (std::string_view item : items)
            plan.add(text::join(std::array {item, group}, " "));
        return plan;
    }
    return {};
}

// "what do a.pdf, b.docx and c.xlsx say about pricing"
QueryPlan plan_files(std::string_view question)
{
    std::vector<std::string> files = infer_doc_scopes(question);
    std::erase_if(files, [](std::string const& reference) { return !text::contains(reference, '.'); });
    if (files.size() < 3)
        return {};
    std::string rest(question);
    for (std::string const& file : files)
        rest = text::replace_all(rest, file, " ");
    for (char& c : rest)
        c = text::contains("!,.;?", c) ? ' ' : c;
    std::vector<std::string_view> words = text::words(rest);
    std::erase_if(words, [](auto word) { return is_one_of(text::ascii_lower(word), NO_FILE_QUESTION_WORDS); });
    std::string const asked = text::join(words, " ");
    QueryPlan plan;
    for (std::string const& file : std::span(files).first(std::min(files.size(), LONGEST_PLAN)))
        plan.add(text::join(std::array<std::string_view, 2> {file, asked}, " "));
    return plan;
}

struct Comparison {
    std::string left;
    std::string right;
    std::string facet;
};

// "alpha" and "beta performance" are two subjects under one aspect.
std::optional<Comparison> split_facet(std::string_view left, std::string_view right)
{
    left = clean(left);
    right = clean(right);
    if (left.empty() || right.empty())
        return std::nullopt;
    for (std::string_view separator : FACETS) {
        auto const halves = split_at(right, separator);
        if (!halves)
            continue;
        std::string_view const subject = clean(halves->before);
        std::string_view const facet = clean(halves->after);
        if (!subject.empty() && !facet.empty())
            return Comparison {std::string(left), std::string(subject), std::string(facet)};
        break;
    }
    std::vector<std::string_view> const words = text::words(right);
    if (text::words(left).size() == 1 && words.size() >= 2) {
        std::string_view const subject = clean(words.front());
        std::string const rest = text::join(std::span(words).subspan(1), " ");
        if (!subject.empty() && !clean(rest).empty())
            return Comparison {std::string(left), std::string(subject), std::string(clean(rest))};
    }
    return Comparison {std::string(left), std::string(right), ""};
}

QueryPlan plan_comparison(std::optional<Halves> const& sides)
{
    QueryPlan plan;
    if (auto const compared = sides ? split_facet(sides->before, sides->after) : std::nullopt) {
        std::optional<std::string> const facet =
            compared->facet.empty() ? std::nullopt : std::optional(compared->facet);
        for (std::string const& subject : {compared->left, compared->right})
            plan.add(subject + " " + compared->facet, facet);
    }
    return plan;
}

QueryPlan plan_comparison(std::string_view body, Phrases separators)
{
    for (std::string_view separator : separators) {
        if (QueryPlan plan = plan_comparison(split_at(body, separator)); !plan.empty())
            return plan;
    }
    return {};
}

// "both alpha and beta"
QueryPlan plan_both(std::string_view question)
{
    auto const both = split_at(question, "both ");
    return both ? plan_comparison(split_at(both->after, " and ")) : QueryPlan();
}

std::vector<std::string_view> split_ignoring_case(std::string_view text, std::string_view separator)
{
    std::vector<std::string_view> parts;
    while (auto const halves = split_at(text, separator)) {
        parts.push_back(halves->before);
        text = halves->after;
    }
    parts.push_back(text);
    return parts;
}

QueryPlan plan_questions(std::vector<std::string_view> const& pieces)
{
    QueryPlan plan;
    for (std::string_view piece : pieces) {
        if (plan.size() < LONGEST_PLAN && text::words(clean(piece)).size() >= SHORTEST_QUESTION)
            plan.add(clean(piece));
    }
    return plan;
}

// "explain the cache? how is it evicted?"
QueryPlan plan_several_questions(std::string_view question, TaskArchetype archetype)
{
    if (std::count(question.begin(), question.end(), '?') >= 2)
        return plan_questions(text::split(question, "?"));
    using enum TaskArchetype;
    if (archetype != Explanation && archetype != SummaryGlobal && archetype != Comparison
        && archetype != DecisionReview)
        return {};
    for (std::string_view separator : QUESTION_SEPARATORS) {
        if (QueryPlan plan = plan_questions(split_ignoring_case(question, separator)); plan.size() >= 2)
            return plan;
    }
    return {};
}
} // namespace

QueryPlan plan_sub_queries(std::string_view question, TaskArchetype archetype)
{
    question = text::trim(question);
    bool const led = text::starts_with_any(text::ascii_lower(question), COMPARISON_LEADS);
    std::string_view const compared = without_first_of(question, COMPARISON_LEADS);
    Phrases const versus = Phrases(VERSUS).first(led ? std::size(VERSUS) : PLAIN_VERSUS);

    QueryPlan plan = plan_enumeration(led ? compared : without_first_of(question, ENUMERATION_LEADS));
    if (plan.size() < 2)
        plan = plan_files(question);
    if (plan.size() < 2)
        plan = plan_comparison(led ? compared : question, versus);
    if (plan.size() < 2 && !led)
        plan = plan_both(question);
    if (plan.size() < 2)
        plan = plan_several_questions(question, archetype);
    return plan.size() < 2 ? QueryPlan() : plan;
}

} // namespace vembra::rag
