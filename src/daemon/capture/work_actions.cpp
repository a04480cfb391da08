#include "daemon/capture/work_actions.h"

#include "base/identifiers.h"
#include "base/log.h"
#include "base/text.h"
#include "daemon/runtime/runtime_state.h"
#include "records/compliance_mode.h"
#include "resolver/document_path.h"
#include "resolver/git_changes.h"
#include "rules/personal_data.h"
#include "rules/privacy.h"
#include "rules/secret_files.h"
#include "storage/activity/work_actions.h"
#include "storage/documents/documents.h"
#include "storage/vaults/vault_profiles.h"

#include <algorithm>
#include <fmt/format.h>
#include <fstream>

namespace vembra::daemon {

namespace fs = std::filesystem;
using records::WorkAction;
using resolver::git::GitFileDiffStat;

static constexpr std::string_view TARGET = "vembra_core::daemon::ingestion";

static std::string summary_of(GitFileDiffStat const& file)
{
    return fmt::format(
        "Edited {} (+{}/-{} lines)", text::file_name(file.file_path), file.lines_added, file.lines_removed);
}

// A file that is gone can't tell.
static bool was_edited_after(fs::path const& file, int64_t time_ms)
{
    std::error_code error;
    auto const written = fs::last_write_time(file, error);
    if (error)
        return false;
    auto const since_epoch = std::chrono::file_clock::to_sys(written).time_since_epoch();
    return std::chrono::duration_cast<std::chrono::milliseconds>(since_epoch).count() > time_ms;
}

// What is kept of such a document has no text either.
static bool holds_secrets(fs::path const& file)
{
    std::string beginning(4096, '\0');
    std::ifstream stream(file, std::ios::binary);
    stream.read(beginning.data(), std::streamsize(beginning.size()));
    beginning.resize(size_t(stream.gcount()));
    return rules::is_secret_file(text::repaired(file.native()), beginning);
}

static std::optional<std::string> stored_document(
    storage::Storage& storage, VaultId const& vault, fs::path const& file, int64_t now_ms)
{
    constexpr int64_t JUST_NOW_MS = 10 * MINUTE_MS;
    auto const found = storage::find_artifact_by_path(storage, vault, file.native());
    if (!found || !*found || now_ms - (*found)->last_accessed_ms > JUST_NOW_MS)
        return std::nullopt;
    return (*found)->artifact_id;
}

std::vector<WorkAction> WorkActionRecorder::record_work_action(Workplace const& place)
{
    auto const changes = resolver::git::cached_repo_context(m_daemon.resolver_caches(), place.workspace);
    auto const repository = resolver::git::find_repository(place.workspace);
    if (!changes || !repository)
        return {}; // the document in front is read when it changes, and that tells of its edit
    bool const keeps_text = m_daemon.may_keep(WayIn::ChangedLines);
    bool const strict =
        keeps_personal_data_strictly(storage::vault_profile_in_force(m_daemon.storage(), place.vault).compliance_mode);

    std::lock_guard const lock(m_mutex);
    std::string const& key = repository->root.native();
    if (!m_known.peek(key))
        m_known.put(key, recorded_earlier(place));
    KnownFiles& known = *m_known.get(key);
    KnownFiles now;
    std::vector<WorkAction> recorded;
    // Old changes that somebody never committed are no work of today.
    int64_t const since_ms = std::max(place.now_ms - DAY_MS, m_since_ms.load());
    for (GitFileDiffStat const& file : *changes) {
        Lines const lines {file.lines_added, file.lines_removed};
        fs::path const path = repository->root / file.file_path;
        auto const earlier = known.find(file.file_path);
        bool const is_new = earlier == known.end() || earlier->second != lines;
        if (!is_new)
            now.insert(*earlier);
        bool const is_focused = place.focused_file && path == *place.focused_file;
        if (!is_new || lines == Lines() || (is_focused && keeps_text) || !was_edited_after(path, since_ms)
            || resolver::is_ignored_path(text::ascii_lower(path.native())) || rules::is_file_blocked(path))
            continue;

        WorkAction action;
        action.action_id = "act_" + random_uuid();
        if (is_focused)
            action.session_id = place.session_id;
        action.artifact_id = stored_document(m_daemon.storage(), place.vault, path, place.now_ms);
        action.vault_id = place.vault.text();
        action.action_kind = records::WorkActionKind::EditedFile;
        action.summary = summary_of(file);
        std::tie(action.lines_added, action.lines_removed) = lines;
        action.timestamp_ms = place.now_ms;
        if (keeps_text && file.diff_snippet && !holds_secrets(path))
            action.diff_patch = rules::redact_own_text(*file.diff_snippet, strict);
        if (auto const stored = storage::insert_work_action(m_daemon.storage(), action); !stored) {
            log::warn(TARGET, "Failed to record work action: {}", stored.error().message);
            continue;
        }
        now[file.file_path] = lines;
        recorded.push_back(std::move(action));
    }
    known = std::move(now);
    return recorded;
}

void tell_of_edits(DaemonRuntimeState& daemon)
{
    daemon.events().emit("work-actions-updated", "true");
    daemon.events().emit("recent-activity-updated", "true");
}

// After a start of the program, what it has recorded before must not be recorded again.
WorkActionRecorder::KnownFiles WorkActionRecorder::recorded_earlier(Workplace const& place)
{
    constexpr size_t MOST = 100;
    KnownFiles known;
    auto const changes = resolver::git::cached_repo_context(m_daemon.resolver_caches(), place.workspace);
    auto const actions = storage::list_work_actions(m_daemon.storage(), place.vault, std::nullopt, MOST);
    if (!changes || !actions)
        return known;
    for (GitFileDiffStat const& file : *changes) {
        if (std::ranges::find(*actions, summary_of(file), &WorkAction::summary) != actions->end())
            known[file.file_path] = {file.lines_added, file.lines_removed};
    }
    return known;
}

} // namespace vembra::daemon
