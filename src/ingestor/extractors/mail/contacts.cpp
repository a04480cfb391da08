#include "ingestor/extractors/mail/contacts.h"

#include "base/date_text.h"
#include "base/lists.h"
#include "base/pattern.h"
#include "base/text.h"
#include "formats/mime.h"
#include "formats/text_decoding.h"

#include <fmt/format.h>
#include <map>

namespace vembra::ingestor::extractors::crm_comms {

namespace {
struct ContentLine {
    std::string name; // upper case
    std::vector<std::pair<std::string, std::string>> parameters; // with names in upper case
    std::string_view value;

    std::string parameter(std::string_view wanted) const
    {
        for (auto const& [key, text] : parameters) {
            if (key == wanted)
                return text;
        }
        return "";
    }
};

std::optional<ContentLine> parse_content_line(std::string_view line)
{
    size_t const colon = line.find(':');
    if (colon == line.npos)
        return std::nullopt;
    std::vector<std::string_view> const pieces = text::split(line.substr(0, colon), ";");
    std::string_view const name = text::trim(pieces.front());
    ContentLine result {text::ascii_upper(name.substr(name.rfind('.') + 1)), {}, line.substr(colon + 1)};
    for (size_t i = 1; i < pieces.size(); ++i) {
        size_t const sign = std::min(pieces[i].find('='), pieces[i].size());
        std::string_view const value = pieces[i].substr(std::min(sign + 1, pieces[i].size()));
        result.parameters.emplace_back(
            text::ascii_upper(text::trim(pieces[i].substr(0, sign))), text::trim_chars(text::trim(value), "\""));
    }
    return result;
}

std::string unescape_text(std::string_view text)
{
    std::string result;
    for (size_t i = 0; i < text.size(); ++i) {
        char const next = text[i] == '\\' && i + 1 < text.size() ? text[i + 1] : '\0';
        if (!text::contains(std::string_view(",;nN\\"), next) || next == '\0') {
            result += text[i];
            continue;
        }
        result += next == 'n' || next == 'N' ? '\n' : next;
        ++i;
    }
    return result;
}

std::string decode_property_value(ContentLine const& line)
{
    bool const is_quoted = text::equals_ignoring_ascii_case(line.parameter("ENCODING"), "quoted-printable")
        || std::ranges::any_of(line.parameters, [](auto const& one) { return one.first == "QUOTED-PRINTABLE"; });
    if (!is_quoted)
        return unescape_text(line.value);
    Bytes const bytes = formats::decode_quoted_printable(line.value);
    formats::NamedEncoding const* const encoding = formats::encoding_named(line.parameter("CHARSET"));
    return unescape_text(encoding ? formats::decode_text(bytes, *encoding) : formats::decode_text(bytes).text);
}

// Long lines are folded: what begins with a blank goes on with the line before, even within a character. Values in
// quoted-printable end with "=" instead.
std::vector<std::string> unfolded_lines(ByteView file)
{
    std::string raw(text_of(file));
    if (raw.find('\0') == raw.npos) {
        for (char const* const fold : {"\r\n ", "\r\n\t", "\n ", "\n\t"})
            raw = text::replace_all(raw, fold, "");
    }
    std::vector<std::string> lines;
    bool goes_on = false;
    std::string const text = formats::read_text(bytes_of(raw));
    for (std::string_view const line : text::each_line(text)) {
        if (goes_on)
            lines.back() += line;
        else
            lines.emplace_back(line);
        std::string& last = lines.back();
        goes_on = last.ends_with('=')
            && text::contains(text::ascii_upper(last.substr(0, last.find(':'))), "QUOTED-PRINTABLE");
        if (goes_on)
            last.pop_back();
    }
    return lines;
}

// The texts of one card or event, those that may stand there several times joined.
class Fields {
public:
    void set(std::string_view name, std::string_view value)
    {
        if (value = text::trim(value); !value.empty())
            m_values[std::string(name)] = value;
    }
    void add(std::string_view name, std::string_view value, std::string_view separator)
    {
        std::string& all = m_values[std::string(name)];
        if (value = text::trim(value); !value.empty())
            (all += all.empty() ? "" : separator) += value;
    }
    std::string const& operator[](std::string_view name) { return m_values[std::string(name)]; }
    void clear() { m_values.clear(); }

private:
    std::map<std::string, std::string> m_values;
};

struct Label {
    std::string_view field;
    std::string_view label;
};

std::string labelled_lines(Fields& fields, std::span<Label const> labels)
{
    std::vector<std::string> lines;
    for (Label const& row : labels) {
        if (!fields[row.field].empty())
            lines.push_back(std::string(row.label) + fields[row.field]);
    }
    return text::join(lines, "\n");
}

std::vector<std::string_view> filled(std::string_view list)
{
    std::vector<std::string_view> pieces = text::split(list, ";");
    std::erase_if(pieces, [](std::string_view piece) { return text::trim(piece).empty(); });
    return pieces;
}

// "20260304T093000Z" is "2026-03-04 09:30 UTC". An event of whole days ends when the day after it begins.
std::string readable_time(std::string const& value, bool ends_event = false)
{
    static Pattern const form(R"(^(\d{4})(\d\d)(\d\d)(?:T(\d\d)(\d\d)(?:\d\d)?(Z?))?$)");
    auto const parts = form.find(value);
    if (!parts)
        return value;
    auto const part = [&](size_t i) { return text::number<int>((*parts)[i]).value_or(0); };
    bool const is_day = (*parts)[4].empty();
    int64_t const day = days_from_civil(part(1), part(2), part(3));
    CivilTime const civil = civil_from_utc_ms(day * DAY_MS);
    if (civil.month != part(2) || civil.day != part(3))
        return value;
    std::string const date = date_text(is_day && ends_event ? civil_from_utc_ms((day - 1) * DAY_MS) : civil);
    return is_day ? date : fmt::format("{} {}:{}{}", date, (*parts)[4], (*parts)[5], (*parts)[6].empty() ? "" : " UTC");
}

std::vector<std::string> read_cards(std::vector<std::string> const& lines)
{
    constexpr Label LABELS[] = {{"FN", "Contact: "}, {"BDAY", "Birthday: "}, {"ORG", "Org: "}, {"TITLE", "Title: "},
        {"ROLE", "Role: "}, {"EMAIL", "Email: "}, {"TEL", "Phone: "}, {"ADR", "Address: "}, {"URL", "URL: "},
        {"CATEGORIES", "Categories: "}, {"NOTE", "Notes: "}};
    std::vector<std::string> cards;
    Fields card;
    bool is_open = false;
    for (std::string const& folded : lines) {
        std::string_view const line = text::trim(folded);
        if (text::equals_ignoring_ascii_case(line, "BEGIN:VCARD")) {
            card.clear();
            is_open = true;
        } else if (is_open && text::equals_ignoring_ascii_case(line, "END:VCARD")) {
            if (card["FN"].empty())
                card.set("FN", text::join(filled(card["N"]), " "));
            card.set("ORG", text::trim_chars(text::replace_all(card["ORG"], ";", " / "), " /"));
            if (std::string text = labelled_lines(card, LABELS); !text.empty())
                cards.push_back(std::move(text));
            is_open = false;
        } else if (auto const property = is_open ? parse_content_line(line) : std::nullopt) {
            std::string const value = decode_property_value(*property);
            if (is_one_of(property->name, {"EMAIL", "TEL", "URL"})) {
                card.add(property->name, value, ", ");
            } else if (property->name == "ADR") {
                std::vector<std::string_view> parts = filled(value);
                std::ranges::transform(parts, parts.begin(), [](std::string_view part) { return text::trim(part); });
                card.add("ADR", text::join(parts, ", "), " | ");
            } else {
                card.set(property->name, property->name == "BDAY" ? readable_time(value) : value);
            }
        }
    }
    return cards;
}

std::string calendar_address_display(ContentLine const& line)
{
    std::string_view address = text::trim(line.value);
    if (text::starts_with_any(address, {"mailto:", "MAILTO:"}))
        address.remove_prefix(7);
    std::string const name(text::trim(line.parameter("CN")));
    if (name.empty())
        return std::string(address);
    bool const says_more = !address.empty() && !text::equals_ignoring_ascii_case(name, address);
    return says_more ? fmt::format("{} <{}>", name, address) : name;
}

std::string item_text(std::string_view kind, Fields& item)
{
    constexpr Label LABELS[] = {{"LOCATION", "Location: "}, {"STATUS", "Status: "}, {"RRULE", "Recurrence: "},
        {"ORGANIZER", "Organizer: "}, {"ATTENDEE", "Attendees: "}, {"DESCRIPTION", "Description:\n"}};
    std::string text = kind == "VTODO" ? "Task: " : kind == "VJOURNAL" ? "Journal: " : "Event: ";
    text += item["SUMMARY"].empty() ? "(Untitled)" : item["SUMMARY"];
    // Some programs let a whole day end on itself. Times may be those of different zones.
    std::string const &start = item["DTSTART"], &end = item["DTEND"];
    constexpr size_t DAY = 10;
    bool const ends_later = !end.empty() && end != start && (end.size() > DAY || end > start);
    if (!item["DTSTART"].empty())
        text += "\nWhen: " + item["DTSTART"] + (ends_later ? " -> " + item["DTEND"] : "");
    else if (!item["DUE"].empty())
        text += "\nDue: " + item["DUE"];
    if (std::string const lines = labelled_lines(item, LABELS); !lines.empty())
        text += "\n" + lines;
    return text;
}

std::vector<std::string> read_calendar(std::vector<std::string> const& lines)
{
    constexpr std::string_view ITEMS[] = {"VEVENT", "VTODO", "VJOURNAL"};
    std::vector<std::string> items;
    std::vector<std::string> open; // components, the innermost last
    Fields item;
    for (std::string const& folded : lines) {
        std::string_view const line = text::trim(folded);
        if (text::starts_with_any(line, {"BEGIN:", "begin:"})) {
            open.push_back(text::ascii_upper(text::trim(line.substr(6))));
            if (is_one_of(open.back(), ITEMS))
                item.clear();
        } else if (text::starts_with_any(line, {"END:", "end:"})) {
            if (!open.empty() && is_one_of(open.back(), ITEMS))
                items.push_back(item_text(open.back(), item));
            if (!open.empty())
                open.pop_back();
        } else if (!open.empty() && is_one_of(open.back(), ITEMS)) { // an alarm has lines of its own
            auto const property = parse_content_line(line);
            if (!property)
                continue;
            std::string value = decode_property_value(*property);
            std::string const zone = property->parameter("TZID");
            if (is_one_of(property->name, {"DTSTART", "DTEND", "DUE"}))
                value = readable_time(value, property->name == "DTEND") + (zone.empty() ? "" : " (" + zone + ")");
            if (property->name == "ATTENDEE")
                item.add("ATTENDEE", calendar_address_display(*property), ", ");
            else
                item.set(property->name, property->name == "ORGANIZER" ? calendar_address_display(*property) : value);
        }
    }
    return items;
}

// "Contacts 1–3": so many as fit, with blank lines between.
void pack_items(Sections& sections, std::vector<std::string> const& items, std::string_view title)
{
    constexpr size_t MOST_BYTES = 1'199;
    std::string buffer;
    size_t first = 1;
    auto const flush = [&](size_t last) {
        std::string heading = fmt::format("{} {}", title, first);
        if (last > first)
            heading += fmt::format("\u2013{}", last);
        sections.push_back({std::move(heading), std::string(text::trim(std::exchange(buffer, "")))});
        first = last + 1;
    };
    for (size_t i = 0; i < items.size(); ++i) {
        if (!buffer.empty() && buffer.size() + items[i].size() >= MOST_BYTES)
            flush(i);
        (buffer += buffer.empty() ? "" : "\n\n") += items[i];
    }
    if (!buffer.empty())
        flush(items.size());
}
} // namespace

Sections extract_vcard_ical(ByteView file)
{
    std::vector<std::string> const lines = unfolded_lines(file);
    Sections sections;
    pack_items(sections, read_cards(lines), "Contacts");
    pack_items(sections, read_calendar(lines), "Calendar Events");
    return sections;
}

} // namespace vembra::ingestor::extractors::crm_comms
