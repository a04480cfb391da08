#pragma once

#include "rag/query/scope_parser.h"
#include "rag/query/task_classifier.h"
#include "records/chat.h"
#include "records/graph.h"
#include "records/vault_id.h"
#include "storage/search/question_words.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace vembra::rag {

enum class CragVerdict : uint8_t { Correct, Ambiguous, Incorrect };
std::string_view name_of(CragVerdict); // "Correct"

// How far the passages found answer the question. Incorrect where nothing was found, or a model has read that nothing
// answers; Ambiguous where no model has read them.
struct CragEvaluation {
    CragVerdict verdict = CragVerdict::Incorrect;
    std::optional<float> score = {}; // 0 to 1, of the model that has read them
};

// How the score of one passage came about.
struct TdRrfScoreDetail {
    std::string item_id;
    std::string title;
    std::optional<uint64_t> fts_rank;
    std::optional<uint64_t> vector_rank;
    std::optional<uint64_t> graph_rank;
    double fts_reciprocal = 0;
    double vector_reciprocal = 0;
    double graph_reciprocal = 0;
    double rrf_base_score = 0;
    double recency_decay = 1;
    double scope_multiplier = 1;
    double final_score = 0;
    bool is_working_memory_anchor = false;

    static records::RecordTable const& record();
};

// What was found for a question, with what was understood of it, so that nobody who writes the answer has to understand
// it again.
struct RetrievalResult {
    records::ChatRetrievalStats stats;
    std::vector<records::ChatCitation> passages; // best first
    std::vector<TdRrfScoreDetail> score_details;
    std::vector<records::KgEntity> graph_entities; // what the question is about, as far as the graph knows
    CragEvaluation evidence;
    ScopeDirectives scope;
    TaskClassification task;
    storage::QuestionWords words;
};

} // namespace vembra::rag
