#include "commands/search_commands.h"

#include "base/text.h"
#include "commands/registry.h"
#include "daemon/capture/tracker.h"
#include "daemon/knowledge/find_passages.h"
#include "daemon/runtime/runtime_state.h"
#include "daemon/runtime/status.h"
#include "llm/answer/citation_verifier.h"
#include "llm/answer/places.h"
#include "llm/answer/shown_answer.h"
#include "storage/activity/sessions.h"
#include "storage/databases/record_rows.h"
#include "storage/documents/documents.h"
#include "storage/search/quoted_text.h"
#include "storage/search/vector_search.h"
#include "storage/vaults/find_in_vaults.h"

#include <algorithm>

namespace vembra::commands {

namespace {
using records::ActivitySession;
using records::ChatCitation;
using records::ChatRetrievalStats;
using records::RecordTable;

constexpr uint64_t PASSAGES = 8;

struct CognitiveRetrievalPayload {
    std::vector<ChatCitation> citations;
    ChatRetrievalStats stats;
    std::vector<records::KgEntity> graph_entities;
    std::vector<rag::TdRrfScoreDetail> td_rrf_scores;

    static RecordTable const& record()
    {
        using P = CognitiveRetrievalPayload;
        static RecordTable const table("CognitiveRetrievalPayload", "",
            {records::field(&P::citations, "citations"), records::field(&P::stats, "stats"),
                records::field(&P::graph_entities, "graph_entities"),
                records::field(&P::td_rrf_scores, "td_rrf_scores")});
        return table;
    }
};

struct SemanticSearchMatch {
    std::string target_id;
    std::string target_kind;
    float cosine_similarity;
    std::string summary_text;
    std::optional<std::string> project_name;
    std::optional<std::string> git_branch;
    std::string app_name;
    records::AppCategory app_category;
    int64_t start_time;
    int64_t duration_seconds;
    uint64_t embedding_bytes;

