#include "base/text.h"
#include "rag/heads/heads.h"
#include "rag/heads/records.h"
#include "rag/scope_checks.h"
#include "rag/search.h"
#include "storage/search/readable_rows.h"
#include "storage/search/vector_search.h"
#include "vector/embedder.h"

#include <algorithm>
#include <fmt/format.h>
#include <unordered_set>

namespace vembra::rag::heads {

namespace {
using records::EmbeddingTargetKind;
using storage::SessionEmbeddingHit;

constexpr size_t MOST_NEIGHBOURS = 100;
constexpr float LEAST_SIMILARITY = 0.42F;

struct KindName {
    EmbeddingTargetKind kind;
    std::string_view name;
};
constexpr KindName KINDS[] = {{EmbeddingTargetKind::FocusBlock, "FocusBlock"},
    {EmbeddingTargetKind::Session, "Session"}, {EmbeddingTargetKind::DocumentChunk, "DocumentChunk"},
    {EmbeddingTargetKind::Decision, "Decision"}, {EmbeddingTargetKind::Meeting, "Meeting"}};

// Passages outside of the question's scope don't use up the places of those inside.
vector::HnswIndex::Accept accepted_rows(Search& search)
{
    if (!restricts_documents(search.question))
        return {};
    auto passages = std::make_shared<std::unordered_set<std::string>>();
    for (records::DocumentArtifact const& document : search.vault.documents()) {
        RetrievalCandidate candidate = candidate_of(document);
        note_matches(search.question, search.vault, candidate);
        if (is_of_time(search.question, document) && is_wanted(search.question, candidate))
            passages->merge(search.vault.passage_ids_of(document.artifact_id));
    }
    return [passages](vector::SessionEmbeddingRow const& row) {
        return row.target_kind != EmbeddingTargetKind::DocumentChunk || passages->contains(row.target_id);
    };
}

RetrievalCandidate passage(Search& search, SessionEmbeddingHit const& hit)
{
    auto const found = search.vault.passage(hit.target_id);
    auto const document = found ? search.vault.document(found->artifact_id) : std::nullopt;
    if (document)
        return candidate_of(*document, *found);
    return {.source_kind = "Document Passage",
        .title = fmt::format("{} (Document Passage)", hit.app_name),
        .snippet = hit.summary_text,
        .project_name = hit.project_name,
        .chunk_id = hit.target_id};
}

// The text of an activity is a line of fields: "file: … | project: …".
RetrievalCandidate activity(SessionEmbeddingHit const& hit, std::string_view kind)
{
    std::string place = hit.app_name;
    for (std::string_view field : text::split(hit.summary_text, "|")) {
        field = text::trim(field);
        std::string_view const file = field.starts_with("file:") ? text::trim(field.substr(5)) : "";
        if (!file.empty() && file != "-") {
            place = file;
            break;
        }
    }
    RetrievalCandidate candidate {.source_kind = std::string(kind),
        .title = fmt::format("{} [{}]", hit.app_name, name_of(hit.app_category)),
        .file_path_or_url = place,
        .snippet = hit.summary_text,
        .project_name = hit.project_name,
        .git_branch = hit.git_branch};
    if (hit.git_branch)
        candidate.locator_label = "branch: " + *hit.git_branch;
    return candidate;
}

template <typename Record> std::optional<RetrievalCandidate> record(Search& search, std::string const& id)
{
    auto const found = search.vault.read_rows([&](storage::Connection& db, storage::ColumnCipher const& cipher) {
        return storage::load_readable<Record>(db, cipher, "WHERE id = ?1 AND vault_id = ?2", id, cipher.vault().text());
    });
    return found.empty() ? std::nullopt : std::optional(record_candidate(search, found[0]));
}

// Nothing when it is gone.
std::optional<RetrievalCandidate> candidate_for(Search& search, SessionEmbeddingHit const& hit, std::string_view kind)
{
    switch (hit.target_kind) {
    case EmbeddingTargetKind::DocumentChunk:
        return passage(search, hit);
    case EmbeddingTargetKind::Decision:
        return record<records::DecisionOrNote>(search, hit.target_id);
    case EmbeddingTargetKind::Meeting:
        return record<records::MeetingRecord>(search, hit.target_id);
    default:
        return activity(hit, kind);
    }
}

void add(Search& search, SessionEmbeddingHit const& hit, uint64_t& rank)
{
    auto const kind = std::ranges::find(KINDS, hit.target_kind, &KindName::kind);
    if (kind == std::end(KINDS))
        return;
    std::string const item_id = text::ascii_lower(fmt::format("{}:{}", kind->name, hit.target_id));
    float const similarity = std::clamp(hit.score, 0.0F, 1.0F);
    if (RetrievalCandidate* const known = search.candidates.lookup(item_id)) {
        known->vector_rank = ++rank;
        known->confidence = similarity;
        return;
    }
    if (similarity < LEAST_SIMILARITY)
        return;
    auto candidate = candidate_for(search, hit, kind->name);
    if (!candidate)
        return;
    candidate->item_id = item_id;
    candidate->confidence = similarity;
    candidate->timestamp_ms = epoch_ms(hit.start_time);
    candidate->vector_rank = ++rank;
    search.candidates.insert(std::move(*candidate));
}
} // namespace

void find_by_meaning(Search& search)
{
    vector::Embedder* const embedder = search.engine.embedder;
    auto const question = embedder ? embedder->embed_question(search.question.search_text) : fail("no model");
    if (!question)
        return; // passages are found by their words meanwhile
    size_t const count = std::min(3 * search.top_k, MOST_NEIGHBOURS);
    vector::HnswIndex::Accept const accept = accepted_rows(search);
    std::vector<SessionEmbeddingHit> const hits = search.vault.read([&](storage::Storage& storage) {
        return storage::search_vectors_int8(
            storage, search.vault.vault(), embedder->model_name(), question->values, count, accept);
    });
    search.passages_searched += hits.size();
    uint64_t rank = 0;
    for (SessionEmbeddingHit const& hit : hits)
        add(search, hit, rank);
}

} // namespace vembra::rag::heads
