#include "rag/heads/graph.h"

#include "base/lists.h"
#include "base/text.h"
#include "rag/heads/heads.h"
#include "rag/search.h"

#include <algorithm>
#include <set>

namespace vembra::rag {

std::shared_ptr<KnownGraph const> KgGraphCache::find(VaultId const& vault, storage::KgGraphStats const& signature) const
{
    std::scoped_lock const lock(m_mutex);
    auto const found = m_graphs.find(vault.text());
    return found != m_graphs.end() && found->second->signature == signature ? found->second : nullptr;
}

void KgGraphCache::put(VaultId const& vault, std::shared_ptr<KnownGraph const> graph)
{
    std::scoped_lock const lock(m_mutex);
    m_graphs[vault.text()] = std::move(graph);
}

namespace heads {

namespace {
constexpr size_t SHORTEST_NAME = 3;
constexpr size_t MOST_ENTITIES = 10; // told with the answer
constexpr size_t MOST_PULLED = 3;
constexpr float LEAST_SCORE = 0.0001F;
constexpr float LEAST_TO_PULL = 0.05F;
constexpr std::string_view DOCUMENT = "doc:";

std::shared_ptr<KnownGraph const> graph_of(Search& search)
{
    int64_t const moment = search.question.scope.end_ms.value_or(search.question.now_ms);
    bool const is_now = !search.question.scope.end_ms;
    KgGraphCache* const cache = is_now ? search.engine.graphs : nullptr;
    return search.vault.read_rows(
        [&](storage::Connection& db, storage::ColumnCipher const& cipher) -> Result<std::shared_ptr<KnownGraph const>> {
            storage::KgGraphStats const signature = TRY(storage::kg_graph_stats(db, search.vault.vault(), moment));
            if (signature.entity_count == 0)
                return nullptr;
            if (auto known = cache ? cache->find(search.vault.vault(), signature) : nullptr)
                return known;
            storage::KgGraphData data = TRY(storage::load_kg_graph(db, cipher, moment));
            KgGraph graph(data.entities, data.relations);
            auto known = std::make_shared<KnownGraph const>(signature, std::move(data.entities), std::move(graph));
            if (cache)
                cache->put(search.vault.vault(), known);
            return known;
        });
}

// What the question names.
std::vector<std::string> seeds_of(Search const& search, KnownGraph const& known)
{
    std::vector<std::string> seeds;
    for (records::KgEntity const& entity : known.entities) {
        if (entity.canonical_name.size() < SHORTEST_NAME)
            continue;
        storage::QuestionWord const name = storage::phrase_word(entity.canonical_name);
        if (!storage::find_words({&name, 1}, search.question.search_text).empty())
            seeds.push_back(entity.entity_id);
    }
    if (!seeds.empty())
        return seeds;
    // A document or decision may be named in other words than those of its whole title.
    for (RetrievalCandidate const& candidate : search.candidates) {
        bool const is_named = candidate.artifact_id
            ? search.question.named.match(candidate.file_path_or_url, candidate.title)
            : candidate.source_kind == "Decision";
        if (!is_named)
            continue;
        std::string const id =
            candidate.artifact_id ? std::string(DOCUMENT) + *candidate.artifact_id : candidate.item_id;
        auto const entity = std::ranges::find_if(known.entities,
            [&](records::KgEntity const& one) { return text::equals_ignoring_ascii_case(one.entity_id, id); });
        if (entity != known.entities.end())
            add_new(seeds, entity->entity_id);
    }
    return seeds;
}

bool is_about(RetrievalCandidate const& candidate, records::KgEntity const& entity)
{
    std::string const name = text::ascii_lower(entity.canonical_name);
    return (name.size() >= SHORTEST_NAME
               && (text::contains_ignoring_ascii_case(candidate.title, name)
                   || text::contains_ignoring_ascii_case(candidate.file_path_or_url, name)
                   || text::equals_ignoring_ascii_case(candidate.project_name.value_or(""), name)))
        || (candidate.artifact_id && !candidate.artifact_id->empty()
            && text::contains_ignoring_ascii_case(entity.entity_id, *candidate.artifact_id));
}

void pull_document(Search& search, records::KgEntity const& entity, float score, size_t& pulled)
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
    std::shared_ptr<KnownGraph const> const known = graph_of(search);
    std::vector<std::string> const seeds = known ? seeds_of(search, *known) : std::vector<std::string>();
    if (seeds.empty())
        return;
    std::vector<float> const scores = known->graph.personalized_pagerank(seeds);
    std::unordered_map<std::string_view, records::KgEntity const*> entities;
    for (records::KgEntity const& entity : known->entities)
        entities.emplace(entity.entity_id, &entity);
    std::vector<std::pair<float, records::KgEntity const*>> ranked;
    for (size_t i = 0; i < scores.size(); ++i) {
        if (auto const entity = entities.find(known->graph.places()[i]);
            scores[i] >= LEAST_SCORE && entity != entities.end())
            ranked.emplace_back(scores[i], entity->second);
    }
    std::ranges::stable_sort(ranked, std::greater(), &std::pair<float, records::KgEntity const*>::first);
    ranked.resize(std::min(ranked.size(), 5 * search.top_k));

    size_t pulled = 0;
    uint64_t rank = 0;
    for (auto const& [score, entity] : ranked) {
        if (search.graph_entities.size() < MOST_ENTITIES)
            search.graph_entities.push_back(*entity);
        pull_document(search, *entity, score, pulled);
        for (RetrievalCandidate& candidate : search.candidates) {
            if (!candidate.graph_rank && is_about(candidate, *entity))
                candidate.graph_rank = ++rank;
        }
    }
}

} // namespace heads

} // namespace vembra::rag
