#pragma once

#include "base/result.h"

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

namespace vembra::daemon {

// A note as Obsidian reads it: what it belongs to as YAML, then its text.
struct ObsidianNote {
    std::string vault;
    std::optional<std::string> project;
    std::string date;
    std::string tag;
    std::string title;
    std::string body;
};
std::string obsidian_note_text(ObsidianNote const&);

// Writes a new file into the folder "Vembra" of a vault, and never over another one.
Result<std::filesystem::path> write_obsidian_note(
    std::filesystem::path const& vault_folder, std::string_view title, std::string_view text, int64_t now_ms);

} // namespace vembra::daemon
