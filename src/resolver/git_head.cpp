#include "resolver/git_head.h"

#include "base/text.h"
#include "platform/files.h"

namespace vembra::resolver {

static std::optional<std::string> read_text(std::filesystem::path const& path)
{
    auto const content = platform::read_file(path);
    if (!content || !*content)
        return std::nullopt;
    return text::repaired({reinterpret_cast<char const*>((*content)->data()), (*content)->size()});
}

// A work tree of its own has a file ".git" that tells where its data lie.
static std::optional<std::filesystem::path> find_git_directory(std::filesystem::path folder)
{
    constexpr std::string_view POINTER = "gitdir:";
    for (;; folder = folder.parent_path()) {
        std::error_code ignored;
        std::filesystem::path const git = folder / ".git";
        if (std::filesystem::is_directory(git, ignored))
            return git;
        if (std::filesystem::is_regular_file(git, ignored)) {
            std::string const content = read_text(git).value_or("");
            std::string_view const line = text::trim(content);
            return line.starts_with(POINTER) ? std::optional(folder / text::trim(line.substr(POINTER.size())))
                                             : std::nullopt;
        }
        if (!folder.has_relative_path())
            return std::nullopt;
    }
}

std::optional<std::string> read_git_head_branch(std::filesystem::path const& path)
{
    auto const git = find_git_directory(path);
    std::string const head = git ? read_text(*git / "HEAD").value_or("") : "";
    std::string_view name = text::trim(head);
    if (!name.starts_with("ref:"))
        return std::nullopt; // no repository, or a commit instead of a branch
    name = text::trim(name.substr(4));
    for (std::string_view prefix : {"refs/heads/", "refs/remotes/"}) {
        if (name.starts_with(prefix)) {
            name = text::trim(name.substr(prefix.size()));
            break;
        }
    }
    return name.empty() ? std::nullopt : std::optional<std::string>(name);
}

} // namespace vembra::resolver
