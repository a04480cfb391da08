#include "rag/rank/selection.h"

#include "base/pattern.h"
#include "base/text.h"
#include "rag/scope_checks.h"
#include "storage/search/chunk_search.h"

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <map>

namespace vembra::rag {

static size_t most_of_source(Question const& question, size_t top_k)
{
    if (question.names.size() > 1)
        return std::max<size_t>(top_k / question.names.size(), 1);
    return question.names.empty() && question.task.archetype == TaskArchetype::SummaryGlobal ? 2 : top_k;
}

std::string without_labels(std::string_view overview)
{
    static Pattern const LABELS(R"((?m)^#.*$|\*\*Document (?:Title|Classification):\*\*.*|\*\*[^*\n]+:\*\*)");
    return LABELS.replace_all(overview, "");
}

// Every overview has the words "key" and "document".
static bool has_only_labels(Search const& search, RetrievalCandidate const& candidate, std::string_view excerpt)
{
    return storage::is_written_overview(*candidate.chunk_id) && !candidate.vector_rank && !candidate.graph_rank
        && search.question.task.archetype != TaskArchetype::SummaryGlobal
        && find_words(search.question.words, without_labels(excerpt)).empty();
}

int64_t time_of(RetrievalCandidate const& candidate)
{
    std::error_code error;
    auto const written = std::filesystem::last_write_time(candidate.file_path_or_url, error);
    if (error)
        return candidate.timestamp_ms;
    auto const since_epoch = std::chrono::file_clock::to_sys(written).time_since_epoch();
    return std::chrono::duration_cast<std::chrono::milliseconds>(since_epoch).count();
}

RetrievalResult select_passages(Search& search, std::vector<TdRrfScoreDetail> const& ranking)
{
    storage::QuestionWords const words = search.question.subject();
    storage::Excerpts excerpts(words);
    size_t const most = most_of_source(search.question, search.top_k);
    std::map<std::string, size_t> of_source;
    RetrievalResult result;
    for (TdRrfScoreDetail const& row : ranking) {
        if (result.passages.size() == search.top_k)
            break;
        RetrievalCandidate const& candidate = *search.candidates.lookup(row.item_id);
        size_t& taken = of_source[text::ascii_lower(candidate.artifact_id.value_or(candidate.title))];
        if (taken == most || !is_wanted(search.question, candidate))
            continue;
        records::ChatCitation passage = citation_of(candidate, float(row.final_score));
        if (candidate.chunk_id) {
            auto excerpt = search.vault.excerpt_of(*candidate.chunk_id, candidate.snippet, excerpts);
            if (!excerpt || has_only_labels(search, candidate, *excerpt))
                continue;
            passage.snippet = std::move(*excerpt);
            passage.timestamp_ms = time_of(candidate);
        }
        ++taken;
        result.passages.push_back(std::move(passage));
        result.passages.back().citation_index = result.passages.size();
        result.score_details.push_back(row);
    }
    return result;
}

} // namespace vembra::rag
