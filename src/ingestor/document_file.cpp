#include "ingestor/document_file.h"

#include "crypto/hash.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <ctime>
#include <fmt/format.h>
#include <memory>
#include <sys/stat.h>
#include <system_error>
#include <thread>

namespace vembra::ingestor {

namespace {
constexpr size_t READ_BYTES = 262'144;
constexpr size_t SMALLEST_READ_BYTES = 4096;

Failure system_failure(std::string_view what, std::string_view name)
{
    return fail(ErrorCode::Io, fmt::format("Failed to {} {}: {}", what, name, std::generic_category().message(errno)));
}

int64_t nanoseconds(timespec const& time)
{
    return int64_t(time.tv_sec) * 1'000'000'000 + time.tv_nsec;
}

DocumentFile::Version version_of(struct stat const& status)
{
    return {status.st_dev, status.st_ino, uint64_t(status.st_size), nanoseconds(status.st_ctim)};
}

int64_t file_system_now_ns()
{
    timespec now {};
    ::clock_gettime(CLOCK_REALTIME_COARSE, &now); // the clock that changes are dated with
    return nanoseconds(now);
}

// Reads until `content` has `wanted` bytes or the file ends.
bool read_up_to(std::FILE* file, Bytes& content, size_t wanted)
{
    size_t filled = content.size();
    content.resize(wanted);
    while (filled < wanted) {
        size_t const read = std::fread(content.data() + filled, 1, wanted - filled, file);
        filled += read;
        if (read == 0)
            break;
    }
    content.resize(filled);
    return !std::ferror(file);
}
} // namespace

std::string document_id(std::string_view blake3)
{
    return fmt::format("doc_{}", blake3.substr(0, 16));
}

Result<DocumentFile> read_document_file(std::filesystem::path const& path, std::string_view name)
{
    std::unique_ptr<std::FILE, decltype([](std::FILE* file) { std::fclose(file); })> const file(
        std::fopen(path.c_str(), "rbe"));
    if (!file)
        return system_failure("open file", name);
    std::setvbuf(file.get(), nullptr, _IONBF, 0);
    struct stat status { };
    if (::fstat(::fileno(file.get()), &status) != 0)
        return system_failure("inspect metadata", name);

    // One byte more than expected shows that the file ends there. Some files of the system tell no size at all.
    DocumentFile document;
    document.version = version_of(status);
    document.was_just_written = document.version.changed_at_ns >= file_system_now_ns();
    size_t const likely = std::clamp<uint64_t>(document.version.size + 1, SMALLEST_READ_BYTES, LARGE_FILE_BYTES + 1);
    for (size_t const wanted : {likely, size_t(LARGE_FILE_BYTES + 1)}) {
        if (!read_up_to(file.get(), document.content, wanted))
            return system_failure("read file", name);
        if (document.content.size() < wanted)
            break;
    }
    crypto::Blake3 hash;
    hash.update(document.content);
    document.size = document.content.size();
    if (document.is_large()) {
        document.content.resize(LARGE_FILE_SAMPLE_BYTES);
        document.content.shrink_to_fit();
        for (Bytes buffer;; buffer.clear()) {
            if (!read_up_to(file.get(), buffer, READ_BYTES))
                return system_failure("read file", name);
            if (buffer.empty())
                break;
            hash.update(buffer);
            document.size += buffer.size();
            std::this_thread::yield();
        }
    }
    document.blake3 = hex_encode(hash.finish());
    return document;
}

bool has_changed(std::filesystem::path const& path, DocumentFile const& as_read)
{
    struct stat status { };
    if (::stat(path.c_str(), &status) != 0 || !S_ISREG(status.st_mode)
        || (!as_read.was_just_written && version_of(status) == as_read.version))
        return false;
    auto const now = read_document_file(path, "");
    return now && now->blake3 != as_read.blake3;
}

} // namespace vembra::ingestor
