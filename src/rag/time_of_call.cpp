#include "rag/time_of_call.h"

#include "base/pattern.h"
#include "base/text.h"
#include "collector/call.h"
#include "rag/candidate.h"
#include "storage/activity/sessions.h"

#include <algorithm>

namespace vembra::rag {

// In programs for calls people write to each other, too, but not for that long in one window.
static bool was_call(records::ActivitySession const& session)
{
    constexpr int64_t SHORTEST_SECONDS = 300;
    collector::SoundingProgram const program {.app_name = session.app_name,
        .is_in_front = true,
        .title = session.window_title,
        .page_host = session.url_domain.value_or("")};
    return session.duration_seconds >= SHORTEST_SECONDS && collector::find_call({program}, std::nullopt, 0);
}

void take_time_of_call(int64_t now_ms, VaultReader& vault, ScopeDirectives& scope)
{
    constexpr int64_t BESIDE_MS = HOUR_MS;
    constexpr int64_t BREAK_MS = 15 * MINUTE_MS; // in which something else was looked at
    constexpr size_t MOST_READ = 2000;
    static Pattern const CALL(
        R"((?i)\b(before|after|during|in|vor|nach|während) (?:the|my|our|last|de[mrs]|meine[mrs]?|)"
        R"(unsere[mrs]?|letzte[mnr]?| )+(?:video ?)?(?:call|meeting|anruf|besprechung|gespräch)s?\b)");
    auto const match = CALL.find(scope.clean_query);
    if (!match)
        return;
    std::string const where = text::lower((*match)[1]);
    std::optional<int64_t> start;
    int64_t end = 0;
    for (records::ActivitySession const& session : vault.read([&](storage::Storage& storage) { // the last first
             return storage::list_sessions_overlapping(storage, vault.vault(),
                 scope.start_ms.value_or(now_ms - 7 * DAY_MS), scope.end_ms.value_or(now_ms), MOST_READ);
         })) {
        if (!was_call(session))
            continue;
        if (start && *start - epoch_ms(session.end_time) > BREAK_MS)
            break;
        end = std::max(end, epoch_ms(session.end_time));
        start = epoch_ms(session.start_time);
    }
    if (!start)
        return;
    bool const is_before = where == "before" || where == "vor", is_after = where == "after" || where == "nach";
    scope.start_ms = is_before ? *start - BESIDE_MS : is_after ? end + 1 : *start;
    scope.end_ms = is_before ? *start : is_after ? end + BESIDE_MS : end;
    scope.clean_query = CALL.replace_all(scope.clean_query, "");
}

} // namespace vembra::rag
