#pragma once

#include <filesystem>
#include <string>
#include <sys/mount.h>

namespace vembra::test {

// A disk that is soon full, in an empty folder that is there already. Only the machine's owner may make one; otherwise
// it isn't there, and the test is to be skipped.
class SmallDisk {
public:
    SmallDisk(std::filesystem::path folder, size_t bytes)
        : m_folder(std::move(folder))
        , m_is_there(::mount("tmpfs", m_folder.c_str(), "tmpfs", 0, ("size=" + std::to_string(bytes)).c_str()) == 0)
    {
    }
    ~SmallDisk()
    {
        if (m_is_there)
            ::umount2(m_folder.c_str(), MNT_DETACH);
    }
    SmallDisk(SmallDisk const&) = delete;
    SmallDisk& operator=(SmallDisk const&) = delete;

    explicit operator bool() const { return m_is_there; }

private:
    std::filesystem::path const m_folder;
    bool const m_is_there;
};

} // namespace vembra::test
