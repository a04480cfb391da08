#pragma once

#include "base/result.h"
#include "base/secret_bytes.h"
#include "platform/open_file.h"

#include <chrono>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

namespace vembra::platform {

enum class FileAccess {
    OwnerOnly,
    Readable, // others may read it, as far as the folder lets them
    AsBefore, // whoever had access to the old file; of a new one, the owner only
};

// A file's new content. It is written beside the file and takes its place as a whole in commit(); until then, and
// whenever the program ends before that, the old content stays.
class FileReplacement {
public:
    static Result<FileReplacement> start(std::filesystem::path target, FileAccess = FileAccess::OwnerOnly);
    FileReplacement(FileReplacement&&) noexcept = default;
    ~FileReplacement();

    Result<void> write(ByteView);
    Result<void> sync(); // what takes time of commit(), for who has a last look at the old file in between
    Result<void> commit(); // returns once the content would survive a power cut

private:
    FileReplacement() = default;
    std::filesystem::path m_target;
    std::string m_beside;
    OpenFile m_file;
    bool m_is_synced = false;
};

Result<void> replace_file(std::filesystem::path const&, ByteView content, FileAccess = FileAccess::OwnerOnly);

// Nothing when there is no such file; any other trouble is an error.
Result<std::optional<Bytes>> read_file(std::filesystem::path const&);
Result<std::optional<SecretBytes>> read_secret_file(std::filesystem::path const&);

// Creates a folder and those above it. What it creates is open to the owner only.
Result<void> create_folders(std::filesystem::path const&);

// A name as one component of a file name. Whatever had to be changed gets a digest of the whole name behind it, so that
// two names never share a file.
std::string file_safe_component(std::string_view name);

// Overwrites a file with zeros, then deletes it. Best effort: a caller can't do anything about a failure.
void secure_delete_file(std::filesystem::path const&);

// Held by one thread of one program at a time, as long as the object lives; it is let go when the program ends in any
// way. The file itself stays: removing it would let two programs hold two files of one name.
class FileLock {
public:
    // ErrorCode::Busy when others hold it for longer than `patience`.
    static Result<FileLock> acquire(
        std::filesystem::path const&, std::chrono::milliseconds patience = std::chrono::seconds(30));

private:
    explicit FileLock(OpenFile file)
        : m_file(std::move(file))
    {
    }
    OpenFile m_file;
};

} // namespace vembra::platform
