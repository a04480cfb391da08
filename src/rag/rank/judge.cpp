#include "rag/rank/judge.h"

#include "base/log.h"
#include "base/text.h"
#include "storage/search/excerpts.h"
#include "vector/cross_encoder.h"

#include <algorithm>
#include <array>

namespace vembra::rag {

std::string_view name_of(CragVerdict verdict)
{
    constexpr std::string_view NAMES[] = {"Correct", "Ambiguous", "Incorrect"};
    return NAMES[size_t(verdict)];
}

std::string text_of(records::ChatCitation const& citation)
{
    return text::join(
        std::array<std::string_view, 5> {citation.title, text::file_name(citation.file_path_or_url),
            citation.project_name ? std::string_view(*citation.project_name) : std::string_view(),
            citation.locator_label ? std::string_view(*citation.locator_label) : std::string_view(), citation.snippet},
        "\n");
}

std::optional<std::vector<double>> read_texts(
    RagEngineContext const& engine, Question const& question, std::span<std::string const> texts)
{
    constexpr size_t READ = 800; // characters, about what the model takes
    if (!engine.reranker || !engine.reranker->is_available())
        return std::nullopt;
    std::vector<std::string> parts;
    for (std::string const& text : texts)
        parts.push_back(storage::Excerpts(question.words, READ).next(text, 0, {}).value_or(text));
    std::vector<std::string_view> const views(parts.begin(), parts.end());
    auto const scores = engine.reranker->score(question.search_text, views);
    if (!scores) {
        log::warn("vembra_core::rag", "No model reads the passages: {}", scores.error().message);
        return std::nullopt;
    }
    return std::vector<double>(scores->begin(), scores->end());
}

CragEvaluation evaluate_crag(
    RagEngineContext const& engine, Question const& question, std::span<records::ChatCitation const> citations)
{
    constexpr size_t JUDGED = 3;
    constexpr double ANSWERS = 0.5;
    constexpr double ANSWERS_WHOLE = 0.72;
    if (citations.empty())
        return {.verdict = CragVerdict::Incorrect};
    // A list of what was done, kept or decided is what was asked for, whatever its entries say.
    if (question.lists || question.lists_time)
        return {.verdict = CragVerdict::Ambiguous};
    std::vector<std::string> texts;
    for (records::ChatCitation const& citation : citations.first(std::min(citations.size(), JUDGED)))
        texts.push_back(text_of(citation));
    if (question.task.archetype == TaskArchetype::Comparison)
        texts = {text::join(texts, "\n")};
    auto const scores = read_texts(engine, question, texts);
    if (!scores)
        return {.verdict = CragVerdict::Ambiguous};
    double const best = std::clamp(std::ranges::max(*scores), 0.0, 1.0);
    return {.verdict = best >= ANSWERS_WHOLE ? CragVerdict::Correct
            : best >= ANSWERS                ? CragVerdict::Ambiguous
                                             : CragVerdict::Incorrect,
        .score = float(best)};
}

} // namespace vembra::rag
