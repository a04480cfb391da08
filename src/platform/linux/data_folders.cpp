#include "platform/data_folders.h"

#include "base/text.h"
#include "platform/environment.h"
#include "platform/files.h"

#include <cstdlib>
#include <fmt/format.h>
#include <pwd.h>
#include <string>
#include <string_view>
#include <sys/stat.h>
#include <unistd.h>
#include <vector>

namespace vembra::platform {

static std::string home()
{
    if (char const* home = std::getenv("HOME"); home && *home)
        return home;
    passwd entry;
    passwd* found = nullptr;
    std::vector<char> buffer(16 * 1024);
    if (::getpwuid_r(::getuid(), &entry, buffer.data(), buffer.size(), &found) == 0 && found && found->pw_dir)
        return found->pw_dir;
    return {};
}

struct Place {
    char const* variable;
    char const* below;
};

static std::optional<std::filesystem::path> usable(std::string_view variable)
{
    char const* set = std::getenv(std::string(variable).c_str());
    std::string const value = variable == "HOME" ? home() : set ? set : "";
    if (text::trim(value).empty() || !text::is_valid(value))
        return std::nullopt;
    std::filesystem::path path = value;
    if (variable.starts_with("XDG_") && path.is_relative())
        return std::nullopt; // by its own rules
    return path;
}

// The first usable variable decides.
template <size_t N> static std::optional<std::filesystem::path> find_place(Place const (&places)[N])
{
    for (Place const& place : places) {
        if (auto const path = usable(place.variable))
            return *place.below ? *path / place.below : *path;
    }
    return std::nullopt;
}

std::optional<std::filesystem::path> local_data_folder()
{
    static constexpr Place PLACES[] = {
        {"LOCALAPPDATA", ""},
        {"USERPROFILE", "AppData/Local"},
        {"XDG_DATA_HOME", ""},
        {"HOME", ".local/share"},
    };
    return find_place(PLACES);
}

std::optional<std::filesystem::path> home_folder()
{
    static constexpr Place PLACES[] = {{"USERPROFILE", ""}, {"HOME", ""}};
    return find_place(PLACES);
}

std::optional<std::filesystem::path> settings_folder()
{
    static constexpr Place PLACES[] = {{"APPDATA", ""}, {"XDG_CONFIG_HOME", ""}, {"HOME", ".config"}};
    return find_place(PLACES);
}

std::optional<std::filesystem::path> program_path()
{
    std::error_code error;
    std::filesystem::path path = std::filesystem::read_symlink("/proc/self/exe", error);
    return error ? std::nullopt : std::optional(std::move(path));
}

std::filesystem::path program_folder()
{
    return program_path().value_or("").parent_path();
}

std::filesystem::path models_folder()
{
    if (std::string_view const chosen = environment("VEMBRA_MODELS_DIR"); !chosen.empty())
        return chosen;
    std::error_code error;
    std::filesystem::path const temporary = std::filesystem::temp_directory_path(error);
    return local_data_folder().value_or(error ? "/tmp" : temporary) / "Vembra" / "models";
}

std::optional<std::filesystem::path> secrets_folder()
{
    static constexpr Place PLACES[] = {
        {"LOCALAPPDATA", "Vembra"},
        {"USERPROFILE", ".vembra"},
        {"XDG_DATA_HOME", "Vembra"},
        {"HOME", ".local/share/Vembra"},
    };
    return find_place(PLACES);
}

// Nothing where other variables decide.
static std::optional<std::filesystem::path> data_home_note()
{
    auto const home = usable("HOME");
    if (!home || usable("LOCALAPPDATA") || usable("USERPROFILE"))
        return std::nullopt;
    return *home / ".local/share/Vembra/.data_home";
}

// Programs that don't belong to the session find its folder too, where the system has one for each user.
Result<std::filesystem::path> runtime_folder()
{
    std::filesystem::path const of_user = fmt::format("/run/user/{}", ::getuid());
    std::error_code error;
    std::filesystem::path folder;
    if (char const* const set = std::getenv("XDG_RUNTIME_DIR"); set && *set == '/')
        folder = std::filesystem::path(set) / "vembra";
    else if (std::filesystem::is_directory(of_user, error))
        folder = of_user / "vembra";
    else if (auto const data = local_data_folder())
        folder = *data / "Vembra" / "run";
    else
        return fail(ErrorCode::NotFound, "This user has no folder for running programs");
    TRY(create_folders(folder));
    struct stat status { };
    if (::stat(folder.c_str(), &status) != 0 || status.st_uid != ::getuid() || (status.st_mode & 0077) != 0)
        return fail(ErrorCode::Io, fmt::format("{} is open to others", folder.string()));
    return folder;
}

Result<void> note_data_home()
{
    auto const note = data_home_note();
    if (!note)
        return {};
    auto const chosen = usable("XDG_DATA_HOME");
    std::optional<Bytes> const noted = TRY(read_file(*note));
    if (!chosen && noted) {
        std::error_code error;
        if (!std::filesystem::remove(*note, error) && error)
            return fail(ErrorCode::Io, fmt::format("{}: {}", note->string(), error.message()));
    }
    if (!chosen || (noted && text_of(*noted) == chosen->native()))
        return {};
    TRY(create_folders(note->parent_path()));
    return replace_file(*note, bytes_of(chosen->native()));
}

Result<void> follow_noted_data_home()
{
    auto const note = data_home_note();
    std::optional<Bytes> const noted = note && !usable("XDG_DATA_HOME") ? TRY(read_file(*note)) : std::nullopt;
    if (!noted)
        return {};
    std::filesystem::path const chosen = text_of(*noted);
    std::error_code ignored;
    // Starting afresh elsewhere would only look as if everything were lost.
    if (chosen.is_relative() || !std::filesystem::is_directory(chosen / "Vembra", ignored))
        return fail(ErrorCode::NotFound,
            fmt::format(
                "Vembra's data were last in {}, which can't be found now. If they have moved, start Vembra once.",
                chosen.string()));
    ::setenv("XDG_DATA_HOME", chosen.c_str(), 1);
    return {};
}

// Lines like XDG_MUSIC_DIR="$HOME/Musik"
std::vector<std::string> names_of_shared_folders()
{
    auto const folder = settings_folder();
    auto const list = folder ? read_file(*folder / "user-dirs.dirs") : std::nullopt;
    std::vector<std::string> names;
    if (!list || !*list)
        return names;
    for (std::string_view const line : text::lines(text_of(**list))) {
        size_t const value = line.find("=\"$HOME/");
        std::string_view const name = text::file_name(text::trim_end_chars(text::trim(line), "\"/"));
        if (line.starts_with("XDG_") && value != line.npos && name != "$HOME")
            names.emplace_back(name);
    }
    return names;
}

} // namespace vembra::platform
