#include "storage/vaults/archive_keys.h"

#include "base/lists.h"
#include "base/log.h"
#include "crypto/hash.h"
#include "crypto/labels.h"
#include "records/record.h"
#include "rules/passphrase.h"
#include "storage/program/settings.h"
#include "storage/storage.h"
#include "storage/vaults/vault_keys.h"
#include "storage/vaults/wrapped_key.h"

#include <fmt/format.h>

namespace vembra::storage {

using records::field;
using records::RecordTable;

RecordTable const& SealedArchiveKey::record()
{
    using K = SealedArchiveKey;
    static RecordTable const table("SealedArchiveKey", "",
        {
            field(&K::vault_id, "vault_id"),
            field(&K::key_check, "key_check"),
            field(&K::wrapped_key, "wrapped_key"),
            field(&K::generation, "generation").or_default().or_left_out(),
            field(&K::proof, "proof").or_default().or_left_out(),
        });
    return table;
}

namespace {

// What is stored of them, in a setting.
struct ArchiveKeys {
    std::vector<std::string> taken_over; // sealed with the vault's own key, the last one first
    std::optional<SealedArchiveKey> under_passphrase;
    std::vector<std::string> files; // that the same was written to
    std::vector<std::string> of_backups; // which came with one: they seal nothing here

