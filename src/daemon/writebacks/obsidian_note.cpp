#include "daemon/writebacks/obsidian_note.h"

#include "base/lists.h"
#include "base/path_text.h"
#include "base/text.h"
#include "base/time.h"
#include "platform/files.h"

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <fmt/format.h>

namespace vembra::daemon {

namespace fs = std::filesystem;

// What would end the quotation goes, and a backslash stands for itself.
static std::string in_quotes(std::string_view value)
{
    std::string result = "\"";
    for (char c : value) {
        if (!is_one_of(c, std::string_view("\"\r\n")))
            result += c == '\\' ? "\\\\" : std::string(1, c);
    }
    return result + "\"";
}

std::string obsidian_note_text(ObsidianNote const& note)
{
    std::string_view const project = text::trim(note.project ? *note.project : std::string_view());
    return fmt::format("---\nvault: {}\n{}date: {}\ntags: [{}]\n---\n\n# {}\n\n{}\n", in_quotes(note.vault),
        project.empty() ? "" : fmt::format("project: {}\n", in_quotes(project)), in_quotes(note.date),
        in_quotes(note.tag), note.title, note.body);
}

static std::string file_name_for(std::string_view title, int64_t now_ms)
{
    constexpr size_t LONGEST = 120, LONGEST_BYTES = 200; // a file system counts bytes
    constexpr std::string_view OF_DEVICES[] = {"CON", "PRN", "AUX", "NUL", "COM1", "COM2", "COM3", "COM4", "COM5",
        "COM6", "COM7", "COM8", "COM9", "LPT1", "LPT2", "LPT3", "LPT4", "LPT5", "LPT6", "LPT7", "LPT8", "LPT9"};
    std::string name;
    for (auto const& [character, at, length] : text::characters(text::first_chars(title, LONGEST))) {
        bool const is_kept = text::is_letter_or_number(character) || is_one_of(character, std::u32string_view(U" -_"));
        name += is_kept ? title.substr(at, length) : "-";
    }
    name = text::trim(name.substr(0, text::char_boundary(name, std::min(name.size(), LONGEST_BYTES))));
    return name.empty() || is_one_of(text::ascii_upper(name), OF_DEVICES) ? fmt::format("note-{}", now_ms / SECOND_MS)
                                                                          : name;
}

Result<fs::path> write_obsidian_note(
    fs::path const& vault_folder, std::string_view title, std::string_view text, int64_t now_ms)
{
    constexpr int MOST_OF_ONE_NAME = 1000;
    std::error_code error;
    fs::path const folder = vault_folder / "Vembra";
    fs::create_directories(folder, error);
    if (error)
        return fail(ErrorCode::Io, "Failed to create Obsidian Vembra dir: " + error.message());
    std::string const name = file_name_for(title, now_ms);
    for (int number = 1; number <= MOST_OF_ONE_NAME; ++number) {
        fs::path const path = folder / path_of_text(number == 1 ? name + ".md" : fmt::format("{} {}.md", name, number));
        std::FILE* const claimed = std::fopen(path.c_str(), "wx"); // only if nothing has this name
        if (!claimed && errno == EEXIST)
            continue;
        if (!claimed)
            return fail(ErrorCode::Io, fmt::format("Failed to write Obsidian note: {}", std::strerror(errno)));
        std::fclose(claimed);
        if (auto const written = platform::replace_file(path, bytes_of(text), platform::FileAccess::AsBefore); !written)
            return fail(written.error().prefixed("Failed to write Obsidian note: "));
        return path;
    }
    return fail(ErrorCode::Io, "Failed to write Obsidian note: too many notes have this name");
}

} // namespace vembra::daemon
