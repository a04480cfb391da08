#include "storage/program/audit_log.h"

#include "base/lists.h"
#include "base/log.h"
#include "base/named_in.h"
#include "base/pattern.h"
#include "base/text.h"
#include "base/time.h"
#include "crypto/hash.h"
#include "crypto/labels.h"
#include "records/record.h"
#include "storage/databases/schema.h"
#include "storage/storage.h"

#include <fmt/format.h>
#include <set>

namespace vembra::storage {

static std::string const NO_HASH(64, '0'); // before a chain's first entry

records::RecordTable const& AuditEntry::record()
{
    using This = AuditEntry;
    static records::RecordTable const table("AuditLogEntry", "",
        {
            records::field(&This::seq, "seq"),
            records::field(&This::timestamp_ms, "timestamp_ms"),
            records::field(&This::vault_id, "vault_id"),
            records::field(&This::event_type, "event_type"),
            records::field(&This::summary, "summary"),
            records::field(&This::prev_hash, "prev_hash"),
            records::field(&This::entry_hash, "entry_hash"),
        });
    return table;
}

Result<AuditEntry> append_audit_event(
    Storage& storage, VaultId const& vault, std::string_view event_type, std::string_view summary)
{
    SecretBytes const key = TRY(storage.audit_key(vault));
    int64_t const now = now_ms();
    return storage.write(
        vault, [&](Connection& db) { return append_audit_entry(db, key, vault, event_type, summary, now); });
}

void note_audit_event(Storage& storage, VaultId const& vault, std::string_view event_type, std::string_view summary)
{
    if (auto const noted = append_audit_event(storage, vault, event_type, summary); !noted)
        log::warn("vembra_storage", "{} is missing from the audit log: {}", event_type, noted.error().message);
}

Result<AuditEntry> append_audit_entry(Connection& db, SecretBytes const& key, VaultId const& vault,
    std::string_view event_type, std::string_view summary, int64_t now_ms)
{
    // The last entry must still be the last one when the next is written, also for the other program.
    Transaction transaction = TRY(db.transaction());
    AuditEntry entry {1, now_ms, vault.text(), std::string(event_type), std::string(summary), NO_HASH, {}};
    TRY(db.each(
        "SELECT seq, entry_hash FROM compliance_audit_log WHERE vault_id = ?1 ORDER BY seq DESC LIMIT 1",
        [&](Row const& last) {
            entry.seq = last.integer(0) + 1;
            entry.prev_hash = last.text(1);
        },
        vault.text()));
    entry.entry_hash = compute_audit_entry_hash(key, entry);
    TRY(db.run(
        "INSERT INTO compliance_audit_log (seq, timestamp_ms, vault_id, event_type, summary, prev_hash, entry_hash) "
        "VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7)",
        entry.seq, entry.timestamp_ms, entry.vault_id, entry.event_type, entry.summary, entry.prev_hash,
        entry.entry_hash));
    TRY(transaction.commit());
    return entry;
}

Result<void> ensure_vault_audit_genesis(Storage& storage, VaultId const& vault)
{
    SecretBytes const key = TRY(storage.audit_key(vault));
    return storage.write(vault, [&](Connection& db) -> Result<void> {
        if (TRY(db.one<int64_t>("SELECT COUNT(*) FROM compliance_audit_log WHERE vault_id = ?1", vault.text())) > 0)
            return {};
        TRY(append_audit_entry(db, key, vault, "VAULT_INITIALIZED",
            fmt::format("Initialized Schema v{} Peravinth Vault '{}' with 256-bit ChaCha20-Poly1305 DEK and keyed "
                        "BLAKE3 audit chain",
                SCHEMA_VERSION, vault.text()),
            now_ms()));
        return {};
    });
}

static Result<std::vector<AuditEntry>> read_entries(
    Connection& db, VaultId const& vault, std::string_view order, int64_t limit)
{
    std::vector<AuditEntry> entries;
    TRY(db.each(
        "SELECT seq, timestamp_ms, vault_id, event_type, summary, prev_hash, entry_hash FROM compliance_audit_log "
        "WHERE vault_id = ?1 ORDER BY seq "
            + std::string(order) + " LIMIT ?2",
        [&](Row const& row) {
            auto const text = [&](int column) { return row.get<std::string>(column); };
            entries.push_back({row.integer(0), row.integer(1), text(2), text(3), text(4), text(5), text(6)});
        },
        vault.text(), limit));
    return entries;
}

Result<std::vector<AuditEntry>> read_audit_chain(Connection& db, VaultId const& vault)
{
    return read_entries(db, vault, "ASC", -1);
}

Result<std::vector<AuditEntry>> list_audit_log(Connection& db, VaultId const& vault, size_t limit)
{
    return read_entries(db, vault, "DESC", std::min<int64_t>(int64_t(limit), 200));
}

template <typename Hash>
static AuditChainVerification verify_chain(std::vector<AuditEntry> const& chain, Hash const& hash_of)
{
    AuditChainVerification result {.head_hash = NO_HASH, .verified_at_ms = now_ms()};
    for (AuditEntry const& entry : chain) {
        int64_t const expected_seq = int64_t(result.checked_entries) + 1;
        if (entry.seq != expected_seq || entry.prev_hash != result.head_hash || entry.entry_hash != hash_of(entry)) {
            result.valid = false;
            result.broken_at_seq = entry.seq;
            break;
        }
        result.head_hash = entry.entry_hash;
        ++result.checked_entries;
    }
    return result;
}

AuditChainVerification verify_audit_chain(SecretBytes const& key, std::vector<AuditEntry> const& chain)
{
    return verify_chain(chain, [&](AuditEntry const& entry) { return compute_audit_entry_hash(key, entry); });
}

records::RecordTable const& AuditChainVerification::record()
{
    using This = AuditChainVerification;
    static records::RecordTable const table("AuditChainVerification", "",
        {
            records::field(&This::valid, "valid"),
            records::field(&This::checked_entries, "checked_entries"),
            records::field(&This::head_hash, "head_hash"),
            records::field(&This::broken_at_seq, "broken_at_seq"),
            records::field(&This::verified_at_ms, "verified_at_ms"),
        });
    return table;
}

// Numbers stand as eight bytes, the lowest first; texts have their length before them, so that none can run into the
// next. The label and the hash before have a fixed length.
static void add(crypto::Blake3& hasher, uint64_t number)
{
    uint8_t bytes[8];
    for (uint8_t& byte : bytes) {
        byte = uint8_t(number);
        number >>= 8;
    }
    hasher.update("|").update(ByteView(bytes));
}

static void add(crypto::Blake3& hasher, std::string_view text)
{
    add(hasher, uint64_t(text.size()));
    hasher.update(text);
}

static std::string hash_audit_entry(crypto::Blake3 hasher, std::string_view label, AuditEntry const& entry)
{
    hasher.update(label).update("|").update(entry.prev_hash);
    add(hasher, uint64_t(entry.seq));
    add(hasher, uint64_t(entry.timestamp_ms));
    add(hasher, entry.vault_id);
    add(hasher, entry.event_type);
    add(hasher, entry.summary);
    return hex_encode(hasher.finish());
}

std::string compute_audit_entry_hash(SecretBytes const& key, AuditEntry const& entry)
{
    return hash_audit_entry(crypto::Blake3::keyed(key.view()), crypto::labels::AUDIT_CHAIN, entry);
}

Result<void> collect_audit_vault_ids(Connection& db, std::vector<VaultId>& vaults)
{
    return db.each("SELECT DISTINCT COALESCE(NULLIF(TRIM(vault_id), ''), 'personal') FROM compliance_audit_log",
        [&](Row const& row) { vaults.emplace_back(row.text(0)); });
}

static Result<void> write_chain_anew(Connection& db, SecretBytes const& key, std::vector<AuditEntry>& chain)
{
    std::string prev_hash = NO_HASH;
    int64_t seq = 0;
    for (AuditEntry& entry : chain) {
        int64_t const old_seq = std::exchange(entry.seq, ++seq);
        entry.prev_hash = prev_hash;
        entry.entry_hash = compute_audit_entry_hash(key, entry);
        prev_hash = entry.entry_hash;
        TRY(db.run("UPDATE compliance_audit_log SET seq = ?1, summary = ?2, prev_hash = ?3, entry_hash = ?4 "
                   "WHERE vault_id = ?5 AND seq = ?6",
            entry.seq, entry.summary, entry.prev_hash, entry.entry_hash, entry.vault_id, old_seq));
    }
    return {};
}

Result<void> key_unkeyed_audit_chain(Connection& db, SecretBytes const& key, VaultId const& vault)
{
    std::vector<AuditEntry> chain = TRY(read_audit_chain(db, vault));
    bool const is_whole = verify_chain(chain, [](AuditEntry const& entry) {
        return hash_audit_entry(crypto::Blake3(), crypto::labels::UNKEYED_AUDIT_CHAIN, entry);
    }).valid;
    return is_whole ? write_chain_anew(db, key, chain) : Result<void>();
}

template <typename IsMeant>
static Result<size_t> scrub(Connection& db, SecretBytes const& key, VaultId const& vault, IsMeant const& is_meant)
{
    static Pattern const ASKED(R"((?i)\b(query|asked|refused)\s*=\s*(?:'[^']*'|"[^"]*"))");
    static Pattern const NAMES(
        R"((?s)\b((?:capture|document|workspace|project|title)[ =])'.*')"); // which may hold quotes

    // A chain that is only half rewritten would look forged.
    Transaction transaction = TRY(db.transaction());
    std::vector<AuditEntry> chain = TRY(read_audit_chain(db, vault));
    size_t changed = 0;
    for (AuditEntry& entry : chain) {
        std::string scrubbed = ASKED.replace_all(
            entry.summary, [](Pattern::Match const& match) { return text::ascii_lower(match[1]) + "='[REDACTED]'"; });
        scrubbed = NAMES.replace_all(
            scrubbed, [](Pattern::Match const& match) { return std::string(match[1]) + "'[REDACTED]'"; });
        if (scrubbed == entry.summary || !is_meant(entry)) // few have anything to hide; to look for names takes longer
            continue;
        ++changed;
        entry.summary = std::move(scrubbed);
    }
    if (changed == 0)
        return changed;

    TRY(write_chain_anew(db, key, chain));
    TRY(transaction.commit());
    return changed;
}

Result<size_t> scrub_audit_log_queries(Connection& db, SecretBytes const& key, VaultId const& vault,
    std::optional<int64_t> from_ms, std::optional<int64_t> until_ms, std::vector<std::string> const& looked_for)
{
    return scrub(db, key, vault, [&](AuditEntry const& entry) {
        return (!from_ms || entry.timestamp_ms >= *from_ms) && (!until_ms || entry.timestamp_ms < *until_ms)
            && (looked_for.empty() || text::contains_any(entry.summary, looked_for));
    });
}

static constexpr std::string_view SHOWN = "documents=";

static std::string mark_of_shown(std::string_view identifier_or_place)
{
    return crypto::blake3_hex(bytes_of(identifier_or_place)).substr(0, 12);
}

std::string marks_of_shown(std::vector<std::string> const& identifiers_and_places)
{
    std::vector<std::string> marks;
    for (std::string const& one : identifiers_and_places)
        add_new(marks, mark_of_shown(one));
    return std::string(SHOWN) + text::join(marks, ",");
}

Result<size_t> scrub_things_from_audit_log(
    Connection& db, SecretBytes const& key, VaultId const& vault, std::vector<LoggedThing> const& things)
{
    std::set<std::string> names;
    std::set<std::string, std::less<>> marks;
    for (LoggedThing const& thing : things) {
        names.insert(text::lower(text::trim(thing.name)));
        for (std::string const& one : thing.identifiers_and_places) {
            names.insert(text::lower(one));
            marks.insert(mark_of_shown(one));
        }
    }
    if (things.empty())
        return size_t(0);
    return scrub(db, key, vault, [&](AuditEntry const& entry) {
        // What was asked stands in quotes before it, and may hold anything.
        std::string_view const summary = entry.summary;
        std::string_view const end = summary.substr(summary.find_last_of("\"'") + 1);
        size_t const at = end.find(SHOWN);
        if (at == end.npos && entry.event_type == "MCP_TOOL_INVOKED")
            return true;
        auto const shown = text::split(at == end.npos ? "" : end.substr(at + SHOWN.size()), ",");
        return std::ranges::any_of(shown, [&](std::string_view mark) { return marks.contains(mark); })
            || text::names_any(text::lower(summary), names);
    });
}

} // namespace vembra::storage
