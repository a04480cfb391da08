#include "base/text.h"
#include "daemon/runtime/runtime_state.h"
#include "llm/answer/for_assistants.h"
#include "llm/documents/overview.h"
#include "mcp/protocol/message.h"
#include "mcp/tools/asked_time.h"
#include "mcp/tools/renderings.h"
#include "mcp/tools/tool.h"
#include "rag/candidate.h"
#include "rag/query/own_work.h"
#include "rag/rank/selection.h"
#include "rag/statistics.h"
#include "records/record.h"
#include "storage/activity/sessions.h"
#include "storage/documents/documents.h"
#include "storage/search/chunk_search.h"

#include <algorithm>
#include <fmt/format.h>

namespace vembra::mcp::tools {

namespace {
using records::ActivitySession;
using records::DocumentSearchHit;

size_t named_words(ActivitySession const& session, storage::QuestionWords const& words)
{
    return size_t(std::ranges::count(rag::named_in(session, words), true));
}

struct FoundSessions {
    std::vector<ActivitySession> sessions;
    std::string note = {};
};

// What was open at that time: of it what the query names best, or all.
Result<FoundSessions> sessions_at(ToolCall const& call, AskedTime const& time, TimeZone const& zone)
{
    constexpr size_t MOST = 10'000;
    constexpr int64_t LONGEST = 12 * HOUR_MS; // one that is asked for may have begun before and ended after the time
    FoundSessions found {TRY(storage::list_sessions_overlapping(
        call.daemon.storage(), call.vault, time.start_ms - LONGEST, time.end_ms + LONGEST, MOST))};
    if (found.sessions.size() == MOST && found.sessions.back().start_time > time.start_ms)
        found.note = fmt::format("(Only since {}, there is too much before. Name a shorter time.)\n",
            start_time(found.sessions.back().start_time, zone));
    std::erase_if(found.sessions, [&](ActivitySession const& session) { return !time.touches(session); });
    std::ranges::sort(found.sessions, {}, &ActivitySession::start_time);
    size_t most_named = 0;
    for (ActivitySession const& session : found.sessions)
        most_named = std::max(most_named, named_words(session, time.words));
    std::erase_if(
        found.sessions, [&](ActivitySession const& session) { return named_words(session, time.words) < most_named; });
    if (most_named == 0 && !time.words.empty() && !found.sessions.empty())
        found.note += "(No window then has a name like that. These are all.)\n";
    return found;
}

Result<FoundSessions> sessions_named(ToolCall const& call, std::string_view query)
{
    constexpr size_t MOST = 2000;
    FoundSessions found {TRY(storage::search_sessions_fts(call.daemon.storage(), call.vault, query, MOST, true))};
    if (found.sessions.size() == MOST)
        found.note = "(There are more times than these. Name one.)\n";
    return found;
}

// The names of kinds are compared without regard to the way they are spelled: uia_viewport is uiaViewport.
std::string normalized_kind(std::string_view name)
{
    return text::replace_all(text::ascii_lower(text::trim(name)), "_", "");
}

// The answers name documents by their path or by its end, so assistants ask for both. Another document of that name
// mustn't take its place.
Result<std::optional<records::DocumentArtifact>> find_document(ToolCall const& call, std::string_view name)
{
    storage::Storage& storage = call.daemon.storage();
    auto found = TRY(storage::find_artifact_in_vaults(storage, name));
    if (!found)
        found = TRY(storage::find_artifact_by_path(storage, call.vault, name));
    if (name.starts_with(llm::SAME_FOLDER))
        name.remove_prefix(llm::SAME_FOLDER.size());
    if (!found && !name.starts_with('/'))
        found = TRY(storage::find_artifact_by_path_end(storage, call.vault, fmt::format("/{}", name)));
    return found;
}
} // namespace

Result<ToolAnswer> search_workstream(ToolCall const& call)
{
    std::string const query = TRY(required_text(call.arguments, "query"));
    size_t const most = limit(call.arguments, 15, 50);
    TimeZone const zone = TimeZone::local();
    auto const time = asked_time(query, call.daemon.clock().now_ms(), zone);
    auto const found = time ? sessions_at(call, *time, zone) : sessions_named(call, query);
    if (!found)
        return fail(found.error().prefixed("Search sessions DB error: "));
    std::string text = found_sessions(found->sessions, zone, most, time.has_value()) + found->note;
    if (text.empty())
        text = "No activity sessions matching your query were recorded in this vault.";
    return ToolAnswer {.text = std::move(text),
        .audit_detail = fmt::format("query_len={} results_count={}", query.size(), found->sessions.size())};
}

Result<ToolAnswer> search_documents(ToolCall const& call)
{
    constexpr size_t SHOWN = 300; // characters of each passage
    std::string const query = TRY(required_text(call.arguments, "query"));
    size_t const most = limit(call.arguments, 10, 30);
    std::optional<std::string> const kind = optional_text(call.arguments, "source_kind");
    auto const time = asked_time(query, call.daemon.clock().now_ms(), TimeZone::local());
    // Twice as many, so that enough are left when only one kind of document is wanted.
    std::vector<DocumentSearchHit> hits;
    if (most > 0) {
        auto found = storage::search_chunks_fts(call.daemon.storage(), call.vault, query, most * 2, SHOWN);
        if (!found)
            return fail(std::move(found).error().prefixed("Search document passages DB error: "));
        hits = std::move(*found);
    }
    if (kind)
        std::erase_if(hits, [wanted = normalized_kind(*kind)](DocumentSearchHit const& hit) {
            return normalized_kind(name_of(hit.source_kind)) != wanted;
        });
    if (time) // what was written or open then comes first
        std::ranges::stable_partition(hits, [&](DocumentSearchHit const& hit) {
            return time->holds(hit.last_accessed_ms) || time->holds(rag::time_of(rag::candidate_of(hit)));
        });
    if (hits.size() > most)
        hits.resize(most);

    storage::QuestionWords words = storage::question_words(query);
    TRY(call.daemon.storage().read(call.vault, [&](storage::Connection& db) { return storage::weigh(db, words); }));
    std::vector<records::ChatCitation> passages;
    for (DocumentSearchHit const& hit : hits) {
        rag::RetrievalCandidate const candidate = rag::candidate_of(hit);
        passages.push_back(rag::citation_of(candidate, 0));
        passages.back().timestamp_ms = rag::time_of(candidate);
        passages.back().snippet = text::replace_all(text::replace_all(hit.snippet, "<b>", ""), "</b>", "");
    }
    std::string text = text::join(llm::write_cut_passages(words, passages, TimeZone::local()), "\n\n");
    if (hits.empty())
        text = "No document passages matching your query were found in this vault.";
    return ToolAnswer {.text = std::move(text),
        .audit_detail = fmt::format("query_len={} results_count={}", query.size(), hits.size()),
        .shown = shown_in(passages)};
}

Result<ToolAnswer> get_document_chunks(ToolCall const& call)
{
    constexpr size_t MOST_BYTES = 30'000; // a book would fill the assistant's memory
    storage::Storage& storage = call.daemon.storage();
    std::string const artifact_id = TRY(required_text(call.arguments, "artifact_id"));
    auto const found = find_document(call, artifact_id);
    if (!found)
        return fail(found.error().prefixed("DB error reading artifact: "));
    if (!*found)
        return fail(ErrorCode::NotFound,
            fmt::format("Document artifact '{}' not found{}", artifact_id,
                artifact_id.starts_with('/') ? "" : ", or several have that name: ask for its whole path"));
    records::DocumentArtifact const& artifact = **found;
    if (artifact.vault_id != call.vault.text())
        return fail(ErrorCode::Invalid,
            fmt::format("Access denied: Artifact belongs to vault '{}', not requested vault '{}'", artifact.vault_id,
                call.vault.text()));
    auto chunks = storage.read(call.vault, [&](storage::Connection& db, storage::ColumnCipher const& cipher) {
        return storage::list_artifact_chunks_v2(db, cipher, artifact.artifact_id);
    });
    if (!chunks)
        return fail(chunks.error().prefixed("Error reading document chunks: "));
    // What the program wrote about the document stands in it, too.
    std::erase_if(*chunks, [overview = llm::overview_chunk_id(artifact.artifact_id)](auto const& chunk) {
        return chunk.chunk_id == overview;
    });

    Json const given = member(call.arguments, "from_chunk");
    size_t const from =
        given.is_number_integer() ? size_t(std::clamp<int64_t>(given.get<int64_t>(), 0, int64_t(chunks->size()))) : 0;
    std::string text =
        text::collapse_white_space(fmt::format("### {} (`{}`)", artifact.title, artifact.file_path_or_url)) + "\n";
    size_t at = from;
    std::string place;
    for (; at < chunks->size() && (at == from || text.size() < MOST_BYTES); ++at) {
        records::DocumentChunkV2 const& chunk = (*chunks)[at];
        if (std::string label(llm::told_place(rag::candidate_of(artifact, chunk).locator_label));
            label != std::exchange(place, label) && !label.empty() && !text::contains(chunk.raw_text, label))
            text += fmt::format("\n#### {}\n", label);
        text += fmt::format("{}\n", text::trim(chunk.raw_text));
    }
    if (at < chunks->size())
        text += fmt::format("\n(Chunks {} to {} of {}. The next ones: from_chunk {}. A place in it: search_documents.)",
            from, at - 1, chunks->size(), at);
    return ToolAnswer {.text = std::move(text),
        .audit_detail = fmt::format("artifact_id='{}' chunks_count={}", artifact.artifact_id, at - from),
        .shown = {artifact.artifact_id, artifact.file_path_or_url}};
}

} // namespace vembra::mcp::tools
