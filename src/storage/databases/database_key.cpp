#include "storage/databases/database_key.h"

#include "platform/files.h"
#include "platform/secret_protector.h"
#include "storage/databases/vault_files.h"

#include <array>
#include <fmt/format.h>
#include <fstream>

namespace vembra::storage {

static constexpr size_t KEY_SIZE = 32;

// A database of a version that didn't encrypt yet is about to be converted, and gets its first key now.
static bool is_plaintext(std::filesystem::path const& database)
{
    static constexpr std::string_view HEADER("SQLite format 3\0", 16);
    std::array<char, HEADER.size()> start {};
    std::ifstream(database, std::ios::binary).read(start.data(), start.size());
    return std::string_view(start.data(), start.size()) == HEADER;
}

Result<SecretBytes> load_or_protect_sqlcipher_key(
    std::filesystem::path const& database, platform::SecretProtector& protector)
{
    std::filesystem::path const key_file = database_key_file_path(database);
    auto const stored = platform::read_file(key_file);
    if (!stored)
        return fail(stored.error().prefixed("Storage I/O error: "));
    if (*stored && !(*stored)->empty()) {
        auto key = protector.unprotect(**stored);
        if (!key)
            return fail(key.error().prefixed(
                fmt::format("Failed to unprotect SQLCipher database key at {}: ", key_file.string())));
        if (key->size() == KEY_SIZE)
            return key;
    }

    if (has_content(database) && !is_plaintext(database))
        return fail(ErrorCode::Unreadable,
            fmt::format("The key file {} is missing or damaged, and nothing else opens {}.", key_file.string(),
                database.string()));
    SecretBytes key = SecretBytes::random(KEY_SIZE);
    auto const blob = protector.protect(key.view());
    if (!blob)
        return fail(blob.error().prefixed("Failed to protect SQLCipher database key via HardwareKeychain: "));
    if (auto written = platform::replace_file(key_file, *blob); !written)
        return fail(written.error().prefixed("Storage I/O error: "));
    return key;
}

} // namespace vembra::storage
