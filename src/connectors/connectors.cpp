#include "connectors/connectors.h"

#include "base/log.h"
#include "base/secret_bytes.h"
#include "base/text.h"
#include "base/time.h"
#include "connectors/calendar.h"
#include "connectors/kept_items.h"
#include "connectors/notes_folder.h"
#include "connectors/service.h"
#include "connectors/sync_state.h"
#include "connectors/synced_items.h"
#include "net/account_portal.h"
#include "net/json_request.h"
#include "records/record.h"
#include "rules/privacy.h"
#include "storage/erasure/purge.h"
#include "storage/storage.h"
#include "vector/embedder.h"

#include <algorithm>
#include <fmt/format.h>
#include <map>
#include <set>

namespace vembra::connectors {

static constexpr std::string_view LOG = "vembra::connectors";

records::RecordTable const& ConnectorStatus::record()
{
    using S = ConnectorStatus;
    using records::field;
    static records::RecordTable const table("ConnectorStatus", "",
        {field(&S::kind, "kind"), field(&S::label, "label"), field(&S::configured, "configured"),
            field(&S::name, "name"), field(&S::detail, "detail"), field(&S::brought_ms, "brought_ms"),
            field(&S::items, "items"), field(&S::problem, "problem"), field(&S::signs_in, "signs_in")});
    return table;
}

Connectors::Connectors(std::shared_ptr<storage::Storage> storage, ingestor::Ingestor& ingestor,
    std::shared_ptr<vector::Embedder> embedder, net::Outside outside)
    : m_storage(std::move(storage))
    , m_ingestor(ingestor)
    , m_embedder(std::move(embedder))
    , m_outside(std::move(outside))
{
}

static std::string row_of(ConnectorKind kind, Source const& source)
{
    return source.name.empty() ? std::string(names_of(kind).name)
                               : fmt::format("{}/{}", names_of(kind).name, source.name);
}

// What failed, and what helps. The rest of the program hears the error itself.
static std::string in_words(ConnectorKind kind, Error const& error, bool is_refused)
{
    std::string_view const name = names_of(kind).called;
    if (is_refused)
        return fmt::format("{} no longer takes this sign-in. Connect it again; what it brought is kept.", name);
    switch (error.code) {
    case ErrorCode::Busy:
        return fmt::format("{} asks for a pause. The rest comes by itself.", name);
    case ErrorCode::Network:
        return fmt::format("{} can't be reached. What is missing comes once it can.", name);
    default:
        return error.message;
    }
}

std::vector<ConnectorStatus> Connectors::statuses(VaultId const& vault)
{
    bool const has_portal = !net::account_api_base_url(m_outside.endpoints).empty();
    std::vector<ConnectorStatus> statuses;
    for (int i = 0; i < KINDS; ++i) {
        auto const kind = ConnectorKind(i);
        ConnectorStatus& status = statuses.emplace_back();
        status.kind = kind;
        status.label = names_of(kind).label;
        status.name = names_of(kind).called;
        status.signs_in = has_portal && kind != ConnectorKind::Obsidian && kind != ConnectorKind::Mv3Clipper;
        if (kind == ConnectorKind::Mv3Clipper) {
            auto const token = clipper_token(*m_storage);
            status.configured = token && *token;
        } else if (auto const credentials = load_oauth_bundle(*m_storage, kind); !credentials) {
            status.problem = credentials.error().message;
        } else if (*credentials) {
            status.configured = true;
            for (auto const& detail : {(*credentials)->workspace_name, (*credentials)->workspace_url}) {
                if (!status.detail && !blank_if_missing(detail).empty())
                    status.detail = blank_if_missing(detail);
            }
        }
        if (auto const kept = count_kept_items(*m_storage, vault, kind)) {
            status.items = kept->count;
            status.brought_ms = kept->brought_ms;
        }
        std::lock_guard const lock(m_states[size_t(i)].mutex);
        if ((status.configured || kind == ConnectorKind::Mv3Clipper) && m_states[size_t(i)].problem)
            status.problem = m_states[size_t(i)].problem;
    }
    return statuses;
}

Result<void> Connectors::connect(ConnectorKind kind, std::string_view secret)
{
    State& state = m_states[size_t(kind)];
    std::scoped_lock const lock(state.credentials, state.mutex);
    state.running.request_stop(); // it may be somebody else's from now on
    TRY(store_connector_secret(*m_storage, kind, secret));
    state.problem.reset();
    state.next_ms = 0;
    return {};
}

Result<void> Connectors::choose_workspace(ConnectorKind kind, std::string_view name)
{
    ConnectorOAuthBundle credentials = TRY(load_fresh_credentials(kind));
    credentials.workspace_name = name;
    WipedText const json(records::serialize(credentials));
    return connect(kind, json.text());
}

Result<void> Connectors::disconnect(ConnectorKind kind)
{
    State& state = m_states[size_t(kind)];
    std::scoped_lock const lock(state.credentials, state.mutex);
    state.running.request_stop();
    return forget_connector_secret(*m_storage, kind);
}

Result<std::string> Connectors::pair_clipper()
{
    std::lock_guard const one_at_a_time(m_states[size_t(ConnectorKind::Mv3Clipper)].credentials);
    std::string token = TRY(connectors::pair_clipper(*m_storage));
    std::lock_guard const lock(m_clipper_mutex);
    m_clipper_token = SecretBytes(bytes_of(token));
    return token;
}

Result<void> Connectors::load_clipper_token()
{
    std::lock_guard const one_at_a_time(m_states[size_t(ConnectorKind::Mv3Clipper)].credentials);
    auto token = TRY(clipper_token(*m_storage));
    std::lock_guard const lock(m_clipper_mutex);
    m_clipper_token = token ? std::move(*token) : SecretBytes();
    return {};
}

bool Connectors::is_clipper_token(std::string_view shown) const
{
    std::lock_guard const lock(m_clipper_mutex);
    return !m_clipper_token.empty() && m_clipper_token == bytes_of(shown);
}

void Connectors::set_clipper_problem(std::optional<std::string> problem)
{
    State& state = m_states[size_t(ConnectorKind::Mv3Clipper)];
    std::lock_guard const lock(state.mutex);
    state.problem = std::move(problem);
}

Result<void> Connectors::forget(ConnectorKind kind, VaultId const& vault, storage::ErasurePreview* preview)
{
    std::unique_lock lock(m_states[size_t(kind)].fetching, std::defer_lock);
    if (!preview)
        lock.lock(); // or half of it would come again
    return forget_kept_items(*m_storage, vault, kind, preview);
}

std::vector<ConnectorKind> Connectors::due()
{
    std::vector<ConnectorKind> kinds;
    int64_t const now_ms = m_storage->clock().now_ms();
    for (int i = 0; i < KINDS; ++i) {
        State& state = m_states[size_t(i)];
        std::unique_lock lock(state.mutex);
        bool const is_its_turn = state.next_ms <= now_ms;
        lock.unlock();
        auto const credentials = is_its_turn ? load_oauth_bundle(*m_storage, ConnectorKind(i)) : std::nullopt;
        if (credentials && *credentials)
            kinds.push_back(ConnectorKind(i));
    }
    return kinds;
}

void Connectors::end_fetching()
{
    for (State& state : m_states) {
        std::unique_lock lock(state.mutex);
        state.running.request_stop();
        lock.unlock();
        std::lock_guard const until_its_end(state.fetching);
    }
}

Result<ConnectorOAuthBundle> Connectors::load_fresh_credentials(ConnectorKind kind)
{
    bool is_refused = false;
    return load_credentials(kind, is_refused);
}

Result<ConnectorOAuthBundle> Connectors::load_credentials(ConnectorKind kind, bool& is_refused)
{
    constexpr int64_t BEFORE_ITS_END = 120;
    std::lock_guard const lock(m_states[size_t(kind)].credentials);
    auto credentials = TRY(load_oauth_bundle(*m_storage, kind));
    if (!credentials)
        return fail(ErrorCode::NotFound, fmt::format("Connector {} is not configured yet.", names_of(kind).variant));
    bool const ends = credentials->expires_at_unix
        && m_storage->clock().now_ms() / SECOND_MS + BEFORE_ITS_END >= *credentials->expires_at_unix;
    if (ends && !blank_if_missing(credentials->refresh_token).empty()) {
        static ConnectorOAuthBundle const NONE;
        Session portal(m_outside, m_storage->clock(), NONE, {});
        auto const renewed = renew(portal, kind, *credentials);
        is_refused = portal.is_refused();
        TRY(renewed);
    }
    return std::move(*credentials);
}

Result<void> Connectors::renew(Session& portal, ConnectorKind kind, ConnectorOAuthBundle& credentials)
{
    net::Json const answer =
        TRY(portal.ask(net::json_post(net::account_api_base_url(m_outside.endpoints) + "/api/connectors/oauth/refresh",
                           {{"provider", names_of(kind).provider}, {"refreshToken", *credentials.refresh_token}}),
            {"Connector token refresh failed: ", "Connector token refresh HTTP ", "Connector token refresh JSON: "}));
    auto renewed = records::deserialize<ConnectorOAuthBundle>(answer.dump());
    if (!renewed) // the reader's own words may quote a token
        return fail("Connector token refresh JSON: it holds no access token");
    if (text::trim(renewed->access_token).empty())
        return fail("Connector token refresh returned empty access token");
    renewed->settle_expiry(m_storage->clock());
    credentials.access_token = renewed->access_token;
    credentials.expires_at_unix = renewed->expires_at_unix;
    credentials.expires_in.reset();
    if (!blank_if_missing(renewed->refresh_token).empty())
        credentials.refresh_token = renewed->refresh_token;
    WipedText const json(records::serialize(credentials));
    return store_connector_secret(*m_storage, kind, json.text());
}

// What one time has seen of a service.
struct Connectors::Pass {
    Session& session;
    ConnectorKind const kind;
    VaultId const& vault;
    uint64_t changes = 0;
    std::string erased_before = {}; // in the service's own times
    std::string newest = {};
    std::set<std::string> seen = {}; // identifiers
    std::optional<Error> unkept = {}; // why an item couldn't be stored
};

Result<uint64_t> Connectors::fetch(
    ConnectorKind kind, VaultId const& vault, std::optional<std::string> const& target, std::stop_token stop)
{
    constexpr int64_t USUAL_PAUSE = 15 * 60;
    State& state = m_states[size_t(kind)];
    std::lock_guard const one_at_a_time(state.fetching);
    std::stop_source running;
    std::stop_callback const stop_with_caller(stop, [&running] { running.request_stop(); });
    {
        std::lock_guard const lock(state.mutex);
        state.running = running;
    }
    int64_t pause = 0;
    bool is_refused = false;
    auto const fetched = [&]() -> Result<uint64_t> {
        ConnectorOAuthBundle const credentials = TRY(load_credentials(kind, is_refused));
        Session session(m_outside, m_storage->clock(), credentials, running.get_token());
        auto result = fetch_with(session, kind, vault, blank_if_missing(target));
        pause = session.pause_seconds();
        is_refused = session.is_refused();
        return result;
    }();
    std::lock_guard const lock(state.mutex);
    state.problem.reset();
    if (!fetched && fetched.error().code != ErrorCode::Cancelled)
        state.problem = in_words(kind, fetched.error(), is_refused);
    state.next_ms = m_storage->clock().now_ms() + (pause > 0 ? pause : USUAL_PAUSE) * SECOND_MS;
    if (is_refused)
        state.next_ms = INT64_MAX; // asking again and again may lock the account
    return fetched;
}

Result<uint64_t> Connectors::fetch_with(
    Session& session, ConnectorKind kind, VaultId const& vault, std::string_view target)
{
    uint64_t changes = 0;
    switch (kind) {
    case ConnectorKind::Mv3Clipper:
        return 0; // clips come when the user sends them
    case ConnectorKind::GoogleCalendar:
        changes = TRY(fetch_events(*m_storage, vault, session, CalendarProvider::Google));
        break;
    case ConnectorKind::OutlookCalendar:
        changes = TRY(fetch_events(*m_storage, vault, session, CalendarProvider::Outlook));
        break;
    case ConnectorKind::Obsidian:
        changes = TRY(fetch_notes(*m_storage, m_ingestor, vault,
            target.empty() ? text::trim(session.credentials().access_token) : target, session.stop()));
        break;
    default:
        return fetch_items(session, kind, vault, target);
    }
    TRY(note_brought_items(*m_storage, vault, kind, changes));
    return changes;
}

Result<uint64_t> Connectors::fetch_items(
    Session& session, ConnectorKind kind, VaultId const& vault, std::string_view target)
{
    Pass pass {session, kind, vault};
    if (auto const time = TRY(m_storage->read(vault, storage::last_crypto_shred_ms)))
        pass.erased_before = text_of_change(kind, *time);
    std::vector<Source> sources = TRY(sources_of(kind, session, target));
    std::erase_if(sources, [](Source const& source) { return rules::is_name_blocked(source.name); });
    // Some services answer once a minute. Then each time reads those that have waited longest.
    std::map<std::string, int64_t> read_ms;
    for (Source const& source : sources) {
        auto const state = TRY(load_sync_state(*m_storage, vault, row_of(kind, source)));
        read_ms[source.name] = state ? state->last_synced_ms : 0;
    }
    std::ranges::stable_sort(sources, {}, [&](Source const& source) { return read_ms[source.name]; });

    Result<void> done;
    size_t complete = 0;
    for (; complete < sources.size() && done; complete += done.has_value())
        done = read(pass, sources[complete]);
    for (size_t i = 0; i < complete && done; ++i)
        done = look_for_the_rest(pass, sources[i]);
    TRY(note_brought_items(*m_storage, vault, kind, pass.changes));
    // A pause in the middle is no failure: the next time goes on there.
    if (!done && (done.error().code != ErrorCode::Busy || (complete == 0 && pass.changes == 0)))
        return fail(done.error());
    if (pass.unkept && pass.changes == 0)
        return fail(*pass.unkept);
    // What the user chose for this time says nothing of the others.
    bool const is_all = target.empty() && !pass.newest.empty() && !pass.unkept;
    auto const cursor = is_all ? std::optional(pass.newest) : std::nullopt;
    TRY(save_sync_state(
        *m_storage, vault, names_of(kind).name, {cursor, m_storage->clock().now_ms(), int64_t(pass.changes)}));
    return pass.changes;
}

// Where reading goes on that had to stop before it met what was known.
struct Rest {
    std::string newest; // change that was read
    std::string from;
};
static Rest rest_of(std::string_view stored)
{
    size_t const end = std::min(stored.find('\n'), stored.size());
    return {std::string(stored.substr(0, end)), std::string(stored.substr(std::min(end + 1, stored.size())))};
}

Result<std::string> Connectors::cursor_of(Pass const& pass, std::string const& row)
{
    auto const state = TRY(load_sync_state(*m_storage, pass.vault, row));
    return state ? state->cursor.value_or("") : "";
}

Result<void> Connectors::save_cursor(Pass const& pass, std::string const& row, std::optional<std::string> cursor)
{
    return save_sync_state(
        *m_storage, pass.vault, row, {std::move(cursor), m_storage->clock().now_ms(), int64_t(pass.changes)});
}

// Reads on until it meets what it knows, so that a week without the service leaves no gap. The first time takes a page.
Result<void> Connectors::read(Pass& pass, Source const& source)
{
    constexpr int MOST_PAGES = 50;
    std::string const row = row_of(pass.kind, source), row_of_rest = row + ":rest";
    std::string known = TRY(cursor_of(pass, row));
    // Whatever claims to be of a later time would hide all that comes until then.
    std::string const latest = text_of_change(pass.kind, m_storage->clock().now_ms() + DAY_MS);
    if (known > latest)
        known.clear();
    Rest rest = rest_of(known.empty() ? "" : TRY(cursor_of(pass, row_of_rest)));
    bool const goes_on = !rest.from.empty();
    rest.newest = std::max(rest.newest, known);
    std::string oldest, first_id, last_id;
    bool are_kept = true;
    for (int pages = 1;; ++pages) {
        auto const page = source.read(rest.from, known);
        if (!page) {
            if (goes_on && !is_passing(page.error())) // it may have forgotten the place
                TRY(save_cursor(pass, row_of_rest, ""));
            return fail(page.error());
        }
        for (SyncedItem const& item : page->items) {
            if (pass.session.stop().stop_requested())
                return fail(ErrorCode::Cancelled, "Stopped");
            pass.seen.insert(item.external_id);
            if (item.changed <= latest)
                rest.newest = std::max(rest.newest, item.changed);
            oldest = oldest.empty() ? item.changed : std::min(oldest, item.changed);
            first_id = first_id.empty() ? item.external_id : std::min(first_id, item.external_id);
            last_id = std::max(last_id, item.external_id);
            auto const kept =
                ingest_synced_item(*m_storage, pass.vault, pass.kind, item, pass.erased_before, m_embedder.get());
            if (kept) {
                pass.changes += *kept;
            } else {
                log::warn(LOG, "An item of {} isn't stored: {}", names_of(pass.kind).name, kept.error().message);
                pass.unkept = kept.error();
                are_kept = false;
            }
        }
        if (page->next.empty() || page->next == rest.from || known.empty() || oldest <= known)
            break;
        rest.from = page->next;
        if (are_kept)
            TRY(save_cursor(pass, row_of_rest, rest.newest + "\n" + rest.from));
        TRY(save_cursor(pass, row, std::nullopt)); // others have waited longer now
        if (pages == MOST_PAGES)
            return {};
    }
    if (source.is_gapless && !first_id.empty())
        TRY(erase_unseen(
            pass, source, [&](std::string const& id) { return id > first_id && (!goes_on || id < last_id); }));
    if (!rest.from.empty())
        TRY(save_cursor(pass, row_of_rest, ""));
    pass.newest = std::max(pass.newest, rest.newest);
    return save_cursor(pass, row, are_kept && !rest.newest.empty() ? std::optional(rest.newest) : std::nullopt);
}

// What is stored of a source, wasn't met this time and is gone there.
Result<void> Connectors::erase_unseen(
    Pass& pass, Source const& source, std::function<bool(std::string const& external_id)> const& is_gone)
{
    std::vector<std::string> gone;
    for (StoredItem const& item : TRY(list_synced_items(*m_storage, pass.vault, pass.kind, source.id_prefix))) {
        if (!pass.seen.contains(item.external_id) && is_gone(item.external_id))
            gone.push_back(item.artifact_id);
    }
    pass.changes += gone.size();
    return erase_synced_items(*m_storage, pass.vault, gone, fmt::format("Gone from {}", names_of(pass.kind).called));
}

// Each time asks for some of what wasn't met, and the next time for those behind them.
Result<void> Connectors::look_for_the_rest(Pass& pass, Source const& source)
{
    constexpr int ASKED_EACH_TIME = 50;
    if (!source.has)
        return {};
    std::string const row = row_of(pass.kind, source) + ":asked";
    std::string last = TRY(cursor_of(pass, row));
    auto stored = TRY(list_synced_items(*m_storage, pass.vault, pass.kind, source.id_prefix));
    std::erase_if(stored, [&](StoredItem const& item) { return pass.seen.contains(item.external_id); });
    std::ranges::sort(stored, {}, &StoredItem::external_id);
    std::ranges::rotate(stored, std::ranges::upper_bound(stored, last, {}, &StoredItem::external_id));
    stored.resize(std::min<size_t>(stored.size(), ASKED_EACH_TIME));

    std::set<std::string> gone;
    Result<void> asked;
    for (StoredItem const& item : stored) {
        auto const has = source.has(item.external_id);
        if (!has) {
            asked = fail(has.error());
            break;
        }
        if (!*has)
            gone.insert(item.external_id);
        last = item.external_id;
    }
    TRY(erase_unseen(pass, source, [&](std::string const& id) { return gone.contains(id); }));
    TRY(save_cursor(pass, row, last));
    return asked;
}

} // namespace vembra::connectors