    static RecordTable const& record()
    {
        using K = ArchiveKeys;
        static RecordTable const table("ArchiveKeys", "",
            {
                field(&K::taken_over, "taken_over"),
                field(&K::under_passphrase, "under_passphrase"),
                field(&K::files, "files"),
                field(&K::of_backups, "of_backups").or_default(),
            });
        return table;
    }
};

constexpr std::string_view ROW = "archive_key"; // what each is bound to

// Older identifiers share the key of "personal", and so these.
VaultId owner_of_key(VaultId const& vault)
{
    return vault.is_isolated() ? vault : VaultId::personal();
}

std::string setting_of(VaultId const& vault)
{
    return "archive_keys:" + owner_of_key(vault).text();
}

Result<ArchiveKeys> load(Connection& system, VaultId const& vault)
{
    auto const stored = TRY(get_setting(system, setting_of(vault)));
    return stored ? records::deserialize<ArchiveKeys>(*stored) : ArchiveKeys();
}

template <typename Change> Result<void> change_keys(Storage& storage, VaultId const& vault, Change const& change)
{
    TRY(storage.write_system([&](Connection& system) -> Result<void> {
        ArchiveKeys keys = TRY(load(system, vault));
        change(keys);
        return set_setting(system, setting_of(vault), records::serialize(keys));
    }));
    return storage.sync_system();
}

std::string proof_of(SealedArchiveKey const& sealed, SecretBytes const& key)
{
    SecretBytes const own = crypto::derive_key(crypto::labels::SEALED_KEY_PROOF, key.view());
    return hex_encode(crypto::Blake3::keyed(own.view())
                          .update(fmt::format("{} {} ", sealed.vault_id, sealed.generation))
                          .update(records::serialize(sealed.wrapped_key))
                          .finish());
}

Result<SecretBytes> open(ColumnCipher const& cipher, std::string const& sealed)
{
    WipedText const digits(TRY(cipher.open(ROW, sealed)));
    auto key = hex_decode(digits.text());
    if (!key || key->size() != VAULT_KEY_SIZE)
        return fail(ErrorCode::Unreadable, "An archive key is damaged");
    SecretBytes opened(*key);
    wipe(*key);
    return opened;
}

void add_opened(std::vector<SecretBytes>& keys, ColumnCipher const& cipher, std::vector<std::string> const& all)
{
    for (std::string const& sealed : all) {
        if (auto key = open(cipher, sealed))
            keys.push_back(std::move(*key));
        else // the vault was erased with the key that it is sealed with
            log::warn("vembra_storage", "An archive key of vault '{}' is lost: {}", cipher.vault().text(),
                key.error().message);
    }
}

Result<std::string> sealed_form(ColumnCipher const& cipher, SecretBytes const& key)
{
    WipedText const digits(hex_encode(key.view()));
    return cipher.seal(ROW, digits.text());
}

void remove(std::vector<std::string>& all, ColumnCipher const& cipher, SecretBytes const& key)
{
    std::erase_if(all, [&](std::string const& sealed) {
        auto const known = open(cipher, sealed);
        return known && *known == key;
    });
}

} // namespace

Result<std::vector<SecretBytes>> archive_keys(Storage& storage, VaultId const& vault)
{
    ColumnCipher const cipher = TRY(storage.cipher(owner_of_key(vault)));
    ArchiveKeys const stored = TRY(storage.read_system([&](Connection& system) { return load(system, vault); }));
    std::vector<SecretBytes> keys = storage.keys().shared_with_members(vault);
    add_opened(keys, cipher, stored.taken_over);
    keys.push_back(cipher.key().copy());
    return keys;
}

Result<std::vector<SecretBytes>> keys_for_backups(Storage& storage, VaultId const& vault)
{
    std::vector<SecretBytes> keys = TRY(archive_keys(storage, vault));
    ColumnCipher const cipher = TRY(storage.cipher(owner_of_key(vault)));
    add_opened(
        keys, cipher, TRY(storage.read_system([&](Connection& system) { return load(system, vault); })).of_backups);
    return keys;
}

Result<void> keep_key_of_backup(Storage& storage, VaultId const& vault, SecretBytes const& key)
{
    ColumnCipher const cipher = TRY(storage.cipher(owner_of_key(vault)));
    std::string own_form = TRY(sealed_form(cipher, key));
    return change_keys(storage, vault, [&](ArchiveKeys& keys) {
        remove(keys.of_backups, cipher, key);
        keys.of_backups.push_back(std::move(own_form));
    });
}

Result<std::optional<SealedArchiveKey>> sealed_archive_key(Storage& storage, VaultId const& vault)
{
    std::string const check = check_of_key(TRY(archive_keys(storage, vault)).front());
    auto sealed = TRY(storage.read_system([&](Connection& system) { return load(system, vault); })).under_passphrase;
    return sealed && sealed->key_check == check ? std::move(sealed) : std::nullopt;
}

Result<void> put_archive_key_under_passphrase(Storage& storage, VaultId const& vault, std::string_view passphrase)
{
    VaultId const owner = owner_of_key(vault);
    if (!TRY(storage.keys().has_own_key(owner)))
        return fail(ErrorCode::Invalid,
            fmt::format("The key of vault '{}' belongs to its organisation, which gives it to all its computers",
                vault.text()));
    TRY(rules::check_passphrase(passphrase));
    SecretBytes const key = std::move(TRY(archive_keys(storage, vault)).front());
    SealedArchiveKey sealed {owner.text(), check_of_key(key), TRY(wrap_key(owner, key, passphrase))};
    return change_keys(storage, vault, [&](ArchiveKeys& keys) {
        uint64_t const last = keys.under_passphrase ? keys.under_passphrase->generation : 0;
        sealed.generation = std::max(last + 1, uint64_t(storage.clock().now_ms()));
        sealed.proof = proof_of(sealed, key);
        keys.under_passphrase = std::move(sealed);
    });
}

bool is_later(SealedArchiveKey const& sealed, SealedArchiveKey const& than, SecretBytes const& key)
{
    auto const generation = [&](SealedArchiveKey const& one) {
        return !one.proof.empty() && one.proof == proof_of(one, key) ? one.generation : 0;
    };
    return sealed.key_check == than.key_check && generation(sealed) > generation(than);
}

Result<void> take_over_passphrase(Storage& storage, VaultId const& vault, SealedArchiveKey const& sealed)
{
    SecretBytes const key = std::move(TRY(archive_keys(storage, vault)).front());
    auto const known = TRY(sealed_archive_key(storage, vault));
    if (!known || !is_later(sealed, *known, key))
        return {};
    return change_keys(storage, vault, [&](ArchiveKeys& keys) { keys.under_passphrase = sealed; });
}

Result<SecretBytes> open_archive_key(SealedArchiveKey const& sealed, std::string_view passphrase)
{
    return unwrap_key(VaultId(sealed.vault_id), sealed.wrapped_key, passphrase);
}

Result<void> take_over_archive_key(
    Storage& storage, VaultId const& vault, SealedArchiveKey sealed, SecretBytes const& key)
{
    ColumnCipher const cipher = TRY(storage.cipher(owner_of_key(vault)));
    std::string own_form = TRY(sealed_form(cipher, key));
    return change_keys(storage, vault, [&](ArchiveKeys& keys) {
        remove(keys.taken_over, cipher, key);
        keys.taken_over.insert(keys.taken_over.begin(), std::move(own_form));
        if (!keys.under_passphrase || !is_later(*keys.under_passphrase, sealed, key))
            keys.under_passphrase = std::move(sealed);
    });
}

Result<void> note_sealed_key_file(Storage& storage, VaultId const& vault, std::filesystem::path const& file)
{
    return change_keys(storage, vault, [&](ArchiveKeys& keys) { add_new(keys.files, file.string()); });
}

Result<std::vector<std::string>> forget_archive_keys(Connection& system, VaultId const& vault)
{
    auto keys = load(system, vault);
    TRY(system.run("DELETE FROM daemon_kv_settings WHERE setting_key = ?1", setting_of(vault)));
    return keys ? std::move(keys->files) : std::vector<std::string>();
}

} // namespace vembra::storage
