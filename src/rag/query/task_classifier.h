#pragma once

#include "base/result.h"
#include "vector/int8_embedding.h"

#include <cstdint>
#include <functional>
#include <string_view>

namespace vembra::rag {

enum class TaskArchetype : uint8_t {
    DirectLookup,
    Explanation,
    SummaryGlobal,
    Drafting,
    Comparison,
    Troubleshooting,
    AggregationTemporal,
    DecisionReview,
    MetaRefinement, // rework the previous answer
};
std::string_view name_of(TaskArchetype); // "directLookup"

enum class AnswerFormat : uint8_t {
    Unspecified,
    MarkdownTable,
    BulletList,
    NumberedSteps,
    EmailOrMemo,
    CodeOrDiff,
    Json
};

AnswerFormat detect_answer_format(std::string_view question);

enum class AnswerStyle : uint8_t { Concise, Standard, DeepDive };

struct TaskClassification {
    float confidence = 0.6f;
    TaskArchetype archetype = TaskArchetype::Explanation;
    AnswerFormat format = AnswerFormat::Unspecified;
    AnswerStyle style = AnswerStyle::Standard;
    bool from_exemplar = false;

    bool operator==(TaskClassification const&) const = default;
};

using EmbedText = std::function<Result<vector::Int8Embedding>(std::string_view)>;

// What kind of answer a question asks for. Only where its wording doesn't tell is it compared with example sentences,
// which needs the embedding model; without one it is taken for a wish to have something explained.
TaskClassification classify_task_archetype(std::string_view question, EmbedText const& embed = {});

} // namespace vembra::rag
