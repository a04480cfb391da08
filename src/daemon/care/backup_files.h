#pragma once

#include "base/result.h"
#include "base/secret_bytes.h"
#include "records/segment_payload.h"
#include "storage/vaults/archive_keys.h"

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

// The files of one backup: "memory.vbz", for a large vault "memory.3fa907c1.2.vbz" and so on, and "memory.vbzkey",
// which holds their key under a passphrase. They may have been copied, renamed or lost since.
namespace vembra::daemon::sync {

std::filesystem::path archive_file(std::filesystem::path const& first, records::BackupPart const&);
// Under whatever name the first has now; empty when it isn't in that folder.
std::filesystem::path find_archive_file(std::filesystem::path const& first, records::BackupPart const&);

// The error Locked when none of the keys is the archive's.
Result<records::VbzPayload> read_archive(std::filesystem::path const&, std::vector<SecretBytes> const& keys);

std::filesystem::path key_file(std::filesystem::path const& first);
// Those that lie beside an archive, its own first: another one's may hold the same key.
std::vector<storage::SealedArchiveKey> find_key_files(std::filesystem::path const& first);

} // namespace vembra::daemon::sync
