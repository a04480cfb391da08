#include "rag/timeline.h"

#include "base/lists.h"
#include "rag/heads/activity.h"
#include "rag/query/intents.h"
#include "rag/scope_checks.h"
#include "storage/activity/sessions.h"

#include <algorithm>
#include <fmt/format.h>
#include <unordered_set>

namespace vembra::rag {

namespace {
using records::ActivitySession;

constexpr size_t MOST_READ = 2000;
constexpr size_t MOST_LISTED = 60;
constexpr int64_t LATELY_MS = 7 * DAY_MS;

struct Entry {
    RetrievalCandidate candidate;
    int64_t end_ms = 0;
};

std::string clock(int64_t ms, TimeZone const& zone, bool with_date)
{
    constexpr std::string_view DAYS[] = {"Mon", "Tue", "Wed", "Thu", "Fri", "Sat", "Sun"};
    CivilTime const time = zone.civil(ms);
    std::string const date =
        with_date ? fmt::format("{} {:02}-{:02} ", DAYS[time.weekday()], time.month, time.day) : "";
    return fmt::format("{}{:02}:{:02}", date, time.hour, time.minute);
}

// A window that the user came back to is one entry for each day.
void add(std::vector<Entry>& entries, ActivitySession const& session, TimeZone const& zone)
{
    RetrievalCandidate candidate = heads::candidate_of(session);
    int64_t const end = std::max(epoch_ms(session.end_time), candidate.timestamp_ms);
    for (Entry& known : entries) {
        if (known.candidate.title == candidate.title
            && zone.start_of_day(known.candidate.timestamp_ms) == zone.start_of_day(candidate.timestamp_ms)) {
            known.end_ms = std::max(known.end_ms, end);
            return;
        }
    }
    entries.push_back({std::move(candidate), end});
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
        add(entries, session, zone);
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
        std::ranges::stable_sort(entries, std::greater(),
            [](Entry const& entry) { return std::max(entry.end_ms, entry.candidate.timestamp_ms); });

    RetrievalResult result;
    bool const with_date = end - start > DAY_MS + HOUR_MS;
    for (Entry& entry : entries) {
        if (result.passages.size() == MOST_LISTED)
            break;
        std::string when = clock(entry.candidate.timestamp_ms, zone, with_date);
        if (entry.end_ms - entry.candidate.timestamp_ms >= MINUTE_MS)
            when += "–" + clock(entry.end_ms + MINUTE_MS / 2, zone, false); // 10:59:59 is eleven
        entry.candidate.locator_label = std::move(when);
        result.passages.push_back(citation_of(entry.candidate, 1));
        result.passages.back().citation_index = result.passages.size();
    }
    return result;
}

} // namespace vembra::rag
