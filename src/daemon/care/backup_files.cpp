#include "daemon/care/backup_files.h"

#include "base/log.h"
#include "platform/files.h"
#include "protocol/vbz.h"
#include "records/record.h"

#include <algorithm>
#include <fmt/format.h>

namespace fs = std::filesystem;

namespace vembra::daemon::sync {

static std::string ending(records::BackupPart const& part)
{
    return fmt::format(".{}.{}", part.backup_id, part.number);
}

fs::path archive_file(fs::path const& first, records::BackupPart const& part)
{
    return fs::path(first).replace_extension(ending(part) + first.extension().string());
}

template <typename Wanted> static std::vector<fs::path> files_beside(fs::path const& file, Wanted const& is_wanted)
{
    std::vector<fs::path> found;
    std::error_code ignored; // a folder that can't be read has nothing to offer
    for (fs::directory_entry const& entry :
        fs::directory_iterator(file.has_parent_path() ? file.parent_path() : ".", ignored))
        if (is_wanted(entry.path()))
            found.push_back(entry.path());
    std::ranges::sort(found);
    return found;
}

fs::path find_archive_file(fs::path const& first, records::BackupPart const& part)
{
    auto const found = files_beside(first, [&](fs::path const& file) {
        return file.stem().string().ends_with(ending(part)) || file.string().ends_with(ending(part));
    });
    return found.empty() ? fs::path() : found.front();
}

Result<records::VbzPayload> read_archive(fs::path const& path, std::vector<SecretBytes> const& keys)
{
    auto const content = platform::read_file(path);
    if (!content)
        return fail(content.error().prefixed(fmt::format("Failed to read backup file {}: ", path.string())));
    if (!*content)
        return fail(ErrorCode::NotFound, fmt::format("Backup file does not exist: {}", path.string()));
    Result<records::VbzPayload> payload = fail(ErrorCode::Locked, "There is no key to try");
    for (SecretBytes const& key : keys) {
        payload = protocol::vbz::decode_bundle(**content, key);
        if (payload || payload.error().code != ErrorCode::Locked)
            break;
    }
    return payload;
}

fs::path key_file(fs::path const& first)
{
    return fs::path(first).replace_extension(".vbzkey");
}

std::vector<storage::SealedArchiveKey> find_key_files(fs::path const& first)
{
    fs::path const own = key_file(first);
    auto files = files_beside(first, [&](fs::path const& file) { return file.extension() == own.extension(); });
    std::ranges::stable_partition(files, [&](fs::path const& file) { return file.filename() == own.filename(); });
    std::vector<storage::SealedArchiveKey> found;
    for (fs::path const& file : files) {
        auto const content = platform::read_file(file);
        auto sealed = content && *content ? records::deserialize<storage::SealedArchiveKey>(text_of(**content))
                                          : fail(ErrorCode::Unreadable, "it can't be read");
        if (sealed)
            found.push_back(std::move(*sealed));
        else
            log::warn("vembra_backup", "{} holds no key: {}", file.string(), sealed.error().message);
    }
    return found;
}

} // namespace vembra::daemon::sync
