#include "llm/local/runner_archive.h"

#include "base/text.h"
#include "llm/local/runner.h"
#include "platform/files.h"

#include <archive.h>
#include <archive_entry.h>
#include <array>
#include <fmt/format.h>
#include <memory>

namespace fs = std::filesystem;

namespace vembra::llm {

bool is_shared_library_name(std::string_view name)
{
    std::string const lowered = text::ascii_lower(name);
    return text::ends_with_any(lowered, {".dll", ".dylib", ".so"}) || text::contains(lowered, ".so.");
}

namespace {
using Archive = std::unique_ptr<archive, decltype([](archive* a) { archive_read_free(a); })>;

Failure failure(archive* source, fs::path const& path)
{
    char const* const cause = archive_error_string(source);
    return fail(ErrorCode::Unreadable,
        fmt::format("The archive {} can't be unpacked: {}", path.string(), cause ? cause : "it is damaged"));
}

// Only names count, so nothing can be written outside the folder.
std::string payload_name(archive_entry* entry)
{
    char const* const path = archive_entry_pathname(entry);
    std::string name(text::file_name(path ? path : ""));
    if (name == "data") // what a bare compressed file is called
        return std::string(RUNNER_NAME);
    return name == RUNNER_NAME || is_shared_library_name(name) ? name : "";
}

Result<void> write_entry(archive* source, fs::path const& archive_path, fs::path const& target)
{
    auto file = TRY(platform::FileReplacement::start(target));
    std::array<uint8_t, 64 * 1024> piece;
    la_ssize_t size = 0;
    while ((size = archive_read_data(source, piece.data(), piece.size())) > 0)
        TRY(file.write({piece.data(), size_t(size)}));
    if (size < 0)
        return failure(source, archive_path);
    TRY(file.commit());
    fs::permissions(target, fs::perms::owner_all);
    return {};
}
} // namespace

Result<void> unpack_runner(fs::path const& path, fs::path const& folder)
{
    constexpr size_t PIECE = 64 * 1024;
    Archive const source(archive_read_new());
    archive_read_support_filter_gzip(source.get());
    archive_read_support_filter_zstd(source.get());
    archive_read_support_format_tar(source.get());
    archive_read_support_format_zip(source.get());
    if (path.extension() == ".zst")
        archive_read_support_format_raw(source.get());
    if (archive_read_open_filename(source.get(), path.c_str(), PIECE) != ARCHIVE_OK)
        return failure(source.get(), path);
    archive_entry* entry = nullptr;
    int state = ARCHIVE_OK;
    while ((state = archive_read_next_header(source.get(), &entry)) == ARCHIVE_OK) {
        std::string const name = payload_name(entry);
        if (name.empty())
            continue;
        // Libraries are known under several names: "libllama.so.0" is "libllama.so.0.9".
        if (char const* const same_as = archive_entry_symlink(entry)) {
            std::error_code error;
            if (text::file_name(same_as) == same_as && is_shared_library_name(same_as))
                fs::create_symlink(same_as, folder / name, error);
            continue;
        }
        if (archive_entry_filetype(entry) == AE_IFREG)
            TRY(write_entry(source.get(), path, folder / name));
    }
    return state == ARCHIVE_EOF ? Result<void>() : failure(source.get(), path);
}

} // namespace vembra::llm
