#include "ingestor/document_file.h"

#include "crypto/hash.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <fmt/format.h>
#include <memory>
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

Result<DocumentFile> read_document_file(std::filesystem::path const& path, std::string_view name)
{
    std::unique_ptr<std::FILE, decltype([](std::FILE* file) { std::fclose(file); })> const file(
        std::fopen(path.c_str(), "rbe"));
    if (!file)
        return system_failure("open file", name);
    std::setvbuf(file.get(), nullptr, _IONBF, 0);
    std::error_code error;
    uint64_t const expected = std::filesystem::file_size(path, error);
    if (error)
        return fail(ErrorCode::Io, fmt::format("Failed to inspect metadata {}: {}", name, error.message()));

    // One byte more than expected shows that the file ends there. Some files of the system tell no size at all.
    DocumentFile document;
    size_t const likely = std::clamp<uint64_t>(expected + 1, SMALLEST_READ_BYTES, LARGE_FILE_BYTES + 1);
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

} // namespace vembra::ingestor
