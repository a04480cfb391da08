#pragma once

#include "base/hex.h"
#include "base/result.h"

#include <filesystem>
#include <optional>
#include <utility>

// Small files that must survive a crash, and the lock that keeps two programs from making one at the same time.
namespace vembra::platform {

// Held until it is destroyed, or its process ends. Other threads and processes that ask for the same path wait.
class FileLock {
public:
    static Result<FileLock> acquire(std::filesystem::path const&);
    FileLock(FileLock&& other) noexcept
        : m_descriptor(std::exchange(other.m_descriptor, -1))
    {
    }
    FileLock& operator=(FileLock&&) = delete;
    ~FileLock();

private:
    explicit FileLock(int descriptor)
        : m_descriptor(descriptor)
    {
    }
    int m_descriptor;
};

// Nothing when there is no such file; any other trouble is an error.
Result<std::optional<Bytes>> read_file(std::filesystem::path const&);

// The file has either its old content or all of the new, also after a power cut. Only its owner may read it.
Result<void> write_private_file(std::filesystem::path const&, ByteView);

} // namespace vembra::platform
