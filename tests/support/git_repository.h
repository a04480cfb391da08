#pragma once

#include "support/program.h"

#include <filesystem>
#include <fstream>

namespace vembra::test {

// A folder under version control, which knows nothing of this machine's settings.
class GitRepository {
public:
    explicit GitRepository(std::filesystem::path folder)
        : m_folder(std::move(folder))
    {
        std::filesystem::create_directories(m_folder);
        git("init -q -b main");
    }

    std::filesystem::path const& folder() const { return m_folder; }

    void write(std::filesystem::path const& name, std::string_view content)
    {
        std::filesystem::create_directories((m_folder / name).parent_path());
        std::ofstream(m_folder / name) << content;
    }

    // What git printed, and how it ended.
    std::string git(std::string const& arguments)
    {
        return output_of("cd '" + m_folder.string() + "' && env -u GIT_DIR -u GIT_INDEX_FILE -u GIT_WORK_TREE "
            + "GIT_CONFIG_NOSYSTEM=1 GIT_CONFIG_GLOBAL=/dev/null git -c user.name=Ada -c user.email=ada@example.org "
            + arguments);
    }

private:
    std::filesystem::path m_folder;
};

} // namespace vembra::test
