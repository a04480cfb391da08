#include "rag/open_ends.h"

#include "base/date_text.h"
#include "base/lists.h"
#include "base/text.h"
#include "rag/candidate.h"
#include "rag/query/due_days.h"
#include "rag/query/own_work.h"
#include "rag/query/phrases.h"
#include "records/knowledge.h"
#include "records/meetings.h"
#include "storage/meetings/meetings.h"
#include "storage/search/readable_rows.h"

#include <algorithm>
#include <fmt/format.h>

namespace vembra::rag {

namespace {
constexpr std::string_view DUE[] = {
    "due", "overdue", "deadline", "deadlines", "fällig", "überfällig", "frist", "fristen"};
constexpr std::string_view OWED[] = {"action items", "open tasks", "my tasks", "open ends", "open loops", "to-dos",
    "todos", "promise", "promised", "have to do", "offene aufgaben", "offenen aufgaben", "meine aufgaben",
    "versprochen", "erledigen"};
constexpr std::string_view ASKING[] = {"due", "overdue", "deadline", "deadlines", "action", "item", "items", "open",
    "task", "tasks", "ends", "loops", "to-dos", "todos", "promise", "promised", "coming", "upcoming", "next", "still",
    "until", "before", "anything", "tomorrow", "fällig", "überfällig", "frist", "fristen", "offene", "offenen",
    "aufgaben", "versprochen", "erledigen", "muss", "morgen", "nächste", "nächsten", "noch"};

struct OpenEnd {
    std::optional<int64_t> due_ms;
    records::ChatCitation citation;
    std::string belongs_to; // who promised it, and where
};

struct Days {
    int64_t from_ms;
    int64_t until_ms;
};

// What is overdue is due today, too.
std::optional<Days> asked_days(Question const& question, TimeZone const& zone)
{
    constexpr std::string_view OVERDUE[] = {"overdue", "überfällig"};
    constexpr std::string_view UNTIL[] = {"by", "until", "before", "bis", "vor"};
    constexpr std::string_view THIS_WEEK[] = {"this week", "diese woche", "dieser woche"};
    constexpr std::string_view NEXT_WEEK[] = {"next week", "nächste woche", "nächster woche"};
    constexpr std::string_view THIS_MONTH[] = {"this month", "diesen monat", "diesem monat"};
    int64_t const today = question.today_ms;
    CivilTime const date = zone.civil(today);
    int const to_monday = 7 - date.weekday();
    if (contains_any_phrase_bounded(question.lowered, OVERDUE))
        return Days {0, today};
    if (contains_any_phrase_bounded(question.lowered, THIS_WEEK))
        return Days {0, zone.start_of_day(today, to_monday)};
    if (contains_any_phrase_bounded(question.lowered, NEXT_WEEK))
        return Days {zone.start_of_day(today, to_monday), zone.start_of_day(today, to_monday + 7)};
    if (contains_any_phrase_bounded(question.lowered, THIS_MONTH))
        return Days {0, zone.ms({date.year, date.month + 1, 1})};
    auto const day = due_time(question.lowered, today, zone);
    if (!day)
        return std::nullopt;
    int64_t const start = zone.start_of_day(*day);
    bool const is_until = start == today || contains_any_phrase_bounded(question.lowered, UNTIL);
    return Days {is_until ? 0 : start, zone.start_of_day(*day, 1)};
}

std::vector<OpenEnd> of_meetings(VaultReader& vault)
{
    constexpr size_t MOST = 500;
    return vault.read_rows([&](storage::Connection& db,
                               storage::ColumnCipher const& cipher) -> Result<std::vector<OpenEnd>> {
        std::vector<OpenEnd> found;
        for (records::MeetingActionItemRecord const& item : TRY(storage::list_open_action_items(db, cipher, MOST))) {
            auto const meeting = TRY(storage::get_meeting(db, cipher, item.meeting_id));
            if (!meeting || text::trim(item.description).empty())
                continue;
            std::string const owner = item.owner_label.value_or("");
            bool const is_told = owner.empty() || text::contains(item.description, owner);
            found.push_back({item.due_at_ms,
                {.source_kind = "Meeting",
                    .title = "Meeting: " + meeting->title,
                    .file_path_or_url = fmt::format("vembra://vault/{}/meetings/{}", vault.vault().text(), meeting->id),
                    .snippet = is_told ? item.description : fmt::format("{}: {}", owner, item.description),
                    .timestamp_ms = meeting->started_at_ms},
                fmt::format("{} {}", owner, meeting->title)});
        }
        return found;
    });
}

std::vector<OpenEnd> of_notes(VaultReader& vault, TimeZone const& zone)
{
    std::vector<OpenEnd> found;
    for (records::DecisionOrNote const &note :
        vault.read_rows([&](storage::Connection&db, storage::ColumnCipher const&cipher) {
            return storage::load_readable<records::DecisionOrNote>(db, cipher,
                "WHERE vault_id = ?1 AND category IN ('open_loop', 'task', 'commitment') ORDER BY created_at DESC",
                cipher.vault().text());
        }))
        found.push_back({due_time(fmt::format("{} {}", note.title, note.content), epoch_ms(note.created_at), zone),
            {.source_kind = "Decision",
                .title = note.title,
                .file_path_or_url = fmt::format("vembra://vault/{}/decisions/{}", vault.vault().text(), note.id),
                .snippet = note.content,
                .timestamp_ms = epoch_ms(note.created_at)},
            note.project_name.value_or("")});
    return found;
}
} // namespace

std::vector<records::ChatCitation> open_ends(Question const& question, TimeZone const& zone, VaultReader& vault)
{
    bool const needs_day = contains_any_phrase_bounded(question.lowered, DUE);
    if (question.scope.active_window || (!needs_day && !contains_any_phrase_bounded(question.lowered, OWED)))
        return {};
    storage::QuestionWords words = storage::question_words(question.lowered);
    drop_time_and_work(true, words);
    std::erase_if(words, [](storage::QuestionWord const& word) { return is_one_of(word.written, ASKING); });

    std::vector<OpenEnd> found = of_meetings(vault);
    std::ranges::move(of_notes(vault, zone), std::back_inserter(found));
    auto const days = asked_days(question, zone);
    std::erase_if(found, [&](OpenEnd const& one) {
        if (needs_day && !one.due_ms)
            return true;
        std::vector<bool> named(words.size());
        for (storage::WordPlace const& place : find_words(words, one.belongs_to))
            named[place.word] = true;
        bool const is_then = !days || (one.due_ms && *one.due_ms >= days->from_ms && *one.due_ms < days->until_ms);
        return !is_then || std::ranges::find(named, false) != named.end();
    });
    std::ranges::stable_sort(found, {}, [](OpenEnd const& one) { return one.due_ms.value_or(INT64_MAX); });
    std::vector<records::ChatCitation> citations;
    for (OpenEnd& one : found) {
        if (one.due_ms)
            one.citation.snippet += " (due " + date_text(zone.civil(*one.due_ms)) + ")";
        citations.push_back(std::move(one.citation));
    }
    return citations;
}

} // namespace vembra::rag
