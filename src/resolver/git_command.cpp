#include "resolver/git_command.h"

#include "base/lists.h"
#include "base/text.h"
#include "platform/child_process.h"

#include <fmt/format.h>

namespace vembra::resolver::git {

namespace fs = std::filesystem;

namespace {
struct Setting {
    std::string key;
    std::string value;
};

std::optional<std::string> run(fs::path const& root, std::vector<std::string> const& question,
    std::vector<Setting> settings, std::chrono::milliseconds patience)
{
    platform::ChildCommand command {
        .arguments = {"git"},
        .time_limit = patience,
        .folder = root, // no argument: all users of the machine can read those
        .environment = {"GIT_OPTIONAL_LOCKS=0", "GIT_NO_LAZY_FETCH=1", "GIT_ALLOW_PROTOCOL=none", "GIT_DIR",
            // Its own configuration may claim another folder.
            "GIT_WORK_TREE=" + root.native(), "GIT_INDEX_FILE", "GIT_OBJECT_DIRECTORY", "GIT_COMMON_DIR",
            "GIT_EXTERNAL_DIFF", "GIT_CONFIG_PARAMETERS",
            // Where git can't read this repository, it must not tell about the one around it.
            "GIT_CEILING_DIRECTORIES=" + root.parent_path().native()},
    };
    command.arguments.insert(command.arguments.end(), question.begin(), question.end());
    settings.insert(settings.end(),
        {{"core.fsmonitor", "false"}, {"core.hooksPath", "/dev/null"}, {"diff.autoRefreshIndex", "false"},
            {"core.quotePath", "false"}});
    // Not as arguments: there, a name with "=" in it would set something else.
    command.environment.push_back(fmt::format("GIT_CONFIG_COUNT={}", settings.size()));
    for (size_t i = 0; i < settings.size(); ++i) {
        command.environment.push_back(fmt::format("GIT_CONFIG_KEY_{}={}", i, settings[i].key));
        command.environment.push_back(fmt::format("GIT_CONFIG_VALUE_{}={}", i, settings[i].value));
    }
    auto answer = platform::run_child(command);
    if (!answer || answer->exit_code != 0)
        return std::nullopt;
    return std::move(answer->output);
}

// Every filter that the repository itself sets up, emptied. Those of the user stay: they belong to the files.
std::optional<std::vector<Setting>> emptied_filters(fs::path const& root, std::chrono::milliseconds patience)
{
    constexpr std::string_view ZERO("\0", 1);
    auto const all = run(root, {"config", "--list", "--show-scope", "-z"}, {}, patience);
    if (!all)
        return std::nullopt;
    std::vector<Setting> settings;
    auto const fields = text::split(*all, ZERO); // scope, "key\nvalue", scope, …
    for (size_t i = 0; i + 1 < fields.size(); i += 2) {
        std::string_view const key = fields[i + 1].substr(0, fields[i + 1].find('\n'));
        size_t const end = key.rfind('.');
        if (!is_one_of(fields[i], {"local", "worktree"}) || !key.starts_with("filter.") || end == key.find('.'))
            continue;
        std::string const filter(key.substr(0, end + 1));
        settings.insert(settings.end(),
            {{filter + "clean", ""}, {filter + "smudge", ""}, {filter + "process", ""},
                {filter + "required", "false"}});
    }
    return settings;
}
} // namespace

std::optional<std::string> ask_git(
    fs::path const& root, std::vector<std::string> const& question, std::chrono::milliseconds patience)
{
    return run(root, question, {}, patience);
}

std::optional<std::string> ask_git_about_files(
    fs::path const& root, std::vector<std::string> const& question, std::chrono::milliseconds patience)
{
    auto filters = emptied_filters(root, patience);
    return filters ? run(root, question, std::move(*filters), patience) : std::nullopt;
}

} // namespace vembra::resolver::git
