#pragma once

#include "records/chat.h"
#include "records/documents.h"

#include <cstdint>
#include <optional>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

namespace vembra::rag {

// One thing that may answer the question, as a retrieval head found it. Fusion ranks these; the chosen ones become
// citations.
struct RetrievalCandidate {
    std::optional<uint64_t> fts_rank; // ranks count from 1
    std::optional<uint64_t> vector_rank;
    std::optional<uint64_t> graph_rank;
    std::optional<uint64_t> byte_start;
    std::optional<uint64_t> byte_end;
    std::string item_id; // a lower-case kind, a colon and the item's own identifier: "workaction:…"
    std::string source_kind;
    std::string title;
    std::string file_path_or_url;
    std::string snippet; // what is shown, reranked and graded
    std::optional<std::string> locator_label;
    std::optional<std::string> project_name;
    std::optional<std::string> workspace_path;
    std::optional<std::string> git_branch;
    std::optional<std::string> chunk_id;
    std::optional<std::string> artifact_id;
    std::optional<std::string> diff_text;
    std::optional<uint32_t> lines_added;
    std::optional<uint32_t> lines_removed;
    int64_t timestamp_ms = 0; // 0 when the item has no time
    float prior_score = 0; // the head's own relevance score
    float confidence = 0; // strength of a semantic match; 0 where the head has none
    float graph_score = 0;

    // Reasons to rank it higher.
    bool matches_active_window = false;
    bool matches_document_scope = false;
    bool in_time_window = false;
    bool matches_project = false;
    bool matches_workspace = false;
    bool matches_filter_tokens = false;
    bool is_working_memory_anchor = false;
    bool anchor_boost = false;
};

RetrievalCandidate candidate_of(records::DocumentSearchHit const&);
records::ChatCitation citation_of(RetrievalCandidate const&, float score); // its index is set where it is placed

// The candidates of one question, in the order in which they were first found. A later find of the same item replaces
// the earlier one whole; a head that wants to keep the earlier one looks it up and updates it in place.
class CandidateSet {
public:
    void insert(RetrievalCandidate candidate)
    {
        auto const [place, is_new] = m_places.try_emplace(candidate.item_id, m_candidates.size());
        if (is_new)
            m_candidates.push_back(std::move(candidate));
        else
            m_candidates[place->second] = std::move(candidate);
    }
    RetrievalCandidate* lookup(std::string const& item_id)
    {
        auto const found = m_places.find(item_id);
        return found == m_places.end() ? nullptr : &m_candidates[found->second];
    }
    RetrievalCandidate const* lookup(std::string const& item_id) const
    {
        return const_cast<CandidateSet*>(this)->lookup(item_id);
    }
    bool contains(std::string const& item_id) const { return m_places.contains(item_id); }
    size_t size() const { return m_candidates.size(); }
    bool empty() const { return m_candidates.empty(); }
    template <typename Predicate> void remove_if(Predicate const& predicate)
    {
        std::erase_if(m_candidates, predicate);
        m_places.clear();
        for (RetrievalCandidate const& candidate : m_candidates)
            m_places.emplace(candidate.item_id, m_places.size());
    }

    auto begin() const { return m_candidates.begin(); }
    auto end() const { return m_candidates.end(); }

private:
    std::vector<RetrievalCandidate> m_candidates;
    std::unordered_map<std::string, size_t> m_places;
};

// Older rows hold seconds.
constexpr int64_t epoch_ms(int64_t time)
{
    return time > 0 && time < 100'000'000'000 ? time * 1000 : time;
}

// How the score of one candidate came about.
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
};

struct RetrievalResult {
    records::ChatRetrievalStats stats;
    std::vector<records::ChatCitation> passages; // best first
    std::vector<TdRrfScoreDetail> score_details;
};

} // namespace vembra::rag
