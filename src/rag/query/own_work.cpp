#include "rag/query/own_work.h"

#include "base/lists.h"
#include "base/text.h"
#include "rag/query/phrases.h"

namespace vembra::rag {

namespace {
constexpr std::string_view OWN_WORK[] = {"am i", "was i", "did i", "have i", "i did", "i was", "i worked",
    "my activity", "my sessions", "my focus", "my timeline", "my day", "my week", "my work", "standup", "habe ich",
    "hab ich", "ich habe", "war ich", "mein tag", "meinen tag", "meine woche"};
constexpr std::string_view OWN_TIME[] = {
    "when did i", "how long did i", "how long have i", "how long was i", "wann habe ich", "wie lange habe ich"};
constexpr std::string_view TIME_WORDS[] = {"today", "yesterday", "tonight", "morning", "afternoon", "evening", "lunch",
    "day", "days", "week", "weeks", "month", "months", "hour", "hours", "last", "past", "ago", "earlier", "before",
    "recent", "recently", "couple", "few", "monday", "tuesday", "wednesday", "thursday", "friday", "saturday", "sunday",
    "heute", "gestern", "vorgestern", "woche", "tag", "vormittag", "nachmittag", "abend", "montag", "dienstag",
    "mittwoch", "donnerstag", "freitag", "samstag", "sonntag"};
constexpr std::string_view WORK_WORDS[] = {"work", "worked", "working", "spend", "spent", "time", "doing", "busy", "up",
    "all", "everything", "things", "something", "activity", "activities", "session", "sessions", "focus", "focused",
    "timeline", "standup", "recap", "summary", "summarize", "list", "get", "got", "go", "going", "exactly", "gemacht",
    "getan", "gearbeitet", "woran", "alles"};
constexpr std::string_view OPENED_THINGS[] = {"open", "opened", "visit", "visited", "look", "looked", "document",
    "documents", "file", "files", "website", "websites", "page", "pages", "site", "sites", "program", "programs"};
constexpr std::string_view KIND_WORDS[] = {"decision", "decisions", "decide", "decided", "agree", "agreed", "note",
    "notes", "noted", "meeting", "meetings", "mail", "mails", "email", "emails", "wrote", "write", "written", "file",
    "files", "document", "documents", "spreadsheet", "edit", "edits", "edited", "change", "changed", "changes",
    "website", "article", "make", "made", "record", "recorded", "list", "all", "view", "get", "recent"};
constexpr double KIND_WEIGHT = 0.25;
constexpr std::string_view YESTERDAY[] = {"yesterday", "gestern"};
constexpr std::string_view TODAY[] = {"today", "heute"};
constexpr std::string_view THIS_WEEK[] = {"this week", "diese woche", "dieser woche"};
constexpr std::string_view WEEKDAYS[][2] = {{"monday", "montag"}, {"tuesday", "dienstag"}, {"wednesday", "mittwoch"},
    {"thursday", "donnerstag"}, {"friday", "freitag"}, {"saturday", "samstag"}, {"sunday", "sonntag"}};
} // namespace

bool asks_about_own_work(std::string_view question)
{
    return contains_any_phrase_bounded(question, OWN_WORK);
}

bool asks_for_own_time(std::string_view question)
{
    return contains_any_phrase_bounded(question, OWN_TIME);
}

void take_named_days(std::string_view question, int64_t now_ms, TimeZone const& zone, ScopeDirectives& scope)
{
    if (scope.start_ms)
        return;
    int64_t const today = zone.start_of_day(now_ms);
    CivilTime const date = zone.civil(now_ms);
    auto const day = [&](int days_back) { return zone.ms({date.year, date.month, date.day - days_back}); };
    if (contains_any_phrase_bounded(question, YESTERDAY)) {
        scope.start_ms = day(1);
        scope.end_ms = today;
    } else if (contains_any_phrase_bounded(question, THIS_WEEK)) {
        scope.start_ms = day(date.weekday());
    } else if (contains_any_phrase_bounded(question, TODAY)) {
        scope.start_ms = today;
    }
    for (int weekday = 0; weekday < 7 && !scope.start_ms; ++weekday) {
        if (!contains_any_phrase_bounded(question, WEEKDAYS[weekday]))
            continue;
        int const days_back = (date.weekday() - weekday + 6) % 7 + 1; // always before today
        scope.start_ms = day(days_back);
        scope.end_ms = day(days_back - 1);
    }
}

void drop_time_and_work(bool is_about_own_work, storage::QuestionWords& words)
{
    std::erase_if(words, [&](storage::QuestionWord const& word) {
        return is_one_of(word.written, TIME_WORDS) || (is_about_own_work && is_one_of(word.written, WORK_WORDS));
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
    storage::QuestionWords words = storage::question_words(question);
    bool const has_words = !words.empty();
    drop_time_and_work(false, words);
    return has_words && words.empty();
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
