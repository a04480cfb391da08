#include "connectors/calendar.h"

#include "base/lists.h"
#include "base/text.h"
#include "base/time.h"
#include "connectors/outside_text.h"
#include "connectors/service.h"
#include "net/json_request.h"
#include "net/url.h"
#include "records/record.h"
#include "rules/privacy.h"
#include "storage/databases/care.h"
#include "storage/storage.h"
#include "storage/vaults/protected_settings.h"

#include <algorithm>
#include <fmt/format.h>
#include <mutex>

namespace vembra::connectors {

using net::Json;
using net::part_at;
using net::text_at;
using Events = std::vector<CalendarEventRecord>;

records::EnumTexts const& texts_of(CalendarProvider)
{
    static records::EnumTexts const texts {.names = {"google", "outlook"}};
    return texts;
}

records::RecordTable const& CalendarEventRecord::record()
{
    using E = CalendarEventRecord;
    using records::field;
    static records::RecordTable const table("CalendarEventRecord", "",
        {field(&E::event_id, "event_id"), field(&E::provider, "provider"), field(&E::title, "title"),
            field(&E::start_ms, "start_ms"), field(&E::end_ms, "end_ms"), field(&E::attendees, "attendees"),
            field(&E::meeting_url, "meeting_url").or_default()});
    return table;
}

namespace {
// How a calendar is asked, and where its answer has what.
struct Calendar {
    std::string_view name;
    std::string_view json_error;
    std::string net::Endpoints::*origin;
    char const* query;
    char const* events;
    char const* title;
    char const* meeting_url;
    std::vector<char const*> attendee; // the first that is there
    bool is_utc_without_zone = false;
};
Calendar const& calendar_of(CalendarProvider provider)
{
    static Calendar const GOOGLE {.name = "Google Calendar",
        .json_error = "Calendar JSON: ",
        .origin = &net::Endpoints::google,
        .query = "/calendar/v3/calendars/primary/events?singleEvents=true&orderBy=startTime&timeMin={}&timeMax={}",
        .events = "/items",
        .title = "/summary",
        .meeting_url = "/hangoutLink",
        .attendee = {"/displayName", "/email"}};
    // What comes without an order may leave out today, and 25 meetings are less than some have in a week.
    static Calendar const OUTLOOK {.name = "Outlook Calendar",
        .json_error = "Outlook JSON: ",
        .origin = &net::Endpoints::microsoft,
        .query = "/v1.0/me/calendarView?startDateTime={}&endDateTime={}&$top=250&$orderby=start/dateTime",
        .events = "/value",
        .title = "/subject",
        .meeting_url = "/onlineMeeting/joinUrl",
        .attendee = {"/emailAddress/name", "/emailAddress/address"},
        .is_utc_without_zone = true};
    return provider == CalendarProvider::Google ? GOOGLE : OUTLOOK;
}

std::optional<int64_t> time_at(Json const& event, char const* pointer, bool is_utc_without_zone)
{
    std::string const text(text::trim(text_at(event, pointer)));
    auto const time = moment(text);
    return time || !is_utc_without_zone ? time : moment(text + "Z");
}

std::optional<CalendarEventRecord> event_of(Json const& entry, CalendarProvider provider, Calendar const& calendar)
{
    constexpr int64_t USUAL_MS = 30 * MINUTE_MS;
    auto const start = time_at(entry, "/start/dateTime", calendar.is_utc_without_zone);
    CalendarEventRecord event {.event_id = text_at(entry, "/id"), .provider = provider};
    if (!start || *start <= 0 || event.event_id.empty() || part_at(entry, "/isAllDay") == true
        || part_at(entry, "/isCancelled") == true)
        return std::nullopt;
    event.title = line_from_outside(text_at(entry, calendar.title)); // anybody can invite the user
    if (event.title.empty())
        event.title = "Meeting";
    event.start_ms = *start;
    event.end_ms = time_at(entry, "/end/dateTime", calendar.is_utc_without_zone).value_or(*start + USUAL_MS);
    for (Json const& attendee : part_at(entry, "/attendees")) {
        for (char const* const pointer : calendar.attendee) {
            if (part_at(attendee, pointer).is_null())
                continue;
            if (std::string name = line_from_outside(text_at(attendee, pointer)); !name.empty())
                event.attendees.push_back(std::move(name));
            break;
        }
    }
    if (std::string url = web_address(text_at(entry, calendar.meeting_url));
        !url.empty() && !rules::is_url_blocked(url))
        event.meeting_url = std::move(url);
    return event;
}
} // namespace

static std::string setting_of(VaultId const& vault)
{
    return "connector_calendar_events_v1:" + vault.text();
}

Result<Events> calendar_events(storage::Storage& storage, VaultId const& vault)
{
    auto const stored = TRY(storage::get_protected_setting(storage, setting_of(vault)));
    return stored ? records::deserialize<Events>(text_of(stored->view())) : Events();
}

static Result<void> change_events(
    storage::Storage& storage, VaultId const& vault, std::function<void(Events&)> const& change)
{
    static std::mutex one_at_a_time;
    std::lock_guard const lock(one_at_a_time);
    Events const before = TRY(calendar_events(storage, vault));
    Events events = before;
    change(events);
    if (events == before)
        return {};
    std::ranges::stable_sort(events, {}, &CalendarEventRecord::start_ms);
    if (auto saved = storage::set_protected_setting(storage, setting_of(vault), bytes_of(records::serialize(events)));
        !saved)
        return fail(std::move(saved).error().prefixed("Save calendar events: "));
    return {};
}

bool is_kept_out(CalendarEventRecord const& event)
{
    return rules::is_name_blocked(event.title) || std::ranges::any_of(event.attendees, rules::is_name_blocked);
}

Result<uint64_t> fetch_events(
    storage::Storage& storage, VaultId const& vault, Session& session, CalendarProvider provider)
{
    Calendar const& calendar = calendar_of(provider);
    int64_t const now_ms = storage.clock().now_ms();
    std::string const url = session.endpoints().*calendar.origin
        + fmt::format(fmt::runtime(calendar.query), net::percent_encoded(utc_text(now_ms)),
            net::percent_encoded(utc_text(now_ms + 7 * DAY_MS)));
    Json const answer = TRY(session.ask({.url = url},
        {fmt::format("{} sync failed: ", calendar.name), fmt::format("{} HTTP ", calendar.name),
            std::string(calendar.json_error)}));

    Json const& entries = part_at(answer, calendar.events);
    if (!entries.is_array()) // which would look like a week without meetings
        return fail(ErrorCode::Unreadable, fmt::format("{}the answer has no events", calendar.json_error));

    Events known = TRY(calendar_events(storage, vault));
    std::erase_if(known, [&](CalendarEventRecord const& event) { return event.provider != provider; });
    Events events;
    for (CalendarEventRecord const& event : known) {
        if (event.end_ms <= now_ms && event.start_ms > now_ms - DAY_MS)
            events.push_back(event);
    }
    uint64_t changes = 0;
    for (Json const& entry : entries) {
        if (auto event = event_of(entry, provider, calendar); event && !is_kept_out(*event)) {
            changes += !is_one_of(*event, known);
            // It may have been put off after its time.
            std::erase_if(events, [&](CalendarEventRecord const& other) { return other.event_id == event->event_id; });
            events.push_back(std::move(*event));
        }
    }
    TRY(change_events(storage, vault, [&](Events& all) { // what another calendar has brought stays as it is
        std::erase_if(all, [&](CalendarEventRecord const& event) { return event.provider == provider; });
        std::ranges::move(events, std::back_inserter(all));
    }));
    return changes;
}

Result<void> forget_events(
    storage::Storage& storage, VaultId const& vault, std::function<bool(CalendarEventRecord const&)> const& is_unwanted)
{
    bool is_any = false;
    TRY(change_events(storage, vault, [&](Events& events) { is_any = std::erase_if(events, is_unwanted) > 0; }));
    if (!is_any)
        return {};
    auto const compacted = storage.compact_system();
    storage::erase_from_system_copies(storage);
    return compacted;
}

} // namespace vembra::connectors
