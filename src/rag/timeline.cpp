#include "rag/timeline.h"

#include "base/lists.h"
#include "rag/heads/activity.h"
#include "rag/query/intents.h"
#include "rag/scope_checks.h"
#include "storage/activity/sessions.h"

#include <algorithm>
#include <fmt/format.h>
#include <ranges>
#include <unordered_set>

namespace vembra::rag {

namespace {
using records::ActivitySession;

constexpr size_t MOST_READ = 2000;
constexpr size_t MOST_LISTED = 60;
constexpr int64_t LATELY_MS = 7 * DAY_MS;

struct Stay {
    int64_t start_ms;
    int64_t end_ms;
};
struct Entry {
    RetrievalCandidate candidate;
    std::vector<Stay> stays = {}; // in a window

    int64_t end_ms() const { return stays.empty() ? candidate.timestamp_ms : stays.back().end_ms; }
};

std::string clock(int64_t ms, TimeZone const& zone, bool with_date)
{
    constexpr std::string_view DAYS[] = {"Mon", "Tue", "Wed", "Thu", "Fri", "Sat", "Sun"};
    CivilTime const time = zone.civil(ms);
    std::string const date =
        with_date ? fmt::format("{} {:02}-{:02} ", DAYS[time.weekday()], time.month, time.day) : "";
    return fmt::format("{}{:02}:{:02}", date, time.hour, time.minute);
}

// "08:30–09:15, 14:00–15:00"
std::string told_time(Entry const& entry, TimeZone const& zone, bool with_date)
{
    constexpr size_t MOST = 4;
    std::string told;
    for (Stay const& stay : entry.stays | std::views::take(MOST)) {
        told += (told.empty() ? "" : ", ") + clock(stay.start_ms, zone, with_date && told.empty());
        if (stay.end_ms - stay.start_ms >= MINUTE_MS)
            told += "–" + clock(stay.end_ms + MINUTE_MS / 2, zone, false); // 10:59:59 is eleven
    }
    if (entry.stays.size() > MOST)
        told += " and later";
    return told.empty() ? clock(entry.candidate.timestamp_ms, zone, with_date) : told;
}

// A window that the user came back to is one entry for each day. It may have been open before the time that is asked
// for.
void add(std::vector<Entry>& entries, ActivitySession const& session, int64_t asked_from_ms, TimeZone const& zone)
{
    constexpr int64_t SHORT_BREAK_MS = 5 * MINUTE_MS;
    RetrievalCandidate candidate = heads::candidate_of(session);
    int64_t const start = candidate.timestamp_ms;
    int64_t const end = std::max(epoch_ms(session.end_time), start);
    candidate.timestamp_ms = std::max(start, asked_from_ms);
    for (Entry& known : entries) {
        if (known.candidate.title == candidate.title
            && zone.start_of_day(known.candidate.timestamp_ms) == zone.start_of_day(candidate.timestamp_ms)) {
            if (start - known.end_ms() < SHORT_BREAK_MS)
                known.stays.back().end_ms = std::max(known.end_ms(), end);
            else
                known.stays.push_back({start, end});
            return;
        }
    }
    entries.push_back({std::move(candidate), {{start, end}}});
}
} // namespace

RetrievalResult list_time(Search& search)
{
    Question const& question = search.question;
    int64_t const start = question.scope.start_ms.value_or(question.now_ms - LATELY_MS);
    int64_t const end = question.scope.end_ms.value_or(question.now_ms);
    TimeZone const& zone = search.engine.zone;
    bool const is_handoff = is_handoff_query(question.text); // "where did I leave off?" asks for work only

    std::vector<Entry> entries;
    std::vector<ActivitySession> sessions = search.vault.read([&](storage::Storage& storage) {
        return storage::list_sessions_overlapping(storage, search.vault.vault(), start, end - 1, MOST_READ);
    });
    std::ranges::reverse(sessions);
    for (ActivitySession const& session : sessions)
        add(entries, session, start, zone);
    for (RetrievalCandidate& action : heads::edits_between(search, start, end))
        entries.push_back({std::move(action)});
    auto const documents =
        is_handoff ? std::vector<records::DocumentArtifact>() : search.vault.documents_used_between(start, end);
    std::unordered_set<std::string> places;
    for (Entry const& entry : entries)
        places.insert(entry.candidate.file_path_or_url);
    for (records::DocumentArtifact const& document : documents) {
        if (places.insert(document.file_path_or_url).second)
            entries.push_back({candidate_of(document)});
    }
    std::ranges::stable_sort(entries, {}, [](Entry const& entry) { return entry.candidate.timestamp_ms; });
    search.passages_searched += entries.size();

    std::erase_if(entries, [&](Entry const& entry) { return !is_wanted(question, entry.candidate); });
    if (!question.scope.start_ms && entries.size() > MOST_LISTED) // who doesn't say when means of late
        entries.erase(entries.begin(), entries.end() - MOST_LISTED);
    if (is_handoff) // the last first
        std::ranges::stable_sort(entries, std::greater(), &Entry::end_ms);

    RetrievalResult result;
    bool const with_date = end - start > DAY_MS + HOUR_MS;
    for (Entry& entry : entries) {
        if (result.passages.size() == MOST_LISTED)
            break;
        entry.candidate.locator_label = told_time(entry, zone, with_date);
        if (!entry.stays.empty())
            entry.candidate.timestamp_ms = entry.stays[0].start_ms;
        result.passages.push_back(citation_of(entry.candidate, 1));
        result.passages.back().citation_index = result.passages.size();
    }
    return result;
}

} // namespace vembra::rag
