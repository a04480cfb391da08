#pragma once

#include "commands/registry.h"

namespace vembra::app {

// What was opened again of an earlier stretch of work.
struct ContextRestoreReport {
    std::string session_id;
    std::string title;
    std::string app_name;
    std::optional<std::string> workspace_path;
    std::optional<std::string> git_branch;
    std::vector<std::string> opened_files;
    std::optional<std::string> target_ide;
    bool ide_launched = false;
    bool success = false;
    std::vector<std::string> referenced_documents;
    std::optional<uint64_t> target_page;
    std::string message; // what was done

    static records::RecordTable const& record();
};

// Puts the user back into a session or focus block: its files in an editor, or else its folder.
Result<ContextRestoreReport> restore_session_context(commands::Context const&, std::string session_id);

} // namespace vembra::app
