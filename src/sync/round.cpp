#include "sync/round.h"

#include "base/lists.h"
#include "base/log.h"
#include "base/text.h"
#include "protocol/vbz.h"
#include "records/record.h"
#include "storage/program/audit_log.h"
#include "storage/program/settings.h"
#include "storage/storage.h"
#include "storage/sync/future_stamps.h"
#include "storage/sync/sync_state.h"
#include "storage/sync/tombstones.h"
#include "storage/vaults/archive_keys.h"
#include "storage/vaults/wrapped_key.h"
#include "sync/merge_changes.h"
#include "sync/outbound.h"
#include "sync/outdated.h"
#include "sync/stores/segment_names.h"

#include <algorithm>
#include <cstdlib>
#include <fmt/format.h>

namespace vembra::sync {

using records::field;
using records::RecordTable;
using records::VbzPayload;
using storage::Connection;
using storage::SealedArchiveKey;

namespace {

constexpr std::string_view TARGET = "vembra_sync";
constexpr int ZSTD_LEVEL = 7;

// What this computer has left in a store.
struct SentFile {
    std::string name;
    uint64_t size = 0;
    std::string start_hlc; // nothing older is in it
    int64_t sent_at_ms = 0;
    std::optional<int64_t> made_at_ms = std::nullopt; // as the file itself says
    std::optional<int64_t> read_back_ms = std::nullopt; // when it was last found to lie there as it was sent

    static RecordTable const& record()
    {
        using F = SentFile;
        static RecordTable const table("SentFile", "",
            {
                field(&F::name, "name"),
                field(&F::size, "size"),
                field(&F::start_hlc, "start_hlc"),
                field(&F::sent_at_ms, "sent_at_ms"),
                field(&F::made_at_ms, "made_at_ms"),
                field(&F::read_back_ms, "read_back_ms"),
            });
        return table;
    }
};

struct SentFiles {
    std::string key_check; // of the key that all are sealed with
    std::string key_file; // as it was left there
    uint64_t batches = 0;
    std::vector<SentFile> files;
    std::optional<std::string> again_from; // all since this stamp has to be sent once more
    std::vector<std::string> replaced; // by what was sent since; they go once all of it is there

    static RecordTable const& record()
    {
        using F = SentFiles;
        static RecordTable const table("SentFiles", "",
            {
                field(&F::key_check, "key_check"),
                field(&F::key_file, "key_file"),
                field(&F::batches, "batches"),
                field(&F::files, "files"),
                field(&F::again_from, "again_from"),
                field(&F::replaced, "replaced"),
            });
        return table;
    }
};

// A file of another computer that refers to records which haven't come yet.
struct WaitingFile {
    std::string device_id;
    std::string name;
    int64_t since_ms = 0;
    int64_t tried_at_ms = 0;

    static RecordTable const& record()
    {
        using F = WaitingFile;
        static RecordTable const table("WaitingFile", "",
            {
                field(&F::device_id, "device_id"),
                field(&F::name, "name"),
                field(&F::since_ms, "since_ms").or_default(),
                field(&F::tried_at_ms, "tried_at_ms").or_default(),
            });
        return table;
    }
    bool is(std::string_view device, std::string_view file) const { return device_id == device && name == file; }
};

// From the installation's settings, or from those within a vault.
template <typename T, typename Place> Result<T> load_state(Place& place, std::string const& key)
{
    auto const stored = TRY(storage::get_setting(place, key));
    return stored ? records::deserialize<T>(*stored).value_or(T()) : T();
}

std::string used_setting(VaultId const& vault)
{
    return "sync_store_used_" + vault.text();
}

class Round {
public:
    explicit Round(RoundContext const& context)
        : m_context(context)
        , m_storage(context.storage)
        , m_vault(context.vault)
        , m_device(context.storage.hlc().device_id())
        , m_sent_setting("sync_sent_" + context.vault.text() + "_" + m_device)
        , m_waiting_setting("sync_waiting_" + context.vault.text())
        , m_batches_setting(storage::sync::sent_batches_setting(context.vault))
        , m_used_setting(used_setting(context.vault))
        , m_checks_own_files(context.checks_own_files)
    {
    }
    Result<RoundOutcome> run();
    Result<void> join(std::string_view passphrase);
    Result<void> leave();

private:
    template <typename Ask> auto ask(Ask const& ask) -> decltype(ask(std::declval<SyncProvider&>()));
    Result<void> list_others();
    Result<void> refuse_lost_store();

    Result<void> load_keys();
    bool has_key(std::string const& check) const { return is_one_of(check, m_key_checks); }
    Result<std::optional<SealedArchiveKey>> key_of(std::string const& device);
    Result<void> refuse_strangers();
    Result<void> withdraw();

    std::string seen_setting(std::string const& device) const
    {
        return storage::sync::seen_files_setting(m_vault, device);
    }
    Result<std::vector<std::string>> load_seen(std::string const& device);
    Result<void> pull(std::string const& device, std::vector<std::string> const& known);
    Result<void> note_right_clocks();
    Result<bool> take_over(std::string const& device, RemoteSegment const&); // whether it is done with
    Result<void> take_over_waiting();
    Result<void> look_again_for(WaitingFile const&);
    Result<VbzPayload> open(std::string const& device, ByteView);
    Result<void> put_aside(std::string const& device, RemoteSegment const&, Error const&);
    bool is_ahead(std::string const& device, std::string_view stamp);
    bool is_of_own_future(std::string_view stamp) const;

