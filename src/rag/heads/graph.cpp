#include "storage/knowledge/graph.h"
#include "base/lists.h"
#include "base/text.h"
#include "rag/heads/heads.h"
#include "rag/rank/page_rank.h"
#include "rag/search.h"
#include "storage/databases/record_rows.h"

#include <algorithm>

namespace vembra::rag::heads {

namespace {
using records::KgEntity;

constexpr size_t SHORTEST_NAME = 3;
constexpr size_t MOST_ENTITIES = 10; // told with the answer
constexpr size_t MOST_PULLED = 3;
constexpr float LEAST_SCORE = 0.0001F;
constexpr float LEAST_TO_PULL = 0.05F;
constexpr std::string_view DOCUMENT = "doc:";

// Every run of words that may be a name: "harbour", "harbour museum", "museum".
std::vector<std::string> possible_names(std::string_view question)
{
    constexpr size_t MOST_WORDS = 50;
    constexpr size_t LONGEST_NAME = 8; // in words
    std::vector<std::string_view> words = text::alphanumeric_runs(question);
    words.resize(std::min(words.size(), MOST_WORDS));
    std::vector<std::string> names;
    for (size_t first = 0; first < words.size(); ++first) {
        for (size_t last = first; last < std::min(first + LONGEST_NAME, words.size()); ++last) {
            char const* const begin = words[first].data();
            std::string_view const name(begin, size_t(words[last].data() + words[last].size() - begin));
            if (name.size() >= SHORTEST_NAME)
                add_new(names, name);
        }
    }
    return names;
}

// What the question names. A document or decision may be named in other words than those of its whole title.
std::vector<std::string> seeds_of(Search& search)
{
    std::vector<std::string> const names = possible_names(search.question.search_text);
    std::vector<std::string> seeds =
        search.vault.read_rows([&](storage::Connection& db, storage::ColumnCipher const& cipher) {
            return storage::find_kg_entities(db, cipher, names);
        });
    if (!seeds.empty())
        return seeds;
    for (RetrievalCandidate const& candidate : search.candidates) {
        if (!candidate.artifact_id && candidate.source_kind == "Decision")
            add_new(seeds, candidate.item_id);
        if (candidate.artifact_id && search.question.named.match(candidate.file_path_or_url, candidate.title))
            add_new(seeds, std::string(DOCUMENT) + *candidate.artifact_id);
    }
    return seeds;
}

// What the work around the seeds is about, as it was at the end of the time that the question speaks of.
std::vector<std::pair<float, KgEntity>> ranked_entities(Search& search, std::vector<std::string> const& seeds)
{
    int64_t const moment = search.question.scope.end_ms.value_or(search.question.now_ms);
    return search.vault.read_rows(
        [&](storage::Connection& db,
            storage::ColumnCipher const& cipher) -> Result<std::vector<std::pair<float, KgEntity>>> {
            auto const relations = TRY(storage::load_kg_relations_around(db, search.vault.vault(), seeds, moment));
            auto visited = personalized_pagerank(seeds, relations);
            std::erase_if(visited, [](auto const& one) { return one.first < LEAST_SCORE; });
            visited.resize(std::min(visited.size(), 5 * search.top_k));
            std::vector<std::string> ids;
            for (auto const& [score, id] : visited)
                ids.push_back(id);
            std::vector<KgEntity> const entities = TRY(storage::load_by_ids<KgEntity>(db, cipher, ids));
            std::vector<std::pair<float, KgEntity>> ranked;
            for (auto const& [score, id] : visited) {
                auto const entity = std::ranges::find(entities, id, &KgEntity::entity_id);
                if (entity != entities.end() && entity->created_at_ms <= moment)
                    ranked.emplace_back(score, *entity);
            }
            return ranked;
        });
}

bool is_about(RetrievalCandidate const& candidate, KgEntity const& entity)
{
    std::string const name = text::ascii_lower(entity.canonical_name);
    return (name.size() >= SHORTEST_NAME
               && (text::contains_ignoring_ascii_case(candidate.title, name)
                   || text::contains_ignoring_ascii_case(candidate.file_path_or_url, name)
                   || text::equals_ignoring_ascii_case(candidate.project_name.value_or(""), name)))
        || (candidate.artifact_id && !candidate.artifact_id->empty()
            && text::contains_ignoring_ascii_case(entity.entity_id, *candidate.artifact_id));
}

void pull_document(Search& search, KgEntity const& entity, float score, size_t& pulled)
{
    bool const is_document = entity.entity_id.starts_with(DOCUMENT);
    if (!is_document || pulled == MOST_PULLED || score < LEAST_TO_PULL || !search.question.names.empty())
        return;
    std::string const id = entity.entity_id.substr(DOCUMENT.size());
    bool const is_found = std::ranges::any_of(search.candidates, [&](RetrievalCandidate const& candidate) {
        return text::equals_ignoring_ascii_case(candidate.artifact_id.value_or(""), id);
    });
    auto const document = is_found ? std::nullopt : search.vault.document(id);
    auto const first = document ? search.vault.first_passages_of(id, 1) : std::vector<records::DocumentChunkV2>();
    if (first.empty())
        return;
    RetrievalCandidate candidate = candidate_of(*document, first[0]);
    candidate.graph_score = score;
    search.candidates.insert(std::move(candidate));
    ++pulled;
}
} // namespace

void find_by_graph(Search& search)
{
    std::vector<std::string> const seeds = seeds_of(search);
    if (seeds.empty())
        return;
    size_t pulled = 0;
    uint64_t rank = 0;
    for (auto const& [score, entity] : ranked_entities(search, seeds)) {
        if (search.graph_entities.size() < MOST_ENTITIES)
            search.graph_entities.push_back(entity);
        pull_document(search, entity, score, pulled);
        for (RetrievalCandidate& candidate : search.candidates) {
            if (!candidate.graph_rank && is_about(candidate, entity))
                candidate.graph_rank = ++rank;
        }
    }
}

} // namespace vembra::rag::heads
