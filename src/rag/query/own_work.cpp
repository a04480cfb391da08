#include "rag/query/own_work.h"

#include "base/lists.h"
#include "base/text.h"
#include "rag/query/day_names.h"
#include "rag/query/named_dates.h"
#include "rag/query/named_hours.h"
#include "rag/query/phrases.h"

#include <algorithm>

namespace vembra::rag {

namespace {
constexpr std::string_view OWN_WORK[] = {"am i", "was i", "did i", "have i", "i did", "i was", "i worked",
    "my activity", "my sessions", "my focus", "my timeline", "my day", "my week", "my work", "standup", "recap",
    "catch me up", "left off", "habe ich", "hab ich", "ich habe", "war ich", "mein tag", "meinen tag", "meine woche",
    "j'ai", "ai-je", "ai je", "hice", "trabajé", "he trabajado", "he hecho", "ho fatto", "ho lavorato", "ho letto"};
constexpr std::string_view TIME_WORDS[] = {"today", "yesterday", "tonight", "night", "morning", "afternoon", "evening",
    "lunch", "day", "days", "week", "weeks", "month", "months", "hour", "hours", "last", "past", "ago", "earlier",
    "before", "after", "recent", "recently", "couple", "few", "monday", "tuesday", "wednesday", "thursday", "friday",
    "saturday", "sunday", "heute", "gestern", "vorgestern", "woche", "tag", "vormittag", "nachmittag", "abend",
    "montag", "dienstag", "mittwoch", "donnerstag", "freitag", "samstag", "sonntag", "matin", "apres", "midi", "soir"};
constexpr std::string_view WORK_WORDS[] = {"work", "worked", "working", "spend", "spent", "time", "doing", "busy", "up",
    "all", "everything", "things", "something", "activity", "activities", "session", "sessions", "focus", "focused",
    "timeline", "standup", "recap", "summary", "summarize", "list", "get", "got", "go", "going", "exactly", "recap",
    "catch", "leave", "left", "off", "write", "gemacht", "getan", "gearbeitet", "woran", "alles", "fait", "travaille",
    "passe", "quoi", "hice", "trabaje", "trabajado", "hecho", "fatto", "lavorato", "cosa", "ho"};
constexpr std::string_view OPENED_THINGS[] = {"open", "opened", "visit", "visited", "look", "looked", "document",
    "documents", "file", "files", "website", "websites", "page", "pages", "site", "sites", "program", "programs",
    "read", "reading", "thing", "gelesen", "geöffnet", "dokument", "dokumente", "datei", "dateien", "seite", "seiten"};
constexpr std::string_view KIND_WORDS[] = {"decision", "decisions", "decide", "decided", "agree", "agreed", "note",
    "notes", "noted", "meeting", "meetings", "mail", "mails", "email", "emails", "wrote", "write", "written", "file",
    "files", "document", "documents", "spreadsheet", "edit", "edits", "edited", "change", "changed", "changes",
    "website", "article", "make", "made", "record", "recorded", "list", "all", "view", "get", "recent", "latest",
    "projects", "repositories", "repos", "track", "tracked", "tracking"};
constexpr double KIND_WEIGHT = 0.25;
constexpr std::string_view DAY_BEFORE_YESTERDAY[] = {"day before yesterday", "vorgestern"};
constexpr std::string_view YESTERDAY[] = {"yesterday", "last night", "gestern"};
constexpr std::string_view TODAY[] = {"today", "heute"};
constexpr std::string_view THIS_WEEK[] = {"this week", "diese woche", "dieser woche"};
constexpr std::string_view WEEKDAYS[][2] = {{"monday", "montag"}, {"tuesday", "dienstag"}, {"wednesday", "mittwoch"},
    {"thursday", "donnerstag"}, {"friday", "freitag"}, {"saturday", "samstag"}, {"sunday", "sonntag"}};
struct PartOfDay {
    std::string_view names[5];
    int from_hour;
    int to_hour;
};
constexpr PartOfDay PARTS_OF_DAY[] = {{{"before lunch", "vor dem mittagessen"}, 5, 13},
    {{"after lunch", "nach dem mittagessen"}, 13, 24}, {{"morning", "vormittag", "in der früh", "matin"}, 5, 12},
    {{"afternoon", "nachmittag", "après-midi"}, 12, 18},
    {{"evening", "tonight", "last night", "abend", "soir"}, 18, 24}};

struct Span {
    int64_t start_ms;
    std::optional<int64_t> end_ms;
};

std::optional<Span> named_day(std::string_view question, int64_t now_ms, TimeZone const& zone)
{
    CivilTime const date = zone.civil(now_ms);
    auto const day = [&](int days_back) { return zone.ms({date.year, date.month, date.day - days_back}); };
    DayNames const& local = DayNames::of_this_machine();
    auto const says = [&](Phrases known, std::string_view local_name) {
        return contains_any_phrase_bounded(question, known)
            || (!local_name.empty() && contains_phrase_bounded(question, local_name));
    };
    if (says(DAY_BEFORE_YESTERDAY, local.day_before_yesterday))
        return Span {day(2), day(1)};
    if (says(YESTERDAY, local.yesterday))
        return Span {day(1), day(0)};
    if (says(THIS_WEEK, local.this_week))
        return Span {day(date.weekday()), {}};
    if (says(TODAY, local.today))
        return Span {day(0), {}};
    for (int weekday = 0; weekday < 7; ++weekday) {
        int const days_back = (date.weekday() - weekday + 6) % 7 + 1; // always before today
        if (says(WEEKDAYS[weekday], local.weekdays[size_t(weekday)]))
            return Span {day(days_back), day(days_back - 1)};
    }
    return std::nullopt;
}
} // namespace

static bool is_time_word(std::string_view word)
{
    return is_one_of(word, TIME_WORDS) || DayNames::of_this_machine().has(word);
}

bool asks_about_own_work(std::string_view question)
{
    return contains_any_phrase_bounded(text::replace_all(question, "’", "'"), OWN_WORK);
}

// "And in December?", but not "Where is the show in May?"
static bool says_no_more(std::string_view rest)
{
    return text::alphanumeric_runs(rest).size() <= 1 && names_only_time(rest);
}

// "Between 9 and 10" of the day that is named, or of the last one on which it was so late.
static void take_named_hours(int64_t now_ms, TimeZone const& zone, std::optional<Span>& day, ScopeDirectives& scope)
{
    Span const whole = day.value_or(Span {scope.start_ms.value_or(now_ms), scope.end_ms});
    if (whole.end_ms.value_or(now_ms) - whole.start_ms > DAY_MS + HOUR_MS)
        return;
    auto hours = named_hours(text::ascii_lower(scope.clean_query));
    if (!hours)
        return;
    CivilTime date = zone.civil(whole.start_ms);
    auto const at = [&](int minute) { return zone.ms({date.year, date.month, date.day, 0, minute}); };
    if (!day && !scope.start_ms && at(hours->from_minute) > now_ms)
        --date.day;
    day = Span {at(hours->from_minute), at(hours->to_minute)};
    scope.clean_query = std::move(hours->rest);
}

void take_named_times(int64_t now_ms, TimeZone const& zone, ScopeDirectives& scope, bool is_about_own_work)
{
    scope.clean_query = text::replace_all(scope.clean_query, "’", "'");
    std::string const lowered = text::ascii_lower(scope.clean_query);
    std::optional<Span> day = named_day(lowered, now_ms, zone);
    bool is_one_day = true;
    if (auto dates = named_dates(lowered, now_ms, zone);
        dates && (dates->are_days || says_no_more(dates->rest) || lists_own_time(dates->rest))) {
        day = Span {dates->start_ms, dates->end_ms};
        is_one_day = dates->end_ms - dates->start_ms <= DAY_MS + HOUR_MS;
        // What a document says of a day is looked for by that day, too.
        if (asks_about_own_work(dates->rest) || names_only_time(dates->rest))
            scope.clean_query = std::move(dates->rest);
    }
    auto const part = std::ranges::find_if(
        PARTS_OF_DAY, [&](PartOfDay const& one) { return contains_any_phrase_bounded(lowered, one.names); });
    if (part != std::end(PARTS_OF_DAY) && is_one_day && (day || !scope.start_ms)) {
        int64_t const start = day ? day->start_ms : zone.start_of_day(now_ms);
        day = Span {start + part->from_hour * HOUR_MS, start + part->to_hour * HOUR_MS};
    }
    if (is_about_own_work || asks_about_own_work(scope.clean_query))
        take_named_hours(now_ms, zone, day, scope);
    if (day) {
        scope.start_ms = day->start_ms;
        scope.end_ms = day->end_ms;
    }
}

void drop_time_and_work(bool is_about_own_work, storage::QuestionWords& words)
{
    std::erase_if(words, [&](storage::QuestionWord const& word) {
        return is_time_word(word.written) || (is_about_own_work && is_one_of(word.written, WORK_WORDS));
    });
}

bool lists_own_time(std::string_view question)
{
    storage::QuestionWords words = storage::question_words(question);
    bool const is_asked = !words.empty() && asks_about_own_work(question);
    drop_time_and_work(is_asked, words);
    std::erase_if(words, [](auto const& word) { return is_one_of(word.written, OPENED_THINGS); });
    return is_asked && words.empty();
}

bool names_only_time(std::string_view question)
{
    std::string const lowered = text::ascii_lower(question);
    return std::ranges::all_of(text::alphanumeric_runs(lowered),
        [](std::string_view word) { return is_time_word(word) || !storage::has_subject(word); });
}

bool weigh_kinds_less(storage::QuestionWords& words)
{
    bool has_subject = false;
    for (storage::QuestionWord& word : words) {
        bool const is_kind = is_one_of(word.written, KIND_WORDS);
        word.weight *= is_kind ? KIND_WEIGHT : 1;
        has_subject |= !is_kind;
    }
    return !has_subject;
}

} // namespace vembra::rag
