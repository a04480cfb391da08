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
    std::string snippet; // what is shown, reranked and judged; a stored passage gets its own when it is chosen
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

    // How it matches what the question names. Set once, after the heads have run.
    bool matches_active_window = false;
    bool matches_document_scope = false;
    bool matches_project = false;
    bool matches_workspace = false;
    bool matches_filter_tokens = false;
    bool is_working_memory_anchor = false;
};

RetrievalCandidate candidate_of(records::DocumentSearchHit const&);
RetrievalCandidate candidate_of(records::DocumentArtifact const&); // the document as a whole
RetrievalCandidate candidate_of(records::DocumentArtifact const&, records::DocumentChunkV2 const&);
records::ChatCitation citation_of(RetrievalCandidate const&, float score); // its index is set where it is placed
bool has_text(records::ChatCitation const&); // and not just a title and a time, as a window that was open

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
    size_t size() const { return m_candidates.size(); }
    bool empty() const { return m_candidates.empty(); }

    auto begin() { return m_candidates.begin(); }
    auto end() { return m_candidates.end(); }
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

} // namespace vembra::rag
