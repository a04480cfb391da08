#pragma once

#include "base/result.h"
#include "base/secret_bytes.h"
#include "records/vault_id.h"
#include "records/vault_profile.h"

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// What a vault's archives are sealed with: its backups, and what it sends to the user's other computers. A computer's
// rows lie under a key that no other has; its archives shall open elsewhere too. So they have a key of their own, which
// is the vault's until the user joins another computer and takes over its key. Beside them lies a small file that holds
// it under a passphrase. Archives of a team space open for its members: the organisation gives them a key for that.
namespace vembra::storage {

class Connection;
class Storage;

// That small file, as JSON.
struct SealedArchiveKey {
    std::string vault_id;
    std::string key_check; // whoever has the key knows by this that it is the same
    records::KeyWrappingResult wrapped_key;
    // Grows whenever another passphrase is chosen. Only who has the key can prove it. Earlier versions have neither.
    uint64_t generation = 0;
    std::string proof;

    static records::RecordTable const& record();
};

// The one that seals comes first. The others still open what they have sealed.
Result<std::vector<SecretBytes>> archive_keys(Storage&, VaultId const&);

// The same, and those that came with backups of other computers. Whoever made such a backup knows its key, so that one
// opens it and seals nothing.
Result<std::vector<SecretBytes>> keys_for_backups(Storage&, VaultId const&);
Result<void> keep_key_of_backup(Storage&, VaultId const&, SecretBytes const&);

// What to lay beside an archive that is sealed now; nothing until a passphrase was chosen.
Result<std::optional<SealedArchiveKey>> sealed_archive_key(Storage&, VaultId const&);
Result<void> put_archive_key_under_passphrase(Storage&, VaultId const&, std::string_view passphrase);

// Whether its passphrase for `key` was chosen after the other one's.
bool is_later(SealedArchiveKey const&, SealedArchiveKey const& than, SecretBytes const& key);
// Another computer's, if it is later for the key that seals here.
Result<void> take_over_passphrase(Storage&, VaultId const&, SealedArchiveKey const&);

// From now on the vault's archives are sealed with this key, which another computer has too. `sealed` is the file that
// it came in.
Result<SecretBytes> open_archive_key(SealedArchiveKey const& sealed, std::string_view passphrase);
Result<void> take_over_archive_key(Storage&, VaultId const&, SealedArchiveKey sealed, SecretBytes const& key);

// A vault that is erased with its key takes these along, and those that still lie beside its archives here.
Result<void> note_sealed_key_file(Storage&, VaultId const&, std::filesystem::path const&);
Result<std::vector<std::string>> forget_archive_keys(Connection& system, VaultId const&); // gives the noted files

} // namespace vembra::storage
