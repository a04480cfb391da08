#include "daemon/document_overviews.h"

#include "base/log.h"
#include "base/text.h"
#include "daemon/runtime_state.h"
#include "llm/documents/metadata.h"
#include "llm/documents/overview.h"
#include "storage/documents/documents.h"

#include <algorithm>
#include <utility>

namespace vembra::daemon {

static constexpr std::string_view TARGET = "vembra_neural";

void DocumentOverviews::post_ingest(std::string artifact_id)
{
    {
        std::lock_guard const lock(m_mutex);
        if (!m_known_waiting.insert(artifact_id).second)
            return;
        m_waiting.push_back(std::move(artifact_id));
        if (std::exchange(m_is_working, true))
            return;
    }
    while (!m_work.start([this](std::stop_token const& stop) { work(stop); }))
        m_work.wait(); // the last one has found nothing more and is about to end
}

std::optional<std::string> DocumentOverviews::next()
{
    std::lock_guard const lock(m_mutex);
    if (m_waiting.empty()) {
        m_is_working = false;
        return std::nullopt;
    }
    std::string id = std::move(m_waiting.front());
    m_waiting.pop_front();
    m_known_waiting.erase(id);
    return id;
}

static bool has_overview(std::vector<records::DocumentChunkV2> const& chunks, records::DocumentArtifact const& artifact)
{
    constexpr size_t SHORTEST_SUMMARY = 50;
    std::string const id = llm::overview_chunk_id(artifact.artifact_id);
    auto const record = records::read_document_intelligence(artifact.metadata_json.value_or(""));
    return record && text::char_len(text::trim(record->executive_summary)) >= SHORTEST_SUMMARY
        && std::ranges::any_of(chunks, [&](records::DocumentChunkV2 const& chunk) { return chunk.chunk_id == id; });
}

static Result<void> write_overview(DaemonRuntimeState& daemon, std::string const& artifact_id)
{
    auto const artifact = TRY(storage::documents::find_artifact_in_vaults(daemon.storage(), artifact_id));
    if (!artifact)
        return {}; // it was deleted meanwhile
    auto const chunks = TRY(storage::documents::load_artifact_chunks_v2(daemon.storage(), artifact_id));
    if (chunks.empty() || has_overview(chunks, *artifact))
        return {};
    std::string text;
    for (records::DocumentChunkV2 const& chunk : chunks) {
        if (chunk.chunk_id != llm::overview_chunk_id(artifact_id))
            text += chunk.raw_text + "\n\n";
    }
    auto record = llm::extract_metadata_heuristics(text, artifact->title, artifact->source_kind);
    // What the document calls itself is better than any guess.
    if (artifact->title != llm::humanize_title(text::file_name(artifact->file_path_or_url)))
        record.document_title = artifact->title;
    return llm::publish_overview(daemon.storage(), &daemon.embedder(), daemon.clock(), artifact_id, std::move(record));
}

void DocumentOverviews::work(std::stop_token const& stop)
{
    while (!stop.stop_requested()) {
        auto const id = next();
        if (!id)
            return;
        if (auto const written = write_overview(m_daemon, *id); !written)
            log::warn(TARGET, "A document has no overview: {}", written.error().message);
    }
}

} // namespace vembra::daemon
