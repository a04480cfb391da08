#include "base/text.h"
#include "daemon/runtime/runtime_state.h"
#include "llm/answer/passage_text.h"
#include "mcp/tools/memory_context.h"
#include "mcp/tools/renderings.h"
#include "mcp/tools/tool.h"
#include "records/record.h"
#include "storage/activity/sessions.h"
#include "storage/documents/documents.h"
#include "storage/search/chunk_search.h"

#include <fmt/format.h>

namespace vembra::mcp::tools {

namespace {
using records::ActivitySession;
using records::DocumentSearchHit;

std::string table_row(ActivitySession const& session, TimeZone const& zone)
{
    return fmt::format("| {} | {} | {} | `{}` | {} | {} |\n", start_time(session.start_time, zone),
        duration(session.duration_seconds), name_of(session.app_category), session.app_name,
        escape_markdown_table_cell(session.browser_url.value_or(session.window_title)),
        escape_markdown_table_cell(session.project_name.value_or(session.git_branch.value_or("-"))));
}

// The names of kinds are compared without regard to the way they are spelled: uia_viewport is uiaViewport.
std::string normalized_kind(std::string_view name)
{
    return text::replace_all(text::ascii_lower(text::trim(name)), "_", "");
}

std::string numbered_hit(size_t number, DocumentSearchHit const& hit)
{
    std::string const snippet = llm::bold_in_markdown(hit.snippet);
    return fmt::format("{}. **[{}] {}** (`{}`) — *{}* (Score: {:.2f})\n   > {}\n\n", number, name_of(hit.source_kind),
        hit.title, hit.file_path_or_url, hit.locator_label.value_or("no-locator"), hit.score, text::trim(snippet));
}
} // namespace

Result<ToolAnswer> search_workstream(ToolCall const& call)
{
    std::string const query = TRY(required_text(call.arguments, "query"));
    size_t const most = limit(call.arguments, 15, 50);
    auto sessions = most > 0 ? storage::search_sessions_fts(call.daemon.storage(), call.vault, query, most, false)
                             : Result<std::vector<ActivitySession>>();
    if (!sessions)
        return fail(std::move(sessions).error().prefixed("Search sessions DB error: "));

    std::string text = fmt::format(
        "### Found {} activity session(s) for \"{}\" in vault `{}`:\n\n", sessions->size(), query, call.vault.text());
    if (sessions->empty())
        text += "No activity sessions matching your query were recorded in this vault.\n";
    else
        text += "| Start Time | Duration | Category | Process | Title / URL | Project / Git |\n"
                "| :--- | :--- | :--- | :--- | :--- | :--- |\n";
    TimeZone const zone = TimeZone::local();
    for (ActivitySession const& session : *sessions)
        text += table_row(session, zone);
    return ToolAnswer {.text = std::move(text),
        .audit_detail = fmt::format("query_len={} results_count={}", query.size(), sessions->size())};
}

Result<ToolAnswer> search_documents(ToolCall const& call)
{
    std::string const query = TRY(required_text(call.arguments, "query"));
    size_t const most = limit(call.arguments, 10, 30);
    std::optional<std::string> const kind = optional_text(call.arguments, "source_kind");
    // Twice as many, so that enough are left when only one kind of document is wanted.
    std::vector<DocumentSearchHit> hits;
    if (most > 0) {
        auto found = storage::search_chunks_fts(
            call.daemon.storage(), call.vault, query, most * 2, storage::Excerpts::FOR_ASSISTANTS);
        if (!found)
            return fail(std::move(found).error().prefixed("Search document passages DB error: "));
        hits = std::move(*found);
    }
    if (kind)
        std::erase_if(hits, [wanted = normalized_kind(*kind)](DocumentSearchHit const& hit) {
            return normalized_kind(name_of(hit.source_kind)) != wanted;
        });
    if (hits.size() > most)
        hits.resize(most);

    std::string text = fmt::format(
        "### Found {} document passage(s) for \"{}\" in vault `{}`:\n\n", hits.size(), query, call.vault.text());
    for (size_t i = 0; i < hits.size(); ++i)
        text += numbered_hit(i + 1, hits[i]);
    if (hits.empty())
        text += "No document passages matching your query were found in this vault.\n";
    Json artifact_ids = Json::array(); // one for each passage, for get_document_chunks
    for (DocumentSearchHit const& hit : hits)
        artifact_ids.push_back(hit.artifact_id);
    return ToolAnswer {.text = std::move(text),
        .structured = {{"artifactIds", std::move(artifact_ids)}},
        .audit_detail = fmt::format("query_len={} results_count={}", query.size(), hits.size())};
}

Result<ToolAnswer> get_document_chunks(ToolCall const& call)
{
    storage::Storage& storage = call.daemon.storage();
    std::string const artifact_id = TRY(required_text(call.arguments, "artifact_id"));
    auto found = storage::find_artifact_in_vaults(storage, artifact_id);
    if (found && !*found) // the answers name documents by their path, so assistants ask for that too
        found = storage::find_artifact_by_path(storage, call.vault, artifact_id);
    if (!found)
        return fail(found.error().prefixed("DB error reading artifact: "));
    if (!*found)
        return fail(ErrorCode::NotFound, fmt::format("Document artifact '{}' not found", artifact_id));
    records::DocumentArtifact const& artifact = **found;
    if (artifact.vault_id != call.vault.text())
        return fail(ErrorCode::Invalid,
            fmt::format("Access denied: Artifact belongs to vault '{}', not requested vault '{}'", artifact.vault_id,
                call.vault.text()));
    auto const chunks = storage.read(call.vault,
        [&](storage::Connection& db) { return storage::list_legacy_chunks(db, call.vault, artifact.artifact_id); });
    if (!chunks)
        return fail(chunks.error().prefixed("Error reading document chunks: "));

    std::string text = fmt::format("### Document Chunks for \"{}\" (`{}`)\n**Format:** `{}` | **Total Chunks:** {} | "
                                   "**Vault:** `{}`\n\n",
        artifact.title, artifact.file_path_or_url, name_of(artifact.source_kind), chunks->size(), call.vault.text());
    for (records::LegacyDocumentChunk const& chunk : *chunks)
        text += fmt::format("#### Chunk {} (*{}*) — {} bytes\n```\n{}\n```\n\n", chunk.chunk_index,
            chunk.locator_label.value_or("no-locator"), chunk.text_content.size(), text::trim(chunk.text_content));
    return ToolAnswer {.text = std::move(text),
        .audit_detail = fmt::format("artifact_id='{}' chunks_count={}", artifact.artifact_id, chunks->size())};
}

} // namespace vembra::mcp::tools
