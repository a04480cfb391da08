#include "daemon/knowledge/project_intelligence.h"

#include "base/log.h"
#include "base/path_text.h"
#include "base/text.h"
#include "daemon/capture/tracker.h"
#include "daemon/reports/open_loops.h"
#include "daemon/runtime/runtime_state.h"
#include "graph/workspace/workspace_scan.h"
#include "llm/projects/overview.h"
#include "llm/projects/prompt.h"
#include "resolver/editor_workspace.h"
#include "resolver/project_name.h"
#include "rules/privacy.h"
#include "rules/secrets.h"
#include "storage/activity/projects.h"

#include <fmt/format.h>

namespace vembra::daemon {

using records::NeuralWorkspaceIntelligence;

static constexpr std::string_view TARGET = "vembra_neural";

static std::vector<std::string> open_points(
    storage::Storage& storage, VaultId const& vault, std::string_view project_name)
{
    constexpr size_t MOST = 6;
    constexpr size_t MOST_READ = 200;
    std::vector<std::string> points;
    auto const loops = collect_open_loops(storage, vault, MOST_READ);
    for (size_t i = 0; loops && i < loops->size() && points.size() < MOST; ++i) {
        OpenLoopItem const& loop = (*loops)[i];
        if (text::equals_ignoring_ascii_case(text::trim(loop.project_name.value_or("")), project_name))
            points.push_back(loop.title);
    }
    return points;
}

Result<llm::WorkspaceContextBundle> ProjectIntelligence::gather_context(
    VaultId const& vault, std::string const& project_name)
{
    constexpr size_t MOST_SESSIONS = 50;
    m_daemon.activity().flush();
    storage::Storage& storage = m_daemon.storage();
    llm::WorkspaceContextBundle bundle {TRY(storage.read(vault,
                                            [&](storage::Connection& db, storage::ColumnCipher const& cipher) {
                                                return storage::query_project_context(
                                                    db, cipher, project_name, MOST_SESSIONS);
                                            })),
        open_points(storage, vault, project_name)};
    bundle.project_name = project_name; // a vault without a database knows nothing
    if (text::trim(bundle.root_path.value_or("")).empty()) {
        auto const found = resolver::resolve_editor_workspace(m_daemon.resolver_caches(), {.project = project_name});
        bundle.root_path = found.workspace_path;
        if (found.repository && !bundle.git_remote)
            bundle.git_remote = found.repository->remote_url;
        if (found.repository && !bundle.last_branch)
            bundle.last_branch = found.repository->branch;
    }
    // What was kept before a rule may stay, but goes into nothing new.
    for (auto* texts : {&bundle.window_titles, &bundle.work_summaries, &bundle.document_titles, &bundle.open_points})
        std::erase_if(*texts, rules::is_name_blocked);
    if (rules::is_name_blocked(bundle.last_branch.value_or("")))
        bundle.last_branch.reset();
    if (rules::is_url_blocked(bundle.git_remote.value_or("")))
        bundle.git_remote.reset();
    if (bundle.root_path && rules::is_file_blocked(path_of_text(*bundle.root_path) / ""))
        bundle.root_path.reset();
    if (std::string const folder(text::trim(bundle.root_path.value_or(""))); !folder.empty()) {
        bool const keeps_text = m_daemon.may_keep(WayIn::ProjectFiles);
        bundle.filter = [this, keeps_text](std::filesystem::path const& file, std::string const& content) {
            return keeps_text ? m_daemon.work_actions().without_hidden_lines(file, content) : std::string();
        };
        bundle.introduction = rules::redact_secrets(graph::workspace_introduction(folder, bundle.filter));
        bundle.languages = graph::workspace_languages(folder);
    }
    return bundle;
}

std::optional<NeuralWorkspaceIntelligence> ProjectIntelligence::ask_model(
    llm::WorkspaceContextBundle const& bundle, std::stop_token const& stop)
{
    llm::LlmBridge& models = m_daemon.llm();
    auto const status = models.own_server().status();
    if (!status.is_running)
        return std::nullopt;
    llm::LlamaServer::Use const use(models.own_server());
    auto const answer = llm::complete_json_local(models.client(), status.endpoint, models.own_server().key(),
        status.loaded_model.value_or(std::string(llm::DEFAULT_MODEL_FILE)), std::string(llm::WORKSPACE_SYSTEM_PROMPT),
        llm::workspace_prompt(bundle), stop);
    if (!answer) {
        log::debug(TARGET, "GGUF workspace extraction unavailable: {}; falling back to deterministic synthesis",
            llm::cause_for_log(answer.error()));
        return std::nullopt;
    }
    auto record = records::read_workspace_intelligence(*answer);
    if (!record)
        return std::nullopt;
    record->project_name = bundle.project_name; // what a window says can't choose whose description is replaced
    if (record->updated_at_ms < 1)
        record->updated_at_ms = m_daemon.clock().now_ms();
    log::info(TARGET, "Extracted Neural Workspace Intelligence with {} tools", record->tech_stack_and_tools.size());
    return *record;
}

Result<NeuralWorkspaceIntelligence> ProjectIntelligence::extract(std::string_view project_name, std::stop_token stop)
{
    return extract_in(TRY(m_daemon.open_vault()), project_name, stop);
}

Result<NeuralWorkspaceIntelligence> ProjectIntelligence::extract_in(
    ActiveVault const& open, std::string_view project_name, std::stop_token const& stop)
{
    std::string const name(text::trim(project_name));
    if (!resolver::is_plausible_project_name(name))
        return fail(ErrorCode::Invalid, fmt::format("'{}' is not a valid project name", name));
    if (rules::is_name_blocked(name))
        return fail(ErrorCode::Invalid, fmt::format("A privacy rule keeps '{}' out of the memory", name));
    VaultId const& vault = open.id;
    auto const bundle = TRY(gather_context(vault, name));
    auto record = ask_model(bundle, stop);
    if (!open.key->holds_key()) // what was read may be erased by now
        return fail(ErrorCode::Locked, "Vault is locked");
    if (stop.stop_requested())
        return fail(ErrorCode::Cancelled, "The analysis was given up.");
    if (!record)
        record = llm::synthesize_deterministic(bundle, m_daemon.clock().now_ms());

    storage::Storage& storage = m_daemon.storage();
    // With something that belonged to it all goes that was found out about a project.
    bool const is_known = TRY(storage.read(vault, [&](storage::Connection& db, storage::ColumnCipher const& cipher) {
        return storage::get_project_intelligence(db, cipher, name);
    })).has_value();
    TRY(llm::publish_workspace_intelligence(storage, &m_daemon.embedder(), m_daemon.clock(), vault, *record));
    std::string const folder(text::trim(bundle.root_path.value_or("")));
    std::string const key = fmt::format("{}::{}::{}", vault.text(), name, folder);
    std::string const fingerprint = folder.empty() ? "" : graph::workspace_fingerprint(folder);
    bool const is_unchanged = is_known && !folder.empty() && m_fingerprints.find(key) == fingerprint;
    if (!is_unchanged
        && llm::harvest_workspace_graph(storage, &m_daemon.embedder(), m_daemon.clock(), vault, bundle, *record))
        m_fingerprints.put(key, fingerprint);
    log::info(TARGET, "Applied 5-stage Workspace Intelligence Sequence");
    return *record;
}

void ProjectIntelligence::extract_all(
    std::function<void(NeuralWorkspaceIntelligence const&)> const& tell, std::stop_token const& stop)
{
    ActiveVault const open = m_daemon.active_vault();
    VaultId const& vault = open.id;
    auto const projects =
        m_daemon.storage().read(vault, [](storage::Connection& db, storage::ColumnCipher const& cipher) {
            return storage::list_projects(db, cipher);
        });
    auto const goes_on = [&] { // a pause ends it as well
        return open.key->holds_key() && !stop.stop_requested() && !m_daemon.activity().is_paused()
            && !m_daemon.storage_health().is_degraded();
    };
    for (size_t i = 0; projects && i < projects->size() && goes_on(); ++i) {
        records::ProjectRecord const& project = (*projects)[i];
        std::string const key = fmt::format("{}::{}", vault.text(), project.name);
        if (project.neural_metadata_json && m_described.find(key) == project.total_duration_seconds)
            continue;
        auto const record = extract_in(open, project.name, stop);
        if (!record && record.error().code == ErrorCode::Invalid) // what a window names may be no project
            continue;
        if (!record) {
            log::warn(TARGET, "Failed background workspace intelligence update: {}", record.error().message);
            continue;
        }
        m_described.put(key, project.total_duration_seconds);
        log::info(TARGET, "Autonomous workspace intelligence updated");
        tell(*record);
    }
}

} // namespace vembra::daemon