    static RecordTable const& record()
    {
        using M = SemanticSearchMatch;
        static RecordTable const table("SemanticSearchMatch", "",
            {records::field(&M::target_id, "target_id"), records::field(&M::target_kind, "target_kind"),
                records::field(&M::cosine_similarity, "cosine_similarity"),
                records::field(&M::summary_text, "summary_text"), records::field(&M::project_name, "project_name"),
                records::field(&M::git_branch, "git_branch"), records::field(&M::app_name, "app_name"),
                records::field(&M::app_category, "app_category"), records::field(&M::start_time, "start_time"),
                records::field(&M::duration_seconds, "duration_seconds"),
                records::field(&M::embedding_bytes, "embedding_bytes")});
        return table;
    }
};

VaultId vault_or_active(Context const& context, std::optional<std::string> const& vault)
{
    return vault ? VaultId(*vault) : context.daemon.active_vault_id();
}

// What an answer would rest on, without the answer.
Result<std::pair<std::vector<ChatCitation>, ChatRetrievalStats>> hybrid_rag_search(
    Context const& context, std::string query, std::optional<std::string> vault, std::optional<uint64_t> limit)
{
    rag::RetrievalResult found = daemon::find_passages(
        context.daemon, query, vault_or_active(context, vault), nullptr, limit.value_or(PASSAGES));
    return std::pair(std::move(found.passages), std::move(found.stats));
}

// The same for what the user does now, and with how each item came to its place.
Result<CognitiveRetrievalPayload> retrieve_cognitive_context(
    Context const& context, std::string query, std::optional<std::string> vault, std::optional<uint64_t> limit)
{
    std::optional<rag::ForegroundSample> window;
    if (auto const session = daemon::status(context.daemon).active_session)
        window = {
            session->app_name, session->window_title, session->browser_url ? session->browser_url : session->file_path};
    context.daemon.activity().flush();
    rag::RetrievalResult found = daemon::find_passages(
        context.daemon, query, vault_or_active(context, vault), window ? &*window : nullptr, limit.value_or(PASSAGES));
    return CognitiveRetrievalPayload {std::move(found.passages), std::move(found.stats),
        std::move(found.graph_entities), std::move(found.score_details)};
}

Result<std::vector<SemanticSearchMatch>> semantic_vector_search(
    Context const& context, std::string query, std::optional<uint64_t> limit)
{
    constexpr uint64_t DEFAULT_LIMIT = 15;
    constexpr uint64_t MOST = 50;
    daemon::DaemonRuntimeState& daemon = context.daemon;
    std::vector<SemanticSearchMatch> matches;
    if (text::trim(query).empty())
        return matches;
    std::string const asked = daemon.privacy_gate().redact(text::trim(query));
    vector::Int8Embedding const embedding = TRY(daemon.embedder().embed_question(text::trim(asked)));
    auto const hits =
        TRY(storage::search_vectors_int8(daemon.storage(), daemon.active_vault_id(), daemon.embedder().model_name(),
            embedding.values, std::clamp<uint64_t>(limit.value_or(DEFAULT_LIMIT), 1, MOST)));
    for (storage::SessionEmbeddingHit const& hit : hits)
        matches.push_back(
            {hit.target_id, std::string(name_of(hit.target_kind)), hit.score, hit.summary_text, hit.project_name,
                hit.git_branch, hit.app_name, hit.app_category, hit.start_time, hit.duration_seconds, hit.dims});
    return matches;
}

// Past sessions of all vaults: those that hold the whole phrase first, then the newest.
Result<std::vector<ActivitySession>> search_workstream(Context const& context, std::string query)
{
    constexpr size_t MOST = 30;
    storage::Storage& storage = context.daemon.storage();
    std::vector<ActivitySession> sessions;
    if (text::trim(query).empty())
        return sessions;
    context.daemon.activity().flush();
    for (VaultId const& vault : TRY(storage.list_vault_ids())) {
        for (ActivitySession& found : TRY(storage::search_sessions_fts(storage, vault, query, MOST, false))) {
            if (std::ranges::find(sessions, found.id, &ActivitySession::id) == sessions.end())
                sessions.push_back(std::move(found));
        }
    }
    std::string const phrase = storage::query_focus_phrase(query);
    std::ranges::stable_sort(sessions, std::greater(), [&](ActivitySession const& session) {
        return std::pair(storage::session_mentions_phrase(session, phrase), session.start_time);
    });
    sessions.resize(std::min(sessions.size(), MOST));
    return sessions;
}

// Which sentences of an answer the passages found for it support, and where. What isn't stored any more supports none.
Result<std::vector<llm::AttributedSentence>> verify_grounded_answer(
    Context const& context, std::string answer, std::vector<std::string> passage_ids)
{
    storage::Storage& storage = context.daemon.storage();
    std::vector<llm::CitedPassage> passages;
    for (std::string const& id : passage_ids) {
        auto passage =
            storage::find_in_vaults(storage, [&](storage::Connection& db, storage::ColumnCipher const& cipher) {
                return storage::get_chunk_v2(db, cipher, id);
            });
        if (!passage || !*passage)
            continue;
        auto const document = storage::find_artifact_in_vaults(storage, (*passage)->artifact_id);
        bool const is_known = document && *document;
        passages.push_back({.page_number = (*passage)->page_number,
            .chunk_id = (*passage)->chunk_id,
            .artifact_id = (*passage)->artifact_id,
            .document_title = is_known ? (*document)->title : "Document",
            .file_path = is_known ? (*document)->file_path_or_url : "",
            .text = (*passage)->raw_text,
            .embedding = (*passage)->embedding_int8,
            .byte_start = (*passage)->byte_start,
            .byte_end = (*passage)->byte_end});
    }
    return llm::verify_long_citations(answer, passages, context.daemon.rag_engine().embed_text());
}

// For who types and wants to read no more than a line or two: what comes nearest, and of each the part that does.
Result<std::vector<ChatCitation>> answer_quickly(Context const& context, std::string question, uint64_t limit)
{
    rag::RetrievalResult const found =
        daemon::find_passages(context.daemon, question, context.daemon.active_vault_id(), nullptr, limit);
    return llm::nearest_parts(found.words, found.passages);
}

Result<llm::ShownAnswer> show_answer(Context const&, std::string answer, std::vector<ChatCitation> citations)
{
    return llm::show_answer(answer, citations);
}

} // namespace

void add_search_commands(CommandRegistry& commands)
{
    commands.add("hybrid_rag_search", "Hybrid RAG search", {"query", "vaultId", "limit"}, hybrid_rag_search);
    commands.add("retrieve_cognitive_context", "Retrieve cognitive context", {"query", "vaultId", "limit"},
        retrieve_cognitive_context);
    commands.add("semantic_vector_search", "Vector search", {"query", "limit"}, semantic_vector_search);
    commands.add("search_workstream", "Workstream search", {"query"}, search_workstream);
    commands.add("verify_grounded_answer", "Verify grounded answer", {"answerText", "retrievedChunkIds"},
        verify_grounded_answer);
    commands.add("answer_quickly", "Quick answer", {"question", "limit"}, answer_quickly);
    commands.add("show_answer", "Answer as it is shown", {"answer", "citations"}, show_answer);
}

} // namespace vembra::commands
