#pragma once

#include <filesystem>
#include <map>
#include <optional>
#include <string>

namespace vembra::test {

// An empty folder that is the user's whole home while this object lives: nothing of the real user is read or written,
// by this process or by those that it starts.
class TemporaryHome {
public:
    TemporaryHome();
    ~TemporaryHome();
    TemporaryHome(TemporaryHome const&) = delete;
    TemporaryHome& operator=(TemporaryHome const&) = delete;

    std::filesystem::path const& path() const { return m_path; }

private:
    std::filesystem::path m_path;
    std::map<std::string, std::optional<std::string>> m_before;
};

} // namespace vembra::test
