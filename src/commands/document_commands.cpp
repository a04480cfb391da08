#include "commands/document_commands.h"

#include "commands/registry.h"
#include "daemon/knowledge/passage_context.h"
#include "daemon/runtime/runtime_state.h"
#include "enterprise/router.h"
#include "ingestor/folder.h"
#include "storage/search/chunk_search.h"

#include <chrono>

namespace vembra::commands {

using records::DocumentArtifact;
using records::DocumentChunkV2;
using records::DocumentSearchHit;
using resolver::git::RepositoryInfo;

namespace {
constexpr uint64_t DEFAULT_LIMIT = 20;

// Work that belongs to an organisation goes to its vault, unless the user has chosen a vault already.
Result<VaultId> vault_for(daemon::DaemonRuntimeState& daemon, VaultId const& active, std::filesystem::path const& path,
    std::optional<RepositoryInfo> const& repository)
{
    namespace router = enterprise::router;
    if (!active.is_personal())
        return active;
    auto const config = TRY(router::VaultRouterConfig::load(daemon.storage(), daemon.clock()));
    router::Capture capture {.title = path.filename()};
    if (repository)
        capture.git_origin = repository->remote_url;
    VaultId vault;
    // The organisation's folder may also lie within the repository, which can be a whole home folder.
    for (std::string const& place : {repository ? repository->root_path : path.string(), path.string()}) {
        capture.workspace_path = place;
        vault = router::route_capture(config, capture);
        if (!vault.is_personal())
            break;
    }
    return vault;
}

Result<VaultId> unlocked_vault(daemon::DaemonRuntimeState& daemon)
{
    auto const active = daemon.open_vault();
    if (!active && active.error().code == ErrorCode::Locked)
        return fail(ErrorCode::Locked, "Vault is locked");
    return TRY(active).id;
}

Result<ingestor::IngestRequest> request_for(
    daemon::DaemonRuntimeState& daemon, VaultId const& active, std::filesystem::path const& path)
{
    auto const repository = resolver::git::inspect_repository(daemon.resolver_caches(), path);
    if (repository)
        daemon.upsert_project_git_metadata(repository->repository_name, repository->root_path);
    return ingestor::IngestRequest {
        .path = path,
        .vault = TRY(vault_for(daemon, active, path, repository)),
        .project_name = repository ? std::optional(repository->repository_name) : std::nullopt,
        .now_ms = daemon.clock().now_ms(),
    };
}

Result<DocumentArtifact> ingest_document_path(Context const& context, std::string file_path)
{
    daemon::DaemonRuntimeState& daemon = context.daemon;
    VaultId const active = TRY(unlocked_vault(daemon));
    std::optional<DocumentArtifact> const artifact =
        TRY(daemon.ingestor().ingest_document(TRY(request_for(daemon, active, file_path))));
    if (!artifact)
        return fail(ErrorCode::NotFound, "Could not extract document from path: " + file_path);
    context.emit("document-ingested", *artifact);
    return *artifact;
}

// Files and whole folders. Gives those that couldn't be stored, each with the reason.
Result<std::vector<std::string>> ingest_document_paths(Context const& context, std::vector<std::string> file_paths)
{
    using namespace std::chrono;
    daemon::DaemonRuntimeState& daemon = context.daemon;
    VaultId const active = TRY(unlocked_vault(daemon));
    std::vector<ingestor::IngestRequest> requests;
    for (std::string const& given : file_paths) {
        for (std::filesystem::path const& path : ingestor::list_documents(given))
            requests.push_back(TRY(request_for(daemon, active, path)));
    }
    std::vector<std::string> failures;
    std::optional<DocumentArtifact> newest;
    auto told = steady_clock::now();
    auto const tell_page = [&] {
        if (newest)
            context.emit("document-ingested", *std::exchange(newest, {}));
        told = steady_clock::now();
    };
    daemon.ingestor().ingest_documents(requests, [&](ingestor::IngestRequest const& request, auto const& stored) {
        if (!stored)
            failures.push_back(request.path.string() + ": " + stored.error().message);
        else if (!*stored)
            failures.push_back("Could not extract document from path: " + request.path.string());
        else
            newest = **stored;
        if (steady_clock::now() - told > 1s) // the page lists all documents anew each time
            tell_page();
    });
    tell_page();
    return failures;
}

Result<std::vector<DocumentArtifact>> get_recent_document_artifacts(
    Context const& context, std::optional<uint64_t> limit)
{
    daemon::DaemonRuntimeState& daemon = context.daemon;
    return storage::list_document_artifacts(daemon.storage(), daemon.active_vault_id(), limit.value_or(DEFAULT_LIMIT));
}

Result<std::vector<DocumentChunkV2>> get_document_chunks_v2(Context const& context, std::string artifact_id)
{
    return storage::load_artifact_chunks_v2(context.daemon.storage(), artifact_id);
}

Result<std::vector<DocumentSearchHit>> search_document_passages(
    Context const& context, std::string query, std::optional<uint64_t> limit)
{
    daemon::DaemonRuntimeState& daemon = context.daemon;
    return storage::search_chunks_fts(daemon.storage(), daemon.active_vault_id(), query, limit.value_or(DEFAULT_LIMIT));
}

Result<daemon::PassageByteContext> get_passage_by_byte_range(
    Context const& context, std::string artifact_id, uint64_t byte_start, uint64_t byte_end)
{
    return daemon::get_passage_by_byte_range(context.daemon.storage(), artifact_id, byte_start, byte_end);
}
} // namespace

void add_document_commands(CommandRegistry& commands)
{
    commands.add("ingest_document_path", "Ingest document", {"filePath"}, ingest_document_path);
    commands.add("ingest_document_paths", "Ingest documents", {"filePaths"}, ingest_document_paths);
    commands.add("get_recent_document_artifacts", "Recent documents", {"limit"}, get_recent_document_artifacts);
    commands.add("get_document_chunks_v2", "Document chunks v2", {"artifactId"}, get_document_chunks_v2);
    commands.add("get_passage_by_byte_range", "Get passage byte range", {"artifactId", "byteStart", "byteEnd"},
        get_passage_by_byte_range);
    commands.add("search_document_passages", "Document passages search", {"query", "limit"}, search_document_passages);
}

} // namespace vembra::commands
