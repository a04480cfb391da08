#include "daemon/knowledge/document_overviews.h"

#include "base/lists.h"
#include "base/log.h"
#include "base/text.h"
#include "daemon/runtime/runtime_state.h"
#include "llm/documents/analysis.h"
#include "llm/documents/overview.h"
#include "platform/files.h"
#include "resolver/document_title.h"
#include "storage/documents/documents.h"
#include "storage/vaults/vault_profiles.h"

#include <algorithm>
#include <fmt/format.h>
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

void DocumentOverviews::resume()
{
    m_is_working = true;
    m_work.start([this](std::stop_token const& stop) {
        // Each assistant starts a program of its own; one of them is enough for this.
        auto const lock = platform::FileLock::acquire(
            m_daemon.storage().database_path().string() + ".overviews.lock", std::chrono::milliseconds(0));
        if (auto const found = lock ? look_for_missing() : Result<void>(); !found)
            log::warn(TARGET, "Documents without a record stay without one for now: {}", found.error().message);
        work(stop);
    });
}

Result<void> DocumentOverviews::look_for_missing()
{
    storage::Storage& storage = m_daemon.storage();
    for (VaultId const& vault : TRY(storage.list_vault_ids())) {
        for (std::string& id : TRY(storage::list_documents_without_overview(storage, vault))) {
            std::lock_guard const lock(m_mutex);
            if (m_known_waiting.insert(id).second)
                m_waiting.push_back(std::move(id));
        }
    }
    return {};
}

std::optional<DocumentOverviews::Task> DocumentOverviews::next()
{
    std::lock_guard const lock(m_mutex);
    for (auto* const queue : {&m_waiting, &m_for_model}) {
        if (queue->empty())
            continue;
        Task task {std::move(queue->front()), queue == &m_for_model};
        queue->pop_front();
        if (!task.is_for_model)
            m_known_waiting.erase(task.artifact_id);
        return task;
    }
    m_is_working = false;
    return std::nullopt;
}

namespace {
struct StoredDocument {
    records::DocumentArtifact artifact;
    std::string text; // of its first passages
    std::optional<records::NeuralDocumentIntelligence> record; // that it has already
};
} // namespace

static Result<std::optional<StoredDocument>> load_document(storage::Storage& storage, std::string const& artifact_id)
{
    constexpr int64_t MOST_PASSAGES = 25;
    constexpr size_t ENOUGH_TEXT = 12'000;
    constexpr size_t SHORTEST_SUMMARY = 50;
    using enum records::DocumentSourceKind;
    constexpr records::DocumentSourceKind WITH_HEADINGS_BESIDE[] = {Docx, OpenDocument, LegacyOffice, Rtf, Epub};
    std::optional<std::string> heading;
    auto artifact = TRY(storage::find_artifact_in_vaults(storage, artifact_id));
    if (!artifact)
        return std::nullopt;
    StoredDocument document {std::move(*artifact), {}, {}};
    bool const has_overview = TRY(storage.read(VaultId(document.artifact.vault_id),
        [&](storage::Connection& db, storage::ColumnCipher const& cipher) -> Result<bool> {
            for (auto const& chunk : TRY(storage::load_chunk_window(db, cipher, artifact_id, 0, MOST_PASSAGES - 1))) {
                if (document.text.size() > ENOUGH_TEXT)
                    break;
                document.text += document.text.empty() ? "" : "\n\n";
                // "Summary" tells what follows, and only mark-up has its headings in the text.
                if (chunk.section_heading && chunk.section_heading != heading
                    && is_one_of(document.artifact.source_kind, WITH_HEADINGS_BESIDE))
                    document.text += fmt::format("## {}\n\n", *chunk.section_heading);
                heading = chunk.section_heading;
                document.text += chunk.raw_text;
            }
            return TRY(storage::get_chunk_v2(db, cipher, llm::overview_chunk_id(artifact_id))).has_value();
        }));
    auto record = records::read_document_intelligence(document.artifact.metadata_json.value_or(""));
    if (has_overview && record && text::char_len(text::trim(record->executive_summary)) >= SHORTEST_SUMMARY)
        document.record = std::move(*record);
    return document;
}

static Result<void> publish(
    DaemonRuntimeState& daemon, StoredDocument const& document, records::NeuralDocumentIntelligence& record)
{
    // What a document calls itself is better than any guess, and a model's guess than the name of its file.
    records::DocumentArtifact const& artifact = document.artifact;
    bool const is_named_by_file = artifact.title == resolver::document_title_from_path(artifact.file_path_or_url);
    if (!is_named_by_file || record.is_extractive_fallback)
        record.document_title = artifact.title;
    return llm::publish_overview(daemon.storage(), &daemon.embedder(), daemon.clock(), artifact.artifact_id, record);
}

static records::NeuralDocumentIntelligence describe(StoredDocument const& document)
{
    return llm::extract_metadata_heuristics(document.text.empty() ? document.artifact.title : document.text,
        document.artifact.title, document.artifact.source_kind);
}

Result<void> DocumentOverviews::write_first_overview(std::string const& artifact_id)
{
    auto const document = TRY(load_document(m_daemon.storage(), artifact_id));
    if (!document || document->text.empty())
        return {}; // it was deleted meanwhile
    if (!document->record) {
        auto record = describe(*document);
        TRY(publish(m_daemon, *document, record));
    }
    std::lock_guard const lock(m_mutex);
    if (std::ranges::find(m_for_model, artifact_id) == m_for_model.end())
        m_for_model.push_back(artifact_id);
    return {};
}

Result<records::NeuralDocumentIntelligence> DocumentOverviews::analyze(
    std::string const& artifact_id, std::stop_token const& stop, bool is_asked)
{
    storage::Storage& storage = m_daemon.storage();
    auto const document = TRY(load_document(storage, artifact_id));
    if (!document)
        return fail(ErrorCode::NotFound, "Document artifact not found: " + artifact_id);
    auto const settings = TRY(llm::load_llm_settings(storage));
    auto const vault = storage::vault_profile_in_force(storage, VaultId(document->artifact.vault_id));
    auto record = llm::analyze_document(
        {m_daemon.llm(), m_daemon.clock(), settings, vault, llm::user_key(storage, settings), is_asked},
        {document->text, document->artifact.title, document->artifact.source_kind}, stop);
    if (stop.stop_requested())
        return fail(ErrorCode::Cancelled, "The analysis was given up.");
    if (!record && document->record)
        return *document->record; // nobody could write a better one
    if (!record)
        record = describe(*document);
    TRY(publish(m_daemon, *document, *record));
    return *record;
}

void DocumentOverviews::work(std::stop_token const& stop)
{
    while (!stop.stop_requested()) {
        auto const task = next();
        if (!task)
            return;
        Result<void> done;
        if (!task->is_for_model)
            done = write_first_overview(task->artifact_id);
        else if (auto const analyzed = analyze(task->artifact_id, stop, /*is_asked=*/false); !analyzed)
            done = fail(analyzed.error());
        if (!done && done.error().code != ErrorCode::Cancelled && done.error().code != ErrorCode::Locked)
            log::warn(
                TARGET, "Document intelligence analysis failed for {}: {}", task->artifact_id, done.error().message);
    }
}

} // namespace vembra::daemon
