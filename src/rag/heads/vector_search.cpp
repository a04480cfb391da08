#include "storage/search/vector_search.h"
#include "base/text.h"
#include "rag/heads/heads.h"
#include "rag/heads/passage_hits.h"
#include "rag/retrieval.h"
#include "rag/scope_checks.h"
#include "vector/embedder.h"

#include <algorithm>
#include <fmt/format.h>
#include <unordered_set>

namespace vembra::rag::heads {

namespace {
using records::DocumentArtifact;
using records::EmbeddingTargetKind;
using storage::SessionEmbeddingHit;

constexpr size_t MOST_NEIGHBOURS = 100;
constexpr float LEAST_SIMILARITY = 0.42F;

struct KindName {
    EmbeddingTargetKind kind;
    std::string_view name;
};
constexpr KindName KINDS[] = {{EmbeddingTargetKind::FocusBlock, "FocusBlock"},
    {EmbeddingTargetKind::Session, "Session"}, {EmbeddingTargetKind::DocumentChunk, "DocumentChunk"}};

class VectorHead {
public:
    explicit VectorHead(Retrieval& retrieval)
        : m_retrieval(retrieval)
        , m_scope(retrieval.scope)
    {
    }

    void run()
    {
        vector::Embedder* const embedder = m_retrieval.engine.embedder;
        auto const question = embedder ? embedder->embed_question(m_retrieval.search_text) : fail("no model");
        if (!question)
            return; // passages are found by their words meanwhile
        size_t const count = std::min(3 * m_retrieval.top_k, MOST_NEIGHBOURS);
        vector::HnswIndex::Accept const accept = accepted_rows();
        std::vector<SessionEmbeddingHit> const hits = m_retrieval.vault.read([&](storage::Storage& storage) {
            return storage::search_vectors_int8(
                storage, m_retrieval.vault.vault(), embedder->model_name(), question->values, count, accept);
        });
        m_retrieval.passages_searched += hits.size();
        for (SessionEmbeddingHit const& hit : hits)
            add(hit);
    }

private:
    // Passages outside of the question's scope don't use up the places of those inside.
    vector::HnswIndex::Accept accepted_rows()
    {
        if (m_scope.file_scopes.empty() && m_scope.branch_scopes.empty())
            return {};
        auto passages = std::make_shared<std::unordered_set<std::string>>();
        for (DocumentArtifact const& document : m_retrieval.vault.documents()) {
            RetrievalCandidate const place {.file_path_or_url = document.file_path_or_url,
                .project_name = document.project_name,
                .workspace_path = m_retrieval.vault.workspace_of(document.project_name, document.file_path_or_url)};
            if ((m_retrieval.files.empty() || m_retrieval.files.match(document.file_path_or_url, document.title))
                && (m_scope.branch_scopes.empty() || matches_branch_scope(place, m_scope.branch_scopes)))
                passages->merge(m_retrieval.vault.passage_ids_of(document.artifact_id));
        }
        return [passages](vector::SessionEmbeddingRow const& row) {
            return row.target_kind != EmbeddingTargetKind::DocumentChunk || passages->contains(row.target_id);
        };
    }

    void add(SessionEmbeddingHit const& hit)
    {
        auto const kind = std::ranges::find(KINDS, hit.target_kind, &KindName::kind);
        if (kind == std::end(KINDS))
            return;
        std::string const item_id = text::ascii_lower(fmt::format("{}:{}", kind->name, hit.target_id));
        float const similarity = std::clamp(hit.score, 0.0F, 1.0F);
        if (RetrievalCandidate* const known = m_retrieval.candidates.lookup(item_id)) {
            known->vector_rank = ++m_rank;
            known->confidence = similarity;
            return;
        }
        RetrievalCandidate candidate =
            hit.target_kind == EmbeddingTargetKind::DocumentChunk ? passage(hit) : activity(hit, kind->name);
        candidate.item_id = item_id;
        candidate.confidence = similarity;
        candidate.timestamp_ms = epoch_ms(hit.start_time);
        if (!is_in_scope(candidate))
            return;
        candidate.vector_rank = ++m_rank;
        set_flags(candidate, hit);
        if (similarity >= LEAST_SIMILARITY || candidate.matches_active_window || candidate.matches_document_scope)
            m_retrieval.candidates.insert(std::move(candidate));
    }

    RetrievalCandidate passage(SessionEmbeddingHit const& hit)
    {
        RetrievalCandidate candidate {.source_kind = "Document Passage",
            .title = fmt::format("{} (Document Passage)", hit.app_name),
            .snippet = hit.summary_text,
            .project_name = hit.project_name,
            .chunk_id = hit.target_id};
        auto const found = m_retrieval.vault.passage(hit.target_id);
        if (!found)
            return candidate;
        candidate.snippet = found->raw_text;
        candidate.artifact_id = found->artifact_id;
        candidate.byte_start = found->byte_start;
        candidate.byte_end = found->byte_end;
        candidate.locator_label = place_of(*found);
        if (auto const document = m_retrieval.vault.document(found->artifact_id)) {
            candidate.title = document->title;
            candidate.file_path_or_url = document->file_path_or_url;
            candidate.project_name = document->project_name;
            candidate.workspace_path =
                m_retrieval.vault.workspace_of(document->project_name, document->file_path_or_url);
        }
        return candidate;
    }

    // The text of an activity is a line of fields: "file: … | project: …".
    static RetrievalCandidate activity(SessionEmbeddingHit const& hit, std::string_view kind)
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

    bool is_in_scope(RetrievalCandidate& candidate) const
    {
        candidate.matches_filter_tokens = matches_branch_scope(candidate, m_scope.branch_scopes);
        return (m_retrieval.files.empty() || m_retrieval.files.match(candidate.file_path_or_url, candidate.title))
            && (m_scope.branch_scopes.empty() || candidate.matches_filter_tokens);
    }

    void set_flags(RetrievalCandidate& candidate, SessionEmbeddingHit const& hit) const
    {
        ForegroundSample const* const window = m_retrieval.foreground;
        std::string_view const project = candidate.project_name ? std::string_view(*candidate.project_name) : "";
        candidate.matches_document_scope = m_retrieval.named.match(candidate.file_path_or_url, candidate.title)
            || m_retrieval.named.match(hit.app_name, candidate.title);
        candidate.in_time_window =
            candidate.timestamp_ms >= m_retrieval.recent_work_ms && candidate.timestamp_ms <= m_retrieval.now_ms;
        candidate.matches_project = matches_project_scope(project, m_scope.project_scopes)
            || names_project(m_retrieval.lowered_search_text, project);
        candidate.matches_workspace = matches_workspace_scope(ItemPlace(candidate), m_scope.workspace_scopes);
        candidate.matches_active_window = window
            && (hit.target_kind == EmbeddingTargetKind::DocumentChunk || window->app_name.empty()
                || same_application(window->app_name, hit.app_name))
            && matches_active_window(window, ItemPlace(candidate));
    }

    Retrieval& m_retrieval;
    ScopeDirectives const& m_scope;
    uint64_t m_rank = 0;
};
} // namespace

void search_vectors(Retrieval& retrieval)
{
    VectorHead(retrieval).run();
}

} // namespace vembra::rag::heads
