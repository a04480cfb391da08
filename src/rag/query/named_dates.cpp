#include "rag/query/named_dates.h"

#include "base/lists.h"
#include "base/pattern.h"
#include "base/text.h"
#include "rag/query/day_names.h"

#include <algorithm>
#include <vector>

namespace vembra::rag {

namespace {
constexpr std::string_view MONTHS[][4] = {{"january", "jan", "januar", "jänner"}, {"february", "feb", "februar"},
    {"march", "mar", "märz"}, {"april", "apr"}, {"may", "mai"}, {"june", "jun", "juni"}, {"july", "jul", "juli"},
    {"august", "aug"}, {"september", "sep", "sept"}, {"october", "oct", "oktober", "okt"}, {"november", "nov"},
    {"december", "dec", "dezember", "dez"}};

int month_of(std::string_view text)
{
    if (auto const number = text::number<int>(text))
        return *number;
    for (size_t month = 0; month < std::size(MONTHS); ++month) {
        if (!text.empty() && (is_one_of(text, MONTHS[month]) || text == DayNames::of_this_machine().months[month]))
            return int(month) + 1;
    }
    return 0;
}

enum class Kind { Day, Month, Feast };
struct Date {
    CivilTime first;
    Kind kind;
    bool has_year;
    size_t at; // in the text

    CivilTime after_last() const
    {
        return kind == Kind::Month ? CivilTime {first.year, first.month + 1, 1}
                                   : CivilTime {first.year, first.month, first.day + 1};
    }
};

// Which group of the pattern tells what; 0 where none does. "14 to 20 December" has a first day, too.
struct Form {
    Pattern pattern;
    size_t year, month, day;
    size_t first_day = 0;
};

std::vector<Form> const& forms()
{
    static std::vector<Form> const FORMS = [] {
        std::vector<Form> forms;
        auto const add = [&](char const* pattern, size_t year, size_t month, size_t day, size_t first_day = 0) {
            forms.push_back({Pattern(pattern), year, month, day, first_day});
        };
        add(R"(\b(\d{4})-(\d\d)-(\d\d)\b)", 1, 2, 3);
        add(R"(\b(\d{4})-(\d\d)\b)", 1, 2, 0);
        add(R"(\b(\d{1,2})\. ?(\d{1,2})\.(\d{4})?)", 3, 2, 1);
        add(R"(\b(\d{1,2})(?:st|nd|rd|th|\.)? ?(?:-|–|to|until|till|and|bis|und) ?(\d{1,2})(?:st|nd|rd|th|\.)? )"
            R"((?:of )?(\pL+)(?:,? (\d{4}))?\b)",
            4, 3, 2, 1);
        add(R"(\b(\pL+) (\d{1,2})(?:st|nd|rd|th)? ?(?:-|–|to|until|till|and) ?(\d{1,2})(?:st|nd|rd|th)?)"
            R"((?:,? (\d{4}))?\b)",
            4, 1, 3, 2);
        add(R"(\b(\d{1,2})(?:st|nd|rd|th|\.)? (?:of )?(\pL+)(?:,? (\d{4}))?\b)", 3, 2, 1);
        add(R"(\b(\pL+) (\d{1,2})(?:st|nd|rd|th)?(?:,? (\d{4}))?\b)", 3, 1, 2);
        add(R"(\b(\pL{3,}),? (\d{4})\b)", 2, 1, 0);
        add(R"(\b(?:in|during|since|im|seit) (\pL{3,})\b)", 0, 1, 0);
        add(R"(\b(january|february|september|october|november|december|januar|februar|oktober|dezember)\b)", 0, 1, 0);
        return forms;
    }();
    return FORMS;
}

struct Feast {
    std::string_view name; // longer ones stand before those that they begin with
    int month;
    int day;
};
constexpr Feast FEASTS[] = {{"christmas eve", 12, 24}, {"christmas", 12, 25}, {"boxing day", 12, 26},
    {"new year", 12, 31}, {"heiligabend", 12, 24}, {"weihnachten", 12, 25}, {"silvester", 12, 31}, {"neujahr", 12, 31}};

struct Reader {
    std::string text; // in which what was read is blanked out
    CivilTime today;
    std::vector<Date> dates = {};

    void blank(size_t begin, size_t end) { std::fill(text.begin() + long(begin), text.begin() + long(end), ';'); }

    bool add(int year, int month, int day, Kind kind, size_t at)
    {
        if (month < 1 || month > 12 || day < 1 || day > 31)
            return false;
        CivilTime date {year ? year : today.year, month, day};
        if (!year && date > today)
            --date.year;
        dates.push_back({date, kind, year != 0, at});
        return true;
    }

