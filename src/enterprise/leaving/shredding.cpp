#include "enterprise/leaving/shredding.h"

#include "base/lists.h"
#include "base/log.h"
#include "base/text.h"
#include "base/time.h"
#include "crypto/hash.h"
#include "enterprise/leaving/vault_erasure.h"
#include "platform/files.h"
#include "records/auth_account.h"
#include "records/record.h"
#include "storage/databases/care.h"
#include "storage/databases/record_rows.h"
#include "storage/program/enterprise_state.h"
#include "storage/program/lease_state.h"
#include "storage/program/legal_holds.h"
#include "storage/storage.h"
#include "storage/vaults/archive_keys.h"
#include "storage/vaults/isolated_vaults.h"
#include "storage/vaults/organisation_leases.h"
#include "storage/vaults/vault_keys.h"
#include "vector/index_cache.h"

#include <algorithm>
#include <fmt/format.h>

namespace vembra::enterprise {

using protocol::ShredMode;
using protocol::ShredReceipt;
using storage::Connection;
using storage::RemoteShred;

Shredding::Shredding(ShredContext const& context, protocol::RemoteShredCommand const& command)
    : m_context(context)
    , m_storage(context.storage)
    , m_command(command)
    , m_tenant(text::trim(command.tenant_id))
    , m_organisation("org:" + m_tenant)
{
}

Result<void> Shredding::check()
{
    TRY(check_signature());
    return m_storage.read_system([&](Connection& system) -> Result<void> {
        TRY(check_target(system));
        TRY(check_repetition(system));
        TRY(check_user(system));
        return find_vaults(system);
    });
}

Result<void> Shredding::check_signature() const
{
    Result<void> verified = fail(ErrorCode::Invalid, "No trusted authority verifying keys provided for SHRED");
    for (std::string const& key : m_context.authority_keys) {
        verified = m_command.verify(key);
        if (verified)
            return {};
    }
    if (m_command.mode.kind == ShredMode::Kind::EmergencyOverrideSkipFlush)
        return fail(ErrorCode::Invalid, "EmergencyOverrideSkipFlush Control Plane signature invalid");
    return verified;
}

Result<void> Shredding::check_target(Connection& system) const
{
    auto const access = TRY(storage::find_tenant_access(system, m_tenant));
    if (m_tenant.empty() || !access)
        return fail(ErrorCode::Invalid, "RemoteShredCommand is of an organisation that this device doesn't belong to");
    if (text::trim(m_command.command_id).empty())
        return fail(ErrorCode::Invalid, "RemoteShredCommand has no identifier");
    std::optional<std::string> const& target = m_command.target_device_id;
    if (target && *target != m_context.device_id && target != access->registered_device_uuid)
        return fail(ErrorCode::Invalid, "RemoteShredCommand is for another device");
    return {};
}

// An order that names no device is for all those of a member. A device learns whose it is when somebody signs in at the
// organisation; until then only that knows, and hands its orders to whom they are for.
Result<void> Shredding::check_user(Connection& system) const
{
    std::string_view const user = text::trim(m_command.target_user_id);
    auto const access = TRY(storage::find_tenant_access(system, m_tenant));
    bool const has_accepted = m_known || (access && access->pending_shred_command_id == m_command.command_id);
    if (m_command.target_device_id || user.empty() || has_accepted)
        return {};
    auto const members = TRY(storage::load<records::AuthAccount>(system, nullptr, "WHERE tenant_id = ?1", m_tenant));
    auto const is_user = [&](records::AuthAccount const& member) {
        return text::equals_ignoring_ascii_case(member.email, user)
            || member.account_id.ends_with(":" + std::string(user)); // what the sign-in page's owner calls them
    };
    if (!members.empty() && std::ranges::none_of(members, is_user))
        return fail(ErrorCode::Invalid, "RemoteShredCommand is for another user");
    return {};
}

Result<void> Shredding::check_repetition(Connection& system)
{
    m_known = TRY(storage::find_remote_shred(system, m_tenant, m_command.command_id));
    if (m_known && m_known->scope_json != records::serialize(m_command.scope))
        return fail(ErrorCode::Invalid, "RemoteShredCommand has the identifier of another one");
    if (m_known && m_known->receipt_json) {
        m_earlier_receipt = TRY(records::deserialize<ShredReceipt>(*m_known->receipt_json));
        return {};
    }
    // The organisation took the device in again after it had erased everything here, so this one is overtaken.
    auto const erased = TRY(storage::last_complete_shred(system, m_tenant));
    auto const access = TRY(storage::find_tenant_access(system, m_tenant));
    if (!m_known && erased && m_command.issued_at_unix <= *erased && access && access->is_open())
        return fail(ErrorCode::Invalid, "RemoteShredCommand is older than one that was carried out");
    return {};
}

// A space's identifier comes from outside. However it is written, it must not lead to the file of somebody else's
// vault.
Result<void> Shredding::find_vaults(Connection& system)
{
    if (m_command.scope.spaces) {
        for (std::string const& listed : *m_command.scope.spaces) {
            std::string_view id = text::trim(listed);
            id.remove_prefix(id.starts_with("space:") ? 6 : 0);
            if (text::trim(id).empty())
                return fail(ErrorCode::Invalid, "RemoteShredCommand lists a space without an identifier");
            m_vaults.emplace_back("space:" + std::string(id));
        }
    } else {
        m_vaults = TRY(storage::list_spaces_of_tenant(system, m_tenant));
        m_vaults.insert(m_vaults.begin(), m_organisation);
    }
    for (VaultId const& other : TRY(storage::list_vaults_of_others(system, m_tenant))) {
        for (VaultId const& vault : m_vaults) {
            if (share_files(vault, other))
                return fail(ErrorCode::Invalid,
                    fmt::format("RemoteShredCommand would erase vault '{}' of another organisation", other.text()));
        }
    }
    return {};
}

Result<void> Shredding::refuse_under_hold() const
{
    return m_storage.read_system([&](Connection& system) -> Result<void> {
        std::vector<std::string> const held = TRY(storage::list_held_vaults(system));
        auto const is_held = [&](VaultId const& vault) { return is_one_of(vault.text(), held); };
        if (is_held(m_organisation) || std::ranges::any_of(m_vaults, is_held))
            return fail(ErrorCode::Invalid,
                "LEGAL_HOLD_ACTIVE: Refusing un-overridden ImmediateShred while local Legal Hold is active");
        return {};
    });
}

Result<void> Shredding::close_organisation(Connection& system) const
{
    return storage::quiesce_tenant_for_shred(
        system, m_tenant, m_command.command_id, records::serialize(m_command), !m_command.scope.spaces);
}

Result<void> Shredding::quiesce()
{
    int64_t const now = m_storage.clock().now_ms() / SECOND_MS;
    std::vector<VaultId> vaults {m_organisation};
    TRY(m_storage.write_system([&](Connection& system) -> Result<void> {
        TRY(close_organisation(system));
        for (VaultId& space : TRY(storage::list_spaces_of_tenant(system, m_tenant)))
            vaults.push_back(std::move(space));
        for (VaultId const& vault : vaults)
            TRY(storage::place_shred_legal_hold(system, m_command.command_id, vault, now));
        return {};
    }));
    // Nobody gets at the vaults from here on. They stay open: one that is kept in memory only would be lost.
    for (VaultId const& vault : vaults)
        m_storage.vector_indexes().invalidate_vault_indexes(vault);
    return {};
}

Result<ShredReceipt> Shredding::run()
{
    TRY(m_storage.write_system([&](Connection& system) { return begin(system); }));
    TRY(m_storage.sync_system());
    for (VaultId const& vault : m_vaults)
        TRY(erase_vault_files(m_storage, vault));
    TRY(erase_keys_of_spaces());

    ShredReceipt const receipt = signed_receipt();
    TRY(m_storage.write_system([&](Connection& system) { return finish(system, receipt); }));
    TRY(m_storage.sync_system());
    if (auto* const leases = m_storage.isolated_vaults().leases(); leases && !m_command.scope.spaces)
        leases->forget_tenant(m_tenant);
    // Deleted keys may stand in unused parts of the file. Without the vaults they open nothing.
    if (auto const compacted = m_storage.compact_system(); !compacted)
        log::warn("vembra_enterprise", "The system database keeps its size: {}", compacted.error().message);
    storage::erase_from_system_copies(m_storage);
    return receipt;
}

// Where the organisation keeps its own vault here, it keeps the key of that, too.
Result<void> Shredding::erase_keys_of_spaces()
{
    storage::OrganisationLeases* const leases = m_storage.isolated_vaults().leases();
    if (!leases || !m_command.scope.spaces)
        return {};
    std::vector<std::string> spaces;
    for (VaultId const& vault : m_vaults)
        spaces.emplace_back(vault.body());
    return leases->erase_space_keys(m_storage, m_tenant, spaces);
}

Result<void> Shredding::begin(Connection& system)
{
    TRY(close_organisation(system));
    RemoteShred shred = m_known.value_or(RemoteShred {
        .tenant_id = m_tenant,
        .command_id = m_command.command_id,
        .issued_at_unix = m_command.issued_at_unix,
        .scope_json = records::serialize(m_command.scope),
        .is_of_everything = !m_command.scope.spaces,
    });
    for (VaultId const& vault : m_vaults) {
        for (std::string& file : TRY(list_vault_files(m_storage, vault)))
            add_new(shred.found_files, std::move(file));
    }
    TRY(storage::save_remote_shred(system, shred));
    m_known = std::move(shred);
    return {};
}

ShredReceipt Shredding::signed_receipt() const
{
    auto const personal = m_storage.read(
        VaultId::personal(), [](Connection& db) { return db.one<int64_t>("SELECT COUNT(*) FROM sqlite_master"); });
    ShredReceipt receipt {
        .command_id = m_command.command_id,
        .tenant_id = m_command.tenant_id,
        .target_user_id = m_command.target_user_id,
        .device_id = m_context.device_id,
        .wiped_files_count = m_known->found_files.size(),
        .personal_vault_intact = personal.has_value(),
        .completed_at_unix = m_storage.clock().now_ms() / SECOND_MS,
        .device_pubkey_hex = hex_encode(m_context.device_key.public_key()),
    };
    for (VaultId const& vault : m_vaults)
        receipt.wiped_vault_ids.push_back(vault.text());
    receipt.receipt_blake3_hex = crypto::blake3_hex(bytes_of(receipt.signing_payload()));
    receipt.ed25519_sig_hex = hex_encode(m_context.device_key.sign(bytes_of(receipt.signing_payload())));
    return receipt;
}

Result<void> Shredding::finish(Connection& system, ShredReceipt const& receipt)
{
    std::vector<VaultId> const others = TRY(storage::list_vaults_of_others(system, m_tenant));
    if (m_command.mode.kind != ShredMode::Kind::ImmediateShred) {
        for (std::string const& held : TRY(storage::list_held_vaults(system))) {
            VaultId const vault(held);
            if (vault == m_organisation || (vault.is_space() && !is_one_of(vault, others)))
                TRY(storage::release_shred_legal_hold(system, m_command.command_id, vault));
        }
    }
    for (VaultId const& vault : m_vaults) {
        if (vault.is_space())
            TRY(system.run("DELETE FROM local_team_spaces WHERE space_id = ?1", vault.body()));
        TRY(storage::VaultKeys::erase_stored(system, vault));
        for (std::string const& file : TRY(storage::forget_archive_keys(system, vault)))
            platform::secure_delete_file(file);
    }
    if (!m_command.scope.spaces) {
        TRY(storage::erase_leases(system, m_tenant));
        TRY(storage::end_policy(system, m_tenant));
    }
    TRY(storage::clear_pending_shred(system, m_tenant));
    m_known->receipt_json = records::serialize(receipt);
    return storage::save_remote_shred(system, *m_known);
}

} // namespace vembra::enterprise