    Result<void> save_sent() { return storage::set_setting(m_storage, m_sent_setting, records::serialize(m_sent)); }
    Result<void> agree_on_passphrase();
    Result<void> note_restored_vault();
    Result<void> check_own_files();
    Result<bool> is_whole(SentFile&);
    Result<std::optional<uint64_t>> clean(std::string const& device, std::string const& name, VbzPayload&);
    Result<void> clean_for_absent();
    bool is_clock_ahead() const
    {
        return protocol::is_far_future(m_storage.hlc().latest(), m_storage.clock().now_ms());
    }
    void replace_future_files();
    void fold_small_files();
    Result<void> begin_again();
    Result<void> push();
    Result<void> send(OutboundChanges);
    Result<void> remove_replaced();
    Result<void> count_traffic();
    void note(std::string_view event, std::string const& text);

    RoundContext const& m_context;
    storage::Storage& m_storage;
    VaultId const& m_vault;
    std::string const m_device;
    std::string const m_sent_setting;
    std::string const m_waiting_setting;
    std::string const m_batches_setting;
    std::string const m_used_setting;
    bool m_checks_own_files;
    bool m_is_restored = false;
    bool m_reads_own_files = false; // what is here may be older than what lies there
    bool m_is_store_empty = false;
    std::vector<std::string> m_others; // whose files lie in the store
    std::vector<SecretBytes> m_keys; // the first seals
    std::vector<std::string> m_key_checks;
    std::optional<SealedArchiveKey> m_sealed_key;
    SentFiles m_sent;
    std::vector<WaitingFile> m_waiting;
    storage::sync::NamesHere m_names;
    bool m_is_folding = false;
    records::SyncBandwidthStats m_traffic;
    RoundOutcome m_outcome;
};

template <typename Ask> auto Round::ask(Ask const& ask) -> decltype(ask(std::declval<SyncProvider&>()))
{
    if (m_context.is_cancelled())
        return fail(ErrorCode::Cancelled, "Synchronising was stopped");
    auto answer = ask(*m_context.provider);
    if (answer || answer.error().code != ErrorCode::Locked)
        return answer;
    log::warn(TARGET, "The store refused its token; asking once more with a new one: {}", answer.error().message);
    if (auto const renewed = m_context.renew_token(); renewed)
        answer = ask(*m_context.provider);
    else if (renewed.error().code != ErrorCode::NotFound)
        answer = fail(renewed.error().prefixed("HTTP 401 Unauthorized and token refresh failed: "));
    if (!answer && answer.error().code == ErrorCode::Locked)
        m_context.note_refusal();
    return answer;
}

Result<void> Round::list_others()
{
    auto devices = ask([&](SyncProvider& store) { return store.list_devices(m_vault.text()); });
    if (!devices)
        return fail(devices.error().prefixed("Failed to discover remote peer devices: "));
    m_is_store_empty = devices->empty();
    m_others = std::move(*devices);
    std::erase(m_others, m_device);
    return {};
}

// A disk that isn't connected looks like a place that nobody has used yet. Only its owner can tell the two apart. What
// an organisation keeps lies on no such disk.
Result<void> Round::refuse_lost_store()
{
    if (!m_is_store_empty || m_vault.is_space() || TRY(storage::get_setting(m_storage, m_used_setting)) != "true")
        return {};
    return fail(ErrorCode::NotFound,
        "Nothing is left of what your computers kept there. If it is a disk or a network folder, connect it. If it was "
        "emptied, choose the same place again: this computer then fills it once more.");
}

Result<void> Round::load_keys()
{
    m_keys = TRY(storage::archive_keys(m_storage, m_vault));
    for (SecretBytes const& key : m_keys)
        m_key_checks.push_back(storage::check_of_key(key));
    m_sealed_key = TRY(storage::sealed_archive_key(m_storage, m_vault));
    m_sent = TRY(load_state<SentFiles>(m_storage, m_sent_setting));
    m_waiting = TRY(load_state<std::vector<WaitingFile>>(m_storage, m_waiting_setting));
    return note_restored_vault();
}

// The vault's database may have been mended from an older copy. What it lacks lies among this computer's files.
Result<void> Round::note_restored_vault()
{
    auto const batches =
        TRY(m_storage.read(m_vault, [&](Connection& db) { return storage::get_setting(db, m_batches_setting); }));
    bool const was_ahead = batches == storage::sync::READ_AGAIN;
    m_is_restored = batches && !was_ahead && text::number<uint64_t>(*batches).value_or(0) < m_sent.batches;
    m_reads_own_files = m_is_restored || was_ahead;
    m_checks_own_files |= m_reads_own_files;
    return {};
}

Result<std::optional<SealedArchiveKey>> Round::key_of(std::string const& device)
{
    auto const file =
        ask([&](SyncProvider& store) { return store.download_segment(m_vault.text(), device, KEY_FILE); });
    if (!file && file.error().code != ErrorCode::NotFound)
        return fail(file.error());
    auto key = file ? records::deserialize<SealedArchiveKey>(text_of(*file)) : fail(file.error());
    return key ? std::optional(std::move(*key)) : std::nullopt;
}

// Two memories that were never joined would each wait for the other's passphrase. So who comes second joins first.
Result<void> Round::refuse_strangers()
{
    if (m_vault.is_isolated() || (m_sealed_key && m_sent.key_check == m_key_checks.front()))
        return {};
    bool is_strange = false;
    for (std::string const& device : m_others) {
        auto const key = TRY(key_of(device));
        if (key && has_key(key->key_check))
            return {};
        is_strange |= key.has_value();
    }
    if (!m_sealed_key)
        TRY(withdraw());
    m_outcome.must_join = is_strange;
    if (is_strange)
        return fail(ErrorCode::Locked,
            "Another computer keeps its memory there already. The passphrase chosen there joins the two.");
    if (!m_sealed_key)
        return fail(ErrorCode::Locked, "Choose a passphrase first: other computers open this memory with it");
    return {};
}

// The memory that was sent has been erased here, with its key.
Result<void> Round::withdraw()
{
    if (m_sent.key_file.empty())
        return {};
    m_sent.files.clear();
    for (RemoteSegment const& file :
        TRY(ask([&](SyncProvider& store) { return store.list_segments(m_vault.text(), m_device); })))
        m_sent.replaced.push_back(file.file_name);
    TRY(remove_replaced());
    TRY(ask([&](SyncProvider& store) { return store.delete_segment(m_vault.text(), m_device, KEY_FILE); }));
    m_sent.key_file.clear();
    TRY(storage::set_setting(m_storage, m_used_setting, ""));
    return save_sent();
}

Result<VbzPayload> Round::open(std::string const& device, ByteView bytes)
{
    Result<VbzPayload> payload = fail(ErrorCode::Locked, "No key opens it");
    for (SecretBytes const& key : m_keys) {
        payload = protocol::vbz::decode_bundle(bytes, key);
        if (payload || payload.error().code != ErrorCode::Locked)
            break;
    }
    if (!payload)
        return payload;
    // The owner of a store may have put one file in another's place.
    if (VaultId(payload->vault_id) != m_vault || payload->origin_device_id != device)
        return fail(ErrorCode::Invalid, "It belongs to another vault or computer");
    return payload;
}

Result<void> Round::put_aside(std::string const& device, RemoteSegment const& segment, Error const& why)
{
    log::warn(TARGET, "Quarantining undecryptable segment: {}", why.message);
    return m_storage.write(m_vault, [&](Connection& db) -> Result<void> {
        TRY(storage::sync::record_segment_failure(
            db, m_vault, device, segment.file_name, m_storage.clock().now_ms(), why.message));
        return {};
    });
}

// Stored, such a stamp would carry this computer's clock along. Once its time has come it is as good as others.
bool Round::is_ahead(std::string const& device, std::string_view stamp)
{
    if (!protocol::is_far_future(stamp, m_storage.clock().now_ms()))
        return false;
    m_outcome.failure = Error(ErrorCode::Failed,
        fmt::format("The clock of computer '{}' was ahead. What it wrote then is taken over once it has been started "
                    "with the right time.",
            device));
    return true;
}

// Written while this computer's clock was ahead. All of it is here, with right stamps.
bool Round::is_of_own_future(std::string_view stamp) const
{
    return !m_is_restored && !is_clock_ahead() && protocol::is_far_future(stamp, m_storage.clock().now_ms());
}

Result<bool> Round::take_over(std::string const& device, RemoteSegment const& segment)
{
    int64_t const now = m_storage.clock().now_ms();
    if (device != m_device && is_ahead(device, segment.hlc))
        return false;
    if (device == m_device && is_of_own_future(segment.hlc)) { // whether it can be opened or not
        add_new(m_sent.replaced, segment.file_name);
        return false;
    }
    if (TRY(m_storage.read(m_vault, [&](Connection& db) {
            return storage::sync::is_segment_quarantined(db, m_vault, device, segment.file_name, now);
        })))
        return false;
    constexpr uint64_t MOST_BYTES_IN_FILE = 80 * 1024 * 1024; // no archive of a payload that may be opened is larger
    if (segment.size > MOST_BYTES_IN_FILE) {
        TRY(put_aside(device, segment, Error(ErrorCode::TooLarge, "It is too large")));
        return false;
    }
    if (device != m_device && !m_vault.is_isolated() && !TRY(m_storage.read(m_vault, [&](Connection& db) {
            return storage::sync::read_peer_cursor(db, device, m_vault);
        }))) {
        if (auto const key = TRY(key_of(device)); key && !has_key(key->key_check)) {
            add_new(m_outcome.unopened_devices, device);
            return false;
        }
    }
    auto const bytes =
        ask([&](SyncProvider& store) { return store.download_segment(m_vault.text(), device, segment.file_name); });
    if (!bytes && bytes.error().code == ErrorCode::NotFound)
        return false; // replaced meanwhile; the next listing has what took its place
    if (!bytes)
        return fail(bytes.error());
    auto payload = open(device, *bytes);
    if (!payload) {
        // Whose key isn't here may be joined later, and nothing of his may be given up until then.
        if (payload.error().code == ErrorCode::Locked && device != m_device && !m_vault.is_isolated()) {
            auto const key = TRY(key_of(device));
            if (!key || !has_key(key->key_check)) {
                add_new(m_outcome.unopened_devices, device);
                return false;
            }
        }
        TRY(put_aside(device, segment, payload.error()));
        return false;
    }
    if (device == m_device && is_of_own_future(payload->end_hlc)) {
        add_new(m_sent.replaced, segment.file_name);
        return false;
    }
    if (is_ahead(device, payload->end_hlc))
        return false;
    auto const present = TRY(storage::archive_keys(m_storage, m_vault));
    if (present.front() != m_keys.front())
        return fail(ErrorCode::Cancelled, "The memory was erased, or has got another key, while it was synchronised");

    if (m_vault.is_space())
        leave_what_teams_get(*payload);
    auto const merged = merge_changes(
        m_storage, m_vault, *payload, Missing::Comes,
        [&](Connection& db) -> Result<void> {
            TRY(storage::sync::clear_segment_quarantine(db, m_vault, device, segment.file_name));
            if (device == m_device)
                return {};
            auto seen = TRY(load_state<std::vector<std::string>>(db, seen_setting(device)));
            add_new(seen, segment.file_name);
            TRY(storage::set_setting(db, seen_setting(device), records::serialize(seen)));
            std::string last = TRY(storage::sync::read_peer_cursor(db, device, m_vault)).value_or("");
            if (last < payload->end_hlc || protocol::is_far_future(last, now)) // its clock is right again
                last = payload->end_hlc;
            return storage::sync::upsert_peer_cursor(db, device, m_vault, last, now);
        },
        &m_names);
    if (!merged) {
        // What this vault can't take now it may take later. Records that it never takes mustn't keep others away.
        constexpr ErrorCode REFUSALS[] = {
            ErrorCode::Invalid, ErrorCode::Unreadable, ErrorCode::Database, ErrorCode::Failed};
        if (is_one_of(merged.error().code, REFUSALS)) {
            TRY(put_aside(device, segment, merged.error()));
            return false;
        }
        return fail(merged.error());
    }
    auto const waiting =
        std::ranges::find_if(m_waiting, [&](WaitingFile const& file) { return file.is(device, segment.file_name); });
    if (merged->waiting > 0 || waiting != m_waiting.end()) {
        if (merged->waiting == 0)
            m_waiting.erase(waiting);
        else if (waiting == m_waiting.end())
            m_waiting.push_back({device, segment.file_name, now, now});
        else
            waiting->tried_at_ms = now;
        TRY(storage::set_setting(m_storage, m_waiting_setting, records::serialize(m_waiting)));
    }
    if (device == m_device && std::ranges::find(m_sent.files, segment.file_name, &SentFile::name) == m_sent.files.end())
        m_sent.files.push_back({segment.file_name, bytes->size(), payload->start_hlc, now, payload->created_at_ms});
    (void)m_storage.hlc().receive(payload->end_hlc);

    SyncResultReport& report = m_outcome.report;
    ++report.pulled_segments;
    report.bytes_downloaded += bytes->size();
    report.merged_sessions += uint32_t(merged->sessions);
    report.merged_focus_blocks += uint32_t(merged->focus_blocks);
    report.applied_tombstones += uint32_t(merged->tombstones);
    note("SYNC_INBOUND_PULL",
        fmt::format("Pulled peer .vbz segment '{}' from {}: {} sessions, {} blocks", segment.file_name, device,
            payload->sessions.ids.size(), payload->focus_blocks.size()));
    return true;
}

// What they wait for may have come now. The longer they have waited, the less often each is fetched once more.
Result<void> Round::take_over_waiting()
{
    int64_t const now = m_storage.clock().now_ms();
    for (WaitingFile const& file : std::vector(m_waiting)) {
        bool const is_due = m_outcome.report.pulled_segments > 0
            && std::abs(now - file.tried_at_ms) >= file.tried_at_ms - file.since_ms;
        if (!is_due && !m_checks_own_files)
            continue;
        auto const is_done = take_over(file.device_id, {.file_name = file.name});
        if (is_done && *is_done)
            continue;
        TRY(look_again_for(file));
        std::erase_if(m_waiting, [&](WaitingFile const& other) { return other.is(file.device_id, file.name); });
        TRY(storage::set_setting(m_storage, m_waiting_setting, records::serialize(m_waiting)));
        if (!is_done)
            return fail(is_done.error());
    }
    return {};
}

// It can't be read just now, or has been replaced. The next listing tells.
Result<void> Round::look_again_for(WaitingFile const& file)
{
    return m_storage.write(m_vault, [&](Connection& db) -> Result<void> {
        auto seen = TRY(load_state<std::vector<std::string>>(db, seen_setting(file.device_id)));
        std::erase(seen, file.name);
        return storage::set_setting(db, seen_setting(file.device_id), records::serialize(seen));
    });
}

// Earlier versions kept it elsewhere.
Result<std::vector<std::string>> Round::load_seen(std::string const& device)
{
    std::string const setting = seen_setting(device);
    // A memory that was erased since has seen nothing.
    if (!TRY(m_storage.read(
            m_vault, [&](Connection& db) { return storage::sync::read_peer_cursor(db, device, m_vault); })))
        return std::vector<std::string>();
    auto const has_own =
        TRY(m_storage.read(m_vault, [&](Connection& db) { return storage::get_setting(db, setting); })).has_value();
    if (has_own)
        return m_storage.read(
            m_vault, [&](Connection& db) { return load_state<std::vector<std::string>>(db, setting); });
    return load_state<std::vector<std::string>>(m_storage, setting);
}

// While this computer's clock was ahead, it has taken over what another one wrote when that one's was. That one has
// replaced it since, and is no witness any more that it is later than this clock says.
Result<void> Round::note_right_clocks()
{
    int64_t const now = m_storage.clock().now_ms();
    auto const is_later = [&](std::string_view stamp) { return protocol::is_far_future(stamp, now); };
    bool has_found = false;
    for (SyncPeer const& peer : TRY(list_sync_peers(m_storage, m_vault))) {
        if (!is_later(peer.last_seen_hlc) || !is_one_of(peer.device_id, m_others))
            continue;
        auto const files =
            ask([&](SyncProvider& store) { return store.list_segments(m_vault.text(), peer.device_id); });
        if (!files || files->empty() || std::ranges::any_of(*files, is_later, &RemoteSegment::hlc))
            continue;
        TRY(m_storage.write(m_vault, [&](Connection& db) {
            return storage::sync::upsert_peer_cursor(db, peer.device_id, m_vault, files->back().hlc, now);
        }));
        has_found = true;
    }
    if (!has_found)
        return {};
    TRY(storage::sync::bring_back_future_stamps(m_storage));
    return note_restored_vault();
}

Result<void> Round::pull(std::string const& device, std::vector<std::string> const& known)
{
    std::vector<std::string> const seen = TRY(load_seen(device));
    auto const segments = ask([&](SyncProvider& store) { return store.list_segments(m_vault.text(), device); });
    if (!segments)
        return fail(segments.error().prefixed(fmt::format("Failed to list segments for peer {}: ", device)));

    std::vector<std::string> present; // of those that are done with; the store has dropped the others
    for (RemoteSegment const& segment : *segments) {
        if (is_one_of(segment.file_name, seen) || is_one_of(segment.file_name, known))
            add_new(present, segment.file_name);
    }
    if (present.size() < seen.size())
        TRY(m_storage.write(m_vault, [&](Connection& db) {
            return storage::set_setting(db, seen_setting(device), records::serialize(present));
        }));
    for (RemoteSegment const& segment : *segments) {
        if (is_one_of(segment.file_name, present))
            continue;
        if (TRY(take_over(device, segment)))
            present.push_back(segment.file_name);
        else if (is_one_of(device, m_outcome.unopened_devices))
            break; // nor do the others open
    }
    return {};
}

// Whoever joins needs the file that holds the key under the passphrase. The one chosen last holds for all computers,
// also for those that were away then, and the earlier one shall open the key nowhere any more.
Result<void> Round::agree_on_passphrase()
{
    if (!m_sealed_key || (!m_checks_own_files && records::serialize(*m_sealed_key) == m_sent.key_file))
        return {};
    std::vector<std::pair<std::string, std::optional<SealedArchiveKey>>> left;
    for (std::string const& device : m_others)
        left.emplace_back(device, TRY(key_of(device)));
    left.emplace_back(m_device, TRY(key_of(m_device)));
    for (auto const& [device, key] : left) {
        if (key && storage::is_later(*key, *m_sealed_key, m_keys.front()))
            m_sealed_key = key;
    }
    TRY(storage::take_over_passphrase(m_storage, m_vault, *m_sealed_key));
    std::string const content = records::serialize(*m_sealed_key);
    for (auto const& [device, key] : left) {
        bool const is_outdated = device == m_device ? !key || records::serialize(*key) != content
                                                    : key && storage::is_later(*m_sealed_key, *key, m_keys.front());
        if (is_outdated)
            TRY(ask([&](SyncProvider& store) {
                return store.upload_segment(m_vault.text(), device, KEY_FILE, bytes_of(content));
            }));
    }
    m_sent.key_file = content;
    return save_sent();
}

// Changed bytes leave the size as it was, and what a file tells may be deleted or replaced later. So each is read back
// once it was sent, and again from time to time.
Result<bool> Round::is_whole(SentFile& file)
{
    constexpr int64_t GOOD_FOR_MS = 14 * DAY_MS;
    int64_t const now = m_storage.clock().now_ms();
    if (file.read_back_ms && std::abs(now - *file.read_back_ms) < GOOD_FOR_MS)
        return true;
    auto const bytes =
        ask([&](SyncProvider& store) { return store.download_segment(m_vault.text(), m_device, file.name); });
    if (!bytes && bytes.error().code == ErrorCode::NotFound)
        return true; // not listed yet
    if (!bytes)
        return fail(bytes.error());
    auto payload = open(m_device, *bytes);
    if (!payload || payload->start_hlc != file.start_hlc
        || payload->created_at_ms != file.made_at_ms.value_or(payload->created_at_ms))
        return false;
    auto const cleaned = TRY(clean(m_device, file.name, *payload));
    file.size = cleaned.value_or(bytes->size());
    file.read_back_ms = cleaned ? std::nullopt : std::optional(now);
    return true;
}

// Takes out of a file what was deleted or replaced since, and gives its new size. It keeps its name: who has read it
// needn't read it again.
Result<std::optional<uint64_t>> Round::clean(std::string const& device, std::string const& name, VbzPayload& payload)
{
    if (!TRY(leave_out_outdated(m_storage, m_vault, payload)))
        return std::nullopt;
    auto const bundle = TRY(protocol::vbz::encode_bundle(payload, m_keys.front(), ZSTD_LEVEL));
    TRY(ask([&](SyncProvider& store) { return store.upload_segment(m_vault.text(), device, name, bundle.archive); }));
    return std::optional(uint64_t(bundle.archive.size()));
}

// A computer that is off for long, or gone for good, can't clean its files. One of the others does.
Result<void> Round::clean_for_absent()
{
    constexpr int64_t ABSENT_AFTER_MS = 30 * DAY_MS;
    constexpr int64_t CLEAN_FOR_MS = 14 * DAY_MS;
    int64_t const now = m_storage.clock().now_ms();
    std::vector<std::string> absent;
    for (SyncPeer const& peer : TRY(list_sync_peers(m_storage, m_vault))) {
        if (now - peer.last_synced_at_ms > ABSENT_AFTER_MS)
            absent.push_back(peer.device_id);
        else if (peer.device_id < m_device)
            return {}; // that one does
    }
    for (std::string const& device : absent) {
        std::string const setting = "sync_cleaned_" + m_vault.text() + "_" + device;
        int64_t const last =
            text::number<int64_t>(TRY(storage::get_setting(m_storage, setting)).value_or("")).value_or(0);
        if (std::abs(now - last) < CLEAN_FOR_MS || !is_one_of(device, m_others))
            continue;
        for (RemoteSegment const& segment :
            TRY(ask([&](SyncProvider& store) { return store.list_segments(m_vault.text(), device); }))) {
            auto const bytes = ask(
                [&](SyncProvider& store) { return store.download_segment(m_vault.text(), device, segment.file_name); });
            auto payload = bytes ? open(device, *bytes) : fail(bytes.error());
            if (payload)
                TRY(clean(device, segment.file_name, *payload));
        }
        TRY(storage::set_setting(m_storage, setting, std::to_string(now)));
    }
    return {};
}

// A store may lose files, or cut them off. What lies there under this computer's name and was never sent from here is
// of an earlier state of this memory, or of a copy of it.
Result<void> Round::check_own_files()
{
    constexpr int64_t MAY_NOT_BE_LISTED_YET_MS = 10 * MINUTE_MS;
    auto const listed = TRY(ask([&](SyncProvider& store) { return store.list_segments(m_vault.text(), m_device); }));
    auto const is_there = [&](SentFile const& file) {
        return std::ranges::find(listed, file.name, &RemoteSegment::file_name) != listed.end()
            || (!listed.empty() && std::abs(m_storage.clock().now_ms() - file.sent_at_ms) < MAY_NOT_BE_LISTED_YET_MS);
    };
    for (RemoteSegment const& segment : listed) { // of another size it is damaged, or another computer has cleaned it
        auto const file = std::ranges::find(m_sent.files, segment.file_name, &SentFile::name);
        if (file != m_sent.files.end() && segment.size != 0 && segment.size != file->size)
            file->read_back_ms.reset();
    }
    std::vector<std::string> known = m_sent.replaced;
    for (SentFile& file : m_sent.files) {
        if (!m_reads_own_files)
            known.push_back(file.name);
        if (is_there(file) && TRY(is_whole(file)))
            continue;
        log::warn(TARGET, "The store has lost '{}'; what was in it is sent again", file.name);
        m_sent.again_from = std::min(m_sent.again_from.value_or(file.start_hlc), file.start_hlc);
    }
    TRY(pull(m_device, known));
    if (m_reads_own_files)
        TRY(m_storage.write(m_vault, [&](Connection& db) {
            return storage::set_setting(db, m_batches_setting, std::to_string(m_sent.batches));
        }));
    return save_sent();
}

// They were sent while this computer's clock was ahead. The others refuse them, and would take them for the newest once
// their time has come.
void Round::replace_future_files()
{
    int64_t const now = m_storage.clock().now_ms();
    if (is_clock_ahead()) // what replaced them would be no better
        return;
    for (SentFile const& file : m_sent.files) {
        auto const name = classify_segment_file_name(file.name);
        if (name && protocol::is_far_future(name->hlc, now))
            m_sent.again_from = std::min(m_sent.again_from.value_or(file.start_hlc), file.start_hlc);
    }
}

// Small files gather with time, and a new computer would have to fetch each. The last ones become one.
void Round::fold_small_files()
{
    constexpr size_t MOST_SMALL_FILES = 15;
    constexpr uint64_t SMALL = MOST_BYTES_IN_SEGMENT / 32; // they are compressed
    size_t small = 0;
    std::optional<std::string> first;
    for (auto file = m_sent.files.rbegin(); file != m_sent.files.rend() && file->size < SMALL; ++file, ++small)
        first = std::min(first.value_or(file->start_hlc), file->start_hlc);
    m_is_folding = small >= MOST_SMALL_FILES;
    if (m_is_folding)
        m_sent.again_from = std::min(m_sent.again_from.value_or(*first), *first);
}

Result<void> Round::begin_again()
{
    if (m_sent.key_check != m_key_checks.front()) { // others have another key now, and can't open what is there
        m_sent.key_check = m_key_checks.front();
        m_sent.again_from = "";
    }
    if (!m_sent.again_from)
        return {};
    TRY(read_again_from(m_storage, m_vault, *m_sent.again_from));
    for (SentFile const& file : m_sent.files) {
        if (file.start_hlc >= *m_sent.again_from)
            m_sent.replaced.push_back(file.name);
    }
    std::erase_if(m_sent.files, [&](SentFile const& file) { return file.start_hlc >= *m_sent.again_from; });
    m_sent.again_from.reset();
    return save_sent();
}

Result<void> Round::send(OutboundChanges changes)
{
    VbzPayload& payload = changes.payload;
    auto const bundle = TRY(protocol::vbz::encode_bundle(payload, m_keys.front(), ZSTD_LEVEL));
    ++m_sent.batches;
    // A snapshot's name has nothing but its stamp, so that is one which no other has.
    std::string const name = TRY(m_is_folding ? snapshot_file_name(m_storage.hlc().now())
                                              : new_segment_file_name(payload.end_hlc, m_sent.batches));
    TRY(ask([&](SyncProvider& store) { return store.upload_segment(m_vault.text(), m_device, name, bundle.archive); }));
    m_sent.files.push_back(
        {name, bundle.archive.size(), payload.start_hlc, m_storage.clock().now_ms(), payload.created_at_ms});
    TRY(save_sent()); // first: who is killed now sends it once more, and misses it should the store lose it
    TRY(note_as_sent(m_storage, m_vault, changes.positions));
    TRY(m_storage.write(m_vault, [&](Connection& db) -> Result<void> {
        TRY(storage::sync::mark_oplog_synced(db, m_vault, payload.end_hlc));
        return storage::set_setting(db, m_batches_setting, std::to_string(m_sent.batches));
    }));

    ++m_outcome.report.pushed_segments;
    m_outcome.report.bytes_uploaded += bundle.archive.size();
    m_traffic.raw_payload_bytes += bundle.payload_size;
    m_traffic.compressed_bytes += bundle.compressed_size;
    if (m_is_folding)
        note("SYNC_COMPACTION", fmt::format("Consolidated device segments into rolling snapshot '{}'", name));
    else
        note("SYNC_OUTBOUND_PUSH",
            fmt::format("Pushed outbound .vbz segment '{}': {} sessions, {} blocks, {} docs, {} actions, {} bytes",
                name, changes.session_count, payload.focus_blocks.size(), payload.document_artifacts.size(),
                payload.work_actions.size(), bundle.archive.size()));
    return {};
}

Result<void> Round::remove_replaced()
{
    if (m_sent.replaced.empty())
        return {};
    for (std::string const& name : m_sent.replaced)
        TRY(ask([&](SyncProvider& store) { return store.delete_segment(m_vault.text(), m_device, name); }));
    m_sent.replaced.clear();
    return save_sent();
}

Result<void> Round::push()
{
    if (m_checks_own_files) {
        TRY(check_own_files());
        TRY(clean_for_absent());
    }
    TRY(agree_on_passphrase());
    replace_future_files();
    if (load_sync_configuration_or_default(m_storage, m_vault).auto_compaction)
        fold_small_files();
    TRY(begin_again());
    for (bool is_last = false; !is_last;) {
        OutboundChanges changes = TRY(read_outbound_changes(m_storage, m_vault, m_device));
        is_last = changes.is_last;
        if (changes.records > 0)
            TRY(send(std::move(changes)));
        else if (!changes.positions.empty())
            TRY(note_as_sent(m_storage, m_vault, changes.positions));
    }
    TRY(remove_replaced());
    if (TRY(storage::get_setting(m_storage, m_used_setting)) == "true")
        return {};
    TRY(list_others()); // some stores take everything and keep nothing
    return m_is_store_empty ? Result<void>() : storage::set_setting(m_storage, m_used_setting, "true");
}

Result<void> Round::count_traffic()
{
    SyncResultReport const& report = m_outcome.report;
    if (report.pushed_segments + report.pulled_segments == 0)
        return {};
    auto stats = TRY(load_bandwidth_stats(m_storage, m_vault));
    stats.total_bytes_uploaded += report.bytes_uploaded;
    stats.total_bytes_downloaded += report.bytes_downloaded;
    stats.raw_payload_bytes += m_traffic.raw_payload_bytes;
    stats.compressed_bytes += m_traffic.compressed_bytes;
    stats.total_segments_pushed += report.pushed_segments;
    stats.total_segments_pulled += report.pulled_segments;
    stats.estimated_annual_mb = records::SyncBandwidthStats().estimated_annual_mb;
    if (stats.compressed_bytes > 0) {
        constexpr float SEGMENTS_A_YEAR = 8000;
        constexpr float MIB = 1024 * 1024;
        stats.compression_ratio = float(stats.raw_payload_bytes) / float(stats.compressed_bytes);
        if (stats.total_segments_pushed > 0)
            stats.estimated_annual_mb =
                std::clamp(float(stats.compressed_bytes) / float(stats.total_segments_pushed) * SEGMENTS_A_YEAR / MIB,
                    0.5F, 15.0F);
    }
    return storage::set_setting(m_storage, "sync_stats_" + m_vault.text(), records::serialize(stats));
}

void Round::note(std::string_view event, std::string const& text)
{
    log::info(TARGET, "{}", text);
    storage::note_audit_event(m_storage, m_vault, event, text);
}

Result<RoundOutcome> Round::run()
{
    if (auto const right = storage::sync::bring_back_future_stamps(m_storage); !right)
        log::warn(TARGET, "Stamps of a clock that was ahead stay as they are: {}", right.error().message);
    m_outcome.report.vault_id = m_vault.text();
    m_outcome.report.latest_hlc = m_storage.hlc().latest();
    TRY(load_keys());
    TRY(list_others());
    TRY(refuse_lost_store());
    if (auto const refused = refuse_strangers(); !refused) {
        bool const is_for_keys = refused.error().code == ErrorCode::Locked;
        for (std::string const& device : is_for_keys ? m_others : std::vector<std::string>()) {
            auto const key = key_of(device);
            if (key && *key && !has_key((*key)->key_check))
                m_outcome.unopened_devices.push_back(device);
        }
        m_outcome.failure = refused.error();
        return std::move(m_outcome);
    }
    TRY(note_right_clocks());
    for (std::string const& device : m_others) {
        auto const pulled = pull(device, {});
        if (!pulled && pulled.error().code == ErrorCode::Cancelled)
            return fail(pulled.error());
        if (!pulled) // the others are still heard, and what is new here leaves
            m_outcome.failure = pulled.error();
    }
    TRY(take_over_waiting());
    if (m_checks_own_files && TRY(m_storage.write(m_vault, [&](Connection& db) {
            return storage::sync::note_absent_peers(db, m_vault, m_others);
        })))
        m_sent.again_from = ""; // nobody else tells a new computer what the absent one wrote
    if (!m_context.provider->is_read_only())
        TRY(push());
    if (auto const counted = count_traffic(); !counted)
        log::warn(TARGET, "Failed to update sync bandwidth stats: {}", counted.error().message);
    return std::move(m_outcome);
}

Result<void> Round::join(std::string_view passphrase)
{
    TRY(load_keys());
    TRY(list_others());
    std::vector<SealedArchiveKey> left;
    for (std::string const& device : m_others) {
        if (auto key = TRY(key_of(device)))
            left.push_back(std::move(*key));
    }
    for (SealedArchiveKey const& sealed : left) {
        auto const key = storage::open_archive_key(sealed, passphrase);
        // An old file may lie there yet, or again.
        if (!key
            || std::ranges::any_of(left, [&](auto const& other) { return storage::is_later(other, sealed, *key); }))
            continue;
        // It may open what couldn't be read so far.
        TRY(m_storage.write(m_vault, [&](Connection& db) {
            return db.run("DELETE FROM sync_segment_quarantine WHERE vault_id = ?1", m_vault.text());
        }));
        return storage::take_over_archive_key(m_storage, m_vault, sealed, *key);
    }
    return left.empty() ? fail(ErrorCode::NotFound, "No other computer has left its memory there")
                        : fail(ErrorCode::Invalid, "It doesn't open with this passphrase.");
}

Result<void> Round::leave()
{
    TRY(load_keys());
    TRY(list_others());
    if (!m_others.empty() || m_is_store_empty)
        return {};
    TRY(withdraw());
    m_sent.again_from = ""; // should it share the vault once more
    return save_sent();
}

} // namespace

Result<RoundOutcome> run_sync_round(RoundContext const& context)
{
    return Round(context).run();
}

Result<void> leave_store(RoundContext const& context)
{
    return Round(context).leave();
}

Result<void> join_devices(RoundContext const& context, std::string_view passphrase)
{
    return Round(context).join(passphrase);
}

Result<bool> is_store_used(storage::Storage& storage, VaultId const& vault)
{
    return TRY(storage::get_setting(storage, used_setting(vault))) == "true";
}

Result<void> begin_with_new_store(storage::Storage& storage, VaultId const& vault)
{
    return storage::set_setting(storage, used_setting(vault), "");
}

} // namespace vembra::sync
