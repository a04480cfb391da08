#include "commands/document_commands.h"

#include "base/path_text.h"
#include "commands/registry.h"
#include "daemon/knowledge/passage_context.h"
#include "daemon/runtime/runtime_state.h"
#include "enterprise/router.h"
#include "ingestor/folder.h"
#include "ingestor/telemetry.h"
#include "resolver/editor_workspace.h"
#include "storage/search/chunk_search.h"

#include <chrono>
#include <sys/stat.h>

namespace vembra::commands {

using records::DocumentArtifact;
using records::DocumentChunkV2;
using records::DocumentSearchHit;
using resolver::git::RepositoryInfo;

namespace {
constexpr uint64_t DEFAULT_LIMIT = 20;

Result<VaultId> unlocked_vault(daemon::DaemonRuntimeState& daemon)
{
    auto const active = daemon.open_vault();
    if (!active && active.error().code == ErrorCode::Locked)
        return fail(ErrorCode::Locked, "Vault is locked");
    return TRY(active).id;
}

// People also know a document by the name that its editor shows.
std::filesystem::path place_of(std::filesystem::path const& given)
{
    std::error_code error;
    if (given.has_parent_path() || std::filesystem::exists(given, error))
        return given;
    std::string const name = text_of_path(given);
    auto const shown =
        resolver::resolve_editor_document({.file_hint = name, .window_title = name + " - Visual Studio Code"});
    return shown ? path_of_text(*shown) : given;
}

Result<ingestor::IngestRequest> request_for(
    daemon::DaemonRuntimeState& daemon, VaultId const& active, std::filesystem::path const& path)
{
    auto const repository = resolver::git::inspect_repository(daemon.resolver_caches(), path);
    VaultId const vault = TRY(enterprise::router::vault_for(daemon.storage(), daemon.clock(), active,
        {.title = path.filename(),
            .workspace_path = repository ? repository->root_path : path.string(),
            .git_origin = repository ? repository->remote_url : std::nullopt},
        path.string()));
    if (repository)
        daemon.upsert_project_git_metadata(repository->repository_name, repository->root_path, vault);
    return ingestor::IngestRequest {
        .path = path,
        .vault = vault,
        .project_name = repository ? std::optional(repository->repository_name) : std::nullopt,
        .now_ms = daemon.clock().now_ms(),
    };
}

Result<DocumentArtifact> ingest_document_path(Context const& context, std::string file_path)
{
    daemon::DaemonRuntimeState& daemon = context.daemon;
    VaultId const active = TRY(unlocked_vault(daemon));
    std::optional<DocumentArtifact> const artifact =
        TRY(daemon.ingestor().ingest_document(TRY(request_for(daemon, active, place_of(file_path)))));
    if (!artifact)
        return fail(ErrorCode::NotFound, "Could not extract document from path: " + file_path);
    context.emit("document-ingested", *artifact);
    return *artifact;
}

// Files and whole folders. Gives what was left out of them, each with the reason.
Result<std::vector<std::string>> ingest_document_paths(Context const& context, std::vector<std::string> file_paths)
{
    using namespace std::chrono;
    daemon::DaemonRuntimeState& daemon = context.daemon;
    VaultId const active = TRY(unlocked_vault(daemon));
    std::vector<ingestor::IngestRequest> requests;
    std::vector<std::string> left_out;
    for (std::string const& given : file_paths) {
        ingestor::FolderContent const content = ingestor::list_documents(given);
        for (std::filesystem::path const& path : content.documents)
            requests.push_back(TRY(request_for(daemon, active, path)));
        for (auto const& [path, reason] : content.left_out)
            left_out.push_back(text_of_path(path) + ": " + reason);
    }
    std::optional<DocumentArtifact> newest;
    auto told = steady_clock::now();
    auto const tell_page = [&] {
        if (newest)
            context.emit("document-ingested", *std::exchange(newest, {}));
        told = steady_clock::now();
    };
    daemon.ingestor().ingest_documents(requests, [&](ingestor::IngestRequest const& request, auto const& stored) {
        std::string const path = text_of_path(request.path);
        if (!stored) {
            left_out.push_back(path + ": " + stored.error().message);
        } else if (!*stored) {
            left_out.push_back("Could not extract document from path: " + path);
        } else {
            newest = **stored;
            for (std::string const& part : ingestor::left_out_of(newest->metadata_json))
                left_out.push_back(path + ": " + part);
        }
        if (steady_clock::now() - told > 1s) // the page lists all documents anew each time
            tell_page();
    });
    tell_page();
    return left_out;
}

Result<std::vector<DocumentArtifact>> get_recent_document_artifacts(
    Context const& context, std::optional<uint64_t> limit)
{
    daemon::DaemonRuntimeState& daemon = context.daemon;
    return storage::list_document_artifacts(daemon.storage(), daemon.active_vault_id(), limit.value_or(DEFAULT_LIMIT));
}

// When each file was last changed; nothing for what is no file, or is gone.
Result<std::vector<std::optional<int64_t>>> get_file_dates(Context const&, std::vector<std::string> file_paths)
{
    std::vector<std::optional<int64_t>> dates;
    for (std::string const& path : file_paths) {
        struct stat status { };
        bool const is_file = path.starts_with('/') && ::stat(path.c_str(), &status) == 0;
        dates.push_back(is_file ? std::optional(int64_t(status.st_mtim.tv_sec) * SECOND_MS) : std::nullopt);
    }
    return dates;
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
    commands.add("get_file_dates", "File dates", {"filePaths"}, get_file_dates);
    commands.add("get_document_chunks_v2", "Document chunks v2", {"artifactId"}, get_document_chunks_v2);
    commands.add("get_passage_by_byte_range", "Get passage byte range", {"artifactId", "byteStart", "byteEnd"},
        get_passage_by_byte_range);
    commands.add("search_document_passages", "Document passages search", {"query", "limit"}, search_document_passages);
}

} // namespace vembra::commands
