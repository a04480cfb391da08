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

// How far the passages found answer the question.
struct CragEvaluation {
    std::optional<std::string> note; // for whoever writes the answer
    double max_raw_score = 0;
    uint64_t distinct_sources = 0;
    float score = 0; // 0 to 1
    bool hard_fail = false;
    CragVerdict verdict = CragVerdict::Incorrect;
    bool is_read = false; // by a model; words alone can only guess
};
uint8_t confidence_percent(float score);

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
// or judge it again.
struct RetrievalResult {
    records::ChatRetrievalStats stats;
    std::vector<records::ChatCitation>
        passages; // best first; they may only be quoted when the evidence isn't Incorrect
    std::vector<TdRrfScoreDetail> score_details;
    std::vector<records::KgEntity> graph_entities; // what the question is about, as far as the graph knows
    CragEvaluation evidence;
    std::vector<std::string> related; // documents to offer instead when nothing answers
    ScopeDirectives scope;
    TaskClassification task;
    storage::QuestionWords words;
};

} // namespace vembra::rag
