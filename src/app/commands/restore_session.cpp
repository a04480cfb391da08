#include "app/commands/restore_session.h"

#include "app/commands/window_events.h"
#include "app/shell/desktop_open.h"
#include "base/text.h"
#include "commands/open_target.h"
#include "daemon/knowledge/work_span.h"
#include "daemon/runtime/runtime_state.h"

#include <algorithm>
#include <fmt/format.h>

namespace vembra::app {

records::RecordTable const& ContextRestoreReport::record()
{
    using R = ContextRestoreReport;
    using records::field;
    static records::RecordTable const table("ContextRestoreReport", "",
        {field(&R::session_id, "session_id"), field(&R::title, "title"), field(&R::app_name, "app_name"),
            field(&R::workspace_path, "workspace_path"), field(&R::git_branch, "git_branch"),
            field(&R::opened_files, "opened_files"), field(&R::target_ide, "target_ide"),
            field(&R::ide_launched, "ide_launched"), field(&R::success, "success"),
            field(&R::referenced_documents, "referenced_documents"), field(&R::target_page, "target_page"),
            field(&R::message, "message")});
    return table;
}

namespace {
struct Editor {
    std::string_view name;
    std::vector<std::string> programs;
    std::vector<std::string_view> app_names; // parts of the names under which its windows were seen
};

// The one in which the work was done, or else the first that is here.
std::optional<std::pair<std::string_view, std::string>> find_editor(std::string_view app_name)
{
    static std::vector<Editor> const EDITORS = {
        {"VS Code", {"code", "code-insiders"}, {"visual studio code", "vs code", "vscode"}},
        {"Cursor", {"cursor"}, {"cursor"}},
        {"Windsurf", {"windsurf"}, {"windsurf"}},
    };
    std::string const app = text::lower(text::trim(app_name));
    auto const is_its_own = [&](Editor const& editor) {
        return text::contains_any(app, editor.app_names)
            || (editor.name == "VS Code" && (app == "code" || app == "code.exe" || app.starts_with("code - insiders")));
    };
    bool const is_known = std::ranges::any_of(EDITORS, is_its_own);
    for (Editor const& editor : EDITORS) {
        if (is_known && !is_its_own(editor))
            continue;
        for (std::string const& program : editor.programs) {
            if (auto path = find_program(program))
                return std::pair(editor.name, std::move(*path));
        }
    }
    return std::nullopt;
}

struct Target {
    std::vector<std::string> arguments;
    std::string folder; // to show when there is no editor
};

void open_in_editor(ContextRestoreReport& report, Target const& target)
{
    auto const editor = find_editor(report.app_name);
    if (!editor) {
        if (target.folder.empty()) {
            report.message = "IDE binary not found in PATH and no valid workspace folder exists to open in Explorer.";
        } else if (auto const opened = open_folder(target.folder); !opened) {
            report.message = "IDE binary not found in PATH and failed to open Explorer: " + opened.error().message;
        } else {
            report.target_ide = "Explorer";
            report.message = "IDE binary not found in PATH; opened workspace folder in Explorer instead.";
        }
        return;
    }
    auto const& [name, program] = *editor;
    report.target_ide = std::string(name);
    if (auto const started = start_program(program, target.arguments); !started) {
        report.message =
            fmt::format("Failed to launch {}: Failed to spawn IDE '{}': {}", name, program, started.error().message);
        return;
    }
    report.ide_launched = report.success = true;
    size_t const files = report.opened_files.size();
    report.message = files == 0 ? fmt::format("Opened workspace in {} (0 existing files to restore)", name)
                                : fmt::format("Reopened {} {} in {}", files, files == 1 ? "file" : "files", name);
}
} // namespace

Result<ContextRestoreReport> restore_session_context(commands::Context const& context, std::string session_id)
{
    constexpr size_t MOST_ACTIONS = 30;
    storage::Storage& storage = context.daemon.storage();
    daemon::WorkSpan const span = TRY(daemon::find_work_span(storage, session_id));
    ContextRestoreReport report {
        .session_id = session_id,
        .title = text::trim(span.headline).empty() ? span.app_name : span.headline,
        .app_name = span.app_name,
        .workspace_path = span.workspace_path,
        .git_branch = span.git_branch,
    };

    // What was noted came from windows and repositories: the rules for everything that is opened hold here, too.
    Target target;
    std::error_code error;
    if (std::string const folder = span.workspace_path.value_or(""); std::filesystem::is_directory(folder, error)) {
        if (auto const safe = commands::normalize_target_path_or_url(folder)) {
            target.folder = safe->text;
            target.arguments.push_back(safe->text);
        }
    }
    for (daemon::TouchedFile const& file : daemon::touched_files(storage, span, MOST_ACTIONS)) {
        auto const safe = file.exists ? commands::normalize_target_path_or_url(file.path.native())
                                      : Result<commands::OpenTarget>(fail("It is gone"));
        if (!safe)
            continue;
        report.opened_files.push_back(safe->text);
        if (file.line)
            target.arguments.push_back("-g");
        target.arguments.push_back(file.line ? fmt::format("{}:{}", safe->text, *file.line) : safe->text);
        if (target.folder.empty())
            target.folder = file.path.parent_path();
    }

    for (records::DocumentArtifact const& document : daemon::documents_around(storage, span)) {
        std::string const& path = document.file_path_or_url;
        report.referenced_documents.push_back(path);
        if (!report.target_page && text::ends_with_any(text::ascii_lower(path), {".pdf", ".docx"})) {
            report.target_page = 1;
            context.emit("vembra://restore-document", RestoredDocument {path, 1, report.title});
        }
    }
    if (target.arguments.empty())
        report.message = "No existing workspace folder or files found to restore.";
    else
        open_in_editor(report, target);
    return report;
}

} // namespace vembra::app
