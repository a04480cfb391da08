#include "daemon/knowledge/work_span.h"

#include "base/text.h"
#include "rules/web_address.h"
#include "storage/activity/focus_blocks.h"
#include "storage/activity/sessions.h"
#include "storage/activity/work_actions.h"
#include "storage/documents/documents.h"
#include "storage/vaults/find_in_vaults.h"

#include <algorithm>
#include <fmt/format.h>

namespace vembra::daemon {

namespace fs = std::filesystem;
using records::WorkAction;
using storage::ColumnCipher;
using storage::Connection;

static WorkSpan span_of(records::ActivitySession const& session)
{
    return {session.id, VaultId(session.vault_id), session.start_time, session.end_time, session.window_title,
        session.app_name, session.app_category, session.origin_device_id, session.project_name, session.workspace_path,
        session.git_branch, session.file_path ? std::vector {*session.file_path} : std::vector<std::string>(), true};
}

static WorkSpan span_of(records::FocusBlock const& block)
{
    return {block.id, VaultId(block.vault_id), block.start_time, block.end_time, block.summary_text, block.dominant_app,
        block.app_category, block.origin_device_id, block.project_name, block.workspace_path, block.git_branch,
        block.touched_files, false};
}

Result<WorkSpan> find_work_span(storage::Storage& storage, std::string_view id)
{
    if (auto const session = TRY(storage::find_in_vaults(storage,
            [&](Connection& db, ColumnCipher const& cipher) { return storage::get_activity_session(db, cipher, id); })))
        return span_of(*session);
    if (auto const block = TRY(storage::find_in_vaults(storage,
            [&](Connection& db, ColumnCipher const& cipher) { return storage::get_focus_block(db, cipher, id); })))
        return span_of(*block);
    return fail(ErrorCode::NotFound, fmt::format("Session or FocusBlock '{}' not found in storage.", id));
}

// The text behind the first of these beginnings that a line of the patch has.
static std::string_view line_after(std::string_view patch, std::string_view beginning)
{
    for (std::string_view const line : text::lines(patch)) {
        if (line.starts_with(beginning))
            return text::trim(line.substr(beginning.size()));
    }
    return {};
}

static std::string_view patch_of(WorkAction const& action)
{
    return action.diff_patch ? std::string_view(*action.diff_patch) : std::string_view();
}

static std::string_view file_named_by(WorkAction const& action)
{
    std::string_view const patch = patch_of(action);
    if (std::string_view const file = line_after(patch, "+++ b/"); !file.empty())
        return file;
    std::string_view const header = line_after(patch, "diff --git ");
    if (size_t const at = header.rfind(" b/"); at != header.npos)
        return header.substr(at + 3);
    std::string_view summary = text::trim(action.summary);
    for (std::string_view const beginning : {"read document:", "git diff [", "edited ", "modified ", "created "}) {
        if (text::starts_with_ignoring_ascii_case(summary, beginning)) {
            summary = text::trim(summary.substr(beginning.size()));
            break;
        }
    }
    summary = text::trim(summary.substr(0, summary.find_first_of("(]"))); // what follows counts lines
    return summary.find_first_of("./\\") == summary.npos ? std::string_view() : summary;
}

static std::optional<uint32_t> first_changed_line(WorkAction const& action)
{
    std::string_view const hunk = line_after(patch_of(action), "@@ ");
    size_t const plus = hunk.find('+');
    if (plus == hunk.npos)
        return std::nullopt;
    std::string_view const number = hunk.substr(plus + 1);
    return text::number<uint32_t>(number.substr(0, number.find_first_not_of("0123456789")));
}

std::vector<TouchedFile> touched_files(storage::Storage& storage, WorkSpan const& span, size_t most_actions)
{
    constexpr int64_t AROUND_MS = 30'000;
    std::vector<TouchedFile> files;
    auto const add = [&](std::string_view name, TouchedFile file) {
        name = text::trim(name);
        if (name.empty() || text::starts_with_any(name, {"doc://", "diff://"}))
            return;
        fs::path path = rules::path_from_file_url(name).value_or(std::string(name));
        if (path.is_relative() && span.workspace_path)
            path = fs::path(*span.workspace_path) / path;
        std::error_code error;
        file.exists = path.is_absolute() && fs::is_regular_file(path, error);
        file.path = file.exists ? fs::canonical(path, error) : path.lexically_normal();
        auto const known = std::ranges::find(files, file.path, &TouchedFile::path);
        if (known == files.end())
            files.push_back(std::move(file));
        else if (!known->line)
            known->line = file.line;
    };

    auto actions =
        storage::list_work_actions(storage, span.vault, span.id, most_actions).value_or(std::vector<WorkAction>());
    if (actions.empty()) {
        actions = storage
                      .read(span.vault,
                          [&](Connection& db, ColumnCipher const& cipher) {
                              return storage::list_edit_actions_between(
                                  db, cipher, span.start_time - AROUND_MS, span.end_time + AROUND_MS, most_actions);
                          })
                      .value_or(std::vector<WorkAction>());
    }
    for (WorkAction const& action : actions)
        add(file_named_by(action), {{}, false, action.lines_added, action.lines_removed, first_changed_line(action)});
    for (std::string const& file : span.files)
        add(file, {});
    return files;
}

std::vector<records::DocumentArtifact> documents_around(storage::Storage& storage, WorkSpan const& span)
{
    constexpr size_t MOST = 10;
    constexpr int64_t AROUND_MS = 60'000;
    return storage
        .read(span.vault,
            [&](Connection& db) {
                return storage::list_artifacts_touched_between(
                    db, span.vault, span.start_time - AROUND_MS, span.end_time + AROUND_MS, MOST);
            })
        .value_or(std::vector<records::DocumentArtifact>());
}

} // namespace vembra::daemon