    void read(Form const& form)
    {
        std::string const before = text;
        for (Pattern::Match const& match : form.pattern.find_all(before)) {
            auto const number = [&](size_t group) { return group ? text::number<int>(match[group]).value_or(0) : 0; };
            int const month = month_of(match[form.month]);
            size_t const at = match.begin(before);
            if (!add(number(form.year), month, form.day ? number(form.day) : 1, form.day ? Kind::Day : Kind::Month,
                    match.end(before)))
                continue;
            if (int const first = number(form.first_day); first > number(form.day)) // "28 to 3 January"
                add(0, (month + 10) % 12 + 1, first, Kind::Day, at);
            else if (first > 0)
                add(number(form.year), month, first, Kind::Day, at);
            blank(at + match[0].find(match[1]), match.end(before)); // "since" stays
        }
    }

    void read_feasts()
    {
        for (Feast const& feast : FEASTS) {
            if (size_t const at = text.find(feast.name); at != text.npos) {
                add(0, feast.month, feast.day, Kind::Feast, at);
                blank(at, at + feast.name.size());
            }
        }
    }

    // "28 December to 3 January" lies in two years, "3 March to 5 April 2025" in one.
    void find_years()
    {
        std::ranges::sort(dates, {}, &Date::at);
        for (size_t i = 1; i < dates.size(); ++i) {
            Date& from = dates[i - 1];
            Date& to = dates[i];
            if (!from.has_year && to.has_year) {
                from.first.year = to.first.year;
                from.first.year -= from.first > to.first;
            } else if (!to.has_year) {
                to.first.year = from.has_year ? from.first.year : to.first.year;
                to.first.year += from.first > to.first;
            }
        }
    }
};

std::optional<NamedDates> this_or_last(std::string_view lowered, CivilTime const& today, TimeZone const& zone)
{
    static Pattern const LAST_WEEK(R"(\b(?:last|(?:letzte|vergangene)n?) (?:week|woche)\b)");
    static Pattern const THIS_MONTH(R"(\b(?:this month|diese[nm] monat)\b)");
    int const monday = today.day - today.weekday();
    if (LAST_WEEK.found_in(lowered))
        return NamedDates {zone.ms({today.year, today.month, monday - 7}), zone.ms({today.year, today.month, monday}),
            false, LAST_WEEK.replace_all(lowered, "")};
    if (THIS_MONTH.found_in(lowered))
        return NamedDates {zone.ms({today.year, today.month, 1}), zone.ms({today.year, today.month + 1, 1}), false,
            THIS_MONTH.replace_all(lowered, "")};
    return std::nullopt;
}
} // namespace

std::optional<NamedDates> named_dates(std::string_view lowered, int64_t now_ms, TimeZone const& zone)
{
    static Pattern const SINCE(R"(\b(?:since|seit) ;)");
    static Pattern const AFTER(R"(\b(?:after|nach) ;)");
    static Pattern const BEFORE(R"(\b(?:before|vor) ;)");
    static Pattern const LEADING_THERE(R"(\b(?:(?:between|from|since|after|before|to|until|till|and|during|in|on|the|)"
                                       R"(zwischen|vom|seit|nach|vor|bis|und|im|am) )+;)");
    Reader reader {std::string(lowered), zone.civil(now_ms)};
    for (Form const& form : forms())
        reader.read(form);
    reader.read_feasts();
    std::vector<Date>& dates = reader.dates;
    bool const is_since = SINCE.found_in(reader.text);
    bool const is_after = AFTER.found_in(reader.text);
    if (dates.size() == 1 && dates[0].kind == Kind::Feast && !is_since && !is_after) // "the Christmas party"
        dates.clear();
    if (dates.empty())
        return this_or_last(lowered, reader.today, zone);
    reader.find_years();
    NamedDates named {
        zone.ms(dates[0].first), 0, true, text::replace_all(LEADING_THERE.replace_all(reader.text, ";"), ";", " ")};
    for (Date const& date : dates) {
        named.start_ms = std::min(named.start_ms, zone.ms(date.first));
        named.end_ms = std::max(named.end_ms, zone.ms(date.after_last()));
        named.are_days &= date.kind == Kind::Day;
    }
    if (dates.size() == 1 && (is_since || is_after))
        named = {is_after ? named.end_ms : named.start_ms, std::max(named.end_ms, now_ms), false, named.rest};
    else if (dates.size() == 1 && BEFORE.found_in(reader.text))
        named = {0, named.start_ms, false, named.rest};
    return named;
}

} // namespace vembra::rag
