#pragma once

#include <string_view>

// Fixed texts that stored data depends on. Changing one makes what people have stored unreadable or unverifiable, so
// they stand together here and never change.
namespace vembra::crypto::labels {

inline constexpr std::string_view AUDIT_CHAIN = "vembra.compliance.audit.keyed.v1";
inline constexpr std::string_view UNKEYED_AUDIT_CHAIN = "vembra.compliance.audit.v1"; // chains of earlier versions

// The column's own label stands after it, so that equal texts in two columns can't be told to be equal.
inline constexpr std::string_view LOOKUP = "vembra.lookup.hmac.v1";
inline constexpr std::string_view LOOKUP_ENTITY_NAME = "kg.canonical_name";
inline constexpr std::string_view LOOKUP_FACT_SUBJECT = "sf.subject";
inline constexpr std::string_view LOOKUP_FACT_PREDICATE = "sf.predicate";
inline constexpr std::string_view LOOKUP_PLAYBOOK_TRIGGER = "pm.trigger";

inline constexpr std::string_view ISOLATED_DATABASE_KEY = "vembra.isolated.vaults.database.v1"; // from a vault key
inline constexpr std::string_view SPACE_DATABASE_KEY = "vembra.spaces.database.v1"; // from a space key
inline constexpr std::string_view VAULT_KEY_CHECK = "vembra.vault.key.check.v1"; // tells a vault's key from others

inline constexpr std::string_view SEALED_KEY_PROOF = "vembra.sealed.key.proof.v1"; // from a vault's archive key
inline constexpr std::string_view COMPUTER_NAME = "vembra.sync.computer.name.v1"; // from a vault's archive key
inline constexpr std::string_view NAME_IN_SPACE = "vembra.space.item.name.v1"; // the same, for what a team is given

// What an organisation signs beside its orders to erase: that they need no archive, and that the archive arrived.
inline constexpr std::string_view ADMIN_APPROVES_SHRED = "vembra.shred.admin.approve.v1:";
inline constexpr std::string_view ARCHIVE_ARRIVED = "vembra.worm.v1:";

// Before the text whose digest tells whether it has already been embedded.
inline constexpr std::string_view EMBEDDED_TEXT = "vembra.embed.text.v1|";
// Before the identifier of something deleted whose name nobody keeps.
inline constexpr std::string_view DELETED_IDENTIFIER = "vembra.deleted.identifier.v1|";
// Before the vault, start and first session that a focus block's identifier is made of.
inline constexpr std::string_view FOCUS_BLOCK = "vembra.focus_block.v1|";
// Before the vault and the vector length that an index snapshot belongs to.
inline constexpr std::string_view INDEX_SNAPSHOT = "vembra.hnsw.snapshot.v1|";
inline constexpr std::string_view EMAIL_CHALLENGE = "vembra.auth.magic.link.mac.v1"; // of codes sent by e-mail
inline constexpr std::string_view PROTECTED_SECRET_KEY = "vembra.protected.secret.v1"; // from the user's master key

inline constexpr std::string_view TPM_SEALED_SECRET =
    "vembra.tpm.sealed.1"; // behind a key that the machine's TPM wraps

// What organisations' control planes seal to a device says with these what it is.
inline constexpr std::string_view ORGANISATION_LEASE = "vembra-org-db-key-lease-v1";
inline constexpr std::string_view SPACE_LEASE = "vembra-space-dek-lease-v1";

// How the install entropy is filed in the user's key ring, and what stood in its place before there was one.
inline constexpr std::string_view SECRET_APPLICATION = "app.vembra.desktop";
inline constexpr std::string_view SECRET_MASTER_KEY = "master_key";
inline constexpr std::string_view SECRET_INSTALL_ENTROPY = "qorvel_seed_tag_hx_k7_w2";
inline constexpr std::string_view LEGACY_ENTROPY = "Qorlixe.HarbenCrateBox.TQWZ.k7";

} // namespace vembra::crypto::labels
