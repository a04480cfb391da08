#include "ingestor/extractors/office/word_styles.h"

#include "base/text.h"
#include "formats/xml_reader.h"
#include "ingestor/extractors/office/list_numbers.h"

#include <algorithm>
#include <fmt/format.h>

namespace vembra::ingestor::extractors {

using formats::XmlReader;

namespace {
constexpr int MOST_PARENTS = 16;

std::string value_of(XmlReader const& xml, std::string_view attribute = "w:val")
{
    return xml.attribute_text(attribute);
}

std::optional<uint32_t> number_of(XmlReader const& xml, std::string_view attribute = "w:val")
{
    return text::number<uint32_t>(xml.xml_attribute_value(attribute).value_or(""));
}

char first_number(std::string_view format)
{
    constexpr std::pair<std::string_view, char> FORMATS[] = {{"lowerLetter", 'a'}, {"upperLetter", 'A'},
        {"lowerRoman", 'i'}, {"upperRoman", 'I'}, {"bullet", 0}, {"none", 0}};
    auto const known = std::ranges::find(FORMATS, format, [](auto& row) { return row.first; });
    return known == std::end(FORMATS) ? '1' : known->second;
}
} // namespace

static bool is_heading_style(std::string_view style)
{
    // Word drops the "Ü" of "Überschrift" from the identifier.
    constexpr std::string_view WORDS[] = {"heading", "title", "berschrift", "titre", "encabezado", "заголовок"};
    std::string const lower = text::lower(style);
    return text::contains_any(lower, WORDS);
}

WordStyles::WordStyles(std::string_view styles_part, std::string_view numbering_part)
{
    read_styles(styles_part);
    read_numbering(numbering_part);
}

void WordStyles::read_styles(std::string_view part)
{
    Style* style = nullptr;
    for (XmlReader xml(part); xml.next();) {
        if (xml.is_start("w:style"))
            style = &m_styles[value_of(xml, "w:styleId")];
        else if (!style || !xml.opens())
            continue;
        else if (xml.name() == "w:name")
            style->name = value_of(xml);
        else if (xml.name() == "w:basedOn")
            style->parent = value_of(xml);
        else if (xml.name() == "w:numId")
            style->item.list = number_of(xml);
        else if (xml.name() == "w:ilvl")
            style->item.level = number_of(xml);
    }
}

void WordStyles::read_numbering(std::string_view part)
{
    Outline* outline = nullptr;
    Level* level = nullptr;
    List* list = nullptr;
    uint32_t changed_level = 0;
    for (XmlReader xml(part); xml.next();) {
        if (!xml.opens())
            continue;
        if (xml.name() == "w:abstractNum") {
            outline = &m_outlines[number_of(xml, "w:abstractNumId").value_or(0)];
            level = nullptr;
        } else if (xml.name() == "w:num") {
            list = &m_lists[number_of(xml, "w:numId").value_or(0)];
            level = nullptr;
        } else if (xml.name() == "w:abstractNumId" && list) {
            list->outline = number_of(xml).value_or(0);
        } else if (xml.name() == "w:lvlOverride") {
            changed_level = number_of(xml, "w:ilvl").value_or(0);
        } else if (xml.name() == "w:startOverride" && list) {
            list->starts[changed_level] = number_of(xml).value_or(1);
        } else if (xml.name() == "w:lvl") {
            size_t const number = number_of(xml, "w:ilvl").value_or(LEVELS);
            level = outline && !list && number < LEVELS ? &outline->levels[number] : nullptr;
        } else if (!level) {
            continue;
        } else if (xml.name() == "w:start") {
            level->start = number_of(xml).value_or(1);
        } else if (xml.name() == "w:numFmt") {
            level->first = first_number(value_of(xml));
        } else if (xml.name() == "w:lvlText") {
            level->form = value_of(xml);
        } else if (xml.name() == "w:pStyle") {
            level->style = value_of(xml);
        }
    }
}

bool WordStyles::is_heading(std::string_view style) const
{
    // The identifier is in the language of whoever made the style, if it has letters at all. The name isn't.
    auto const known = m_styles.find(style);
    return is_heading_style(style) || (known != m_styles.end() && is_heading_style(known->second.name));
}

WordStyles::ListItem WordStyles::item_of(std::string_view style) const
{
    ListItem item;
    auto known = m_styles.find(style);
    for (int i = 0; known != m_styles.end() && i < MOST_PARENTS; ++i) {
        if (!item.list)
            item.list = known->second.item.list;
        if (!item.level)
            item.level = known->second.item.level;
        known = m_styles.find(known->second.parent);
    }
    return item;
}

bool WordStyles::is_plain_list(Outline const& outline) const
{
    return std::ranges::none_of(outline.levels,
        [&](Level const& level) { return is_heading(level.style) || std::ranges::count(level.form, '%') > 1; });
}

std::string WordStyles::next_number(std::string_view style, ListItem item)
{
    ListItem const usual = item_of(style);
    auto const list = m_lists.find(item.list.value_or(usual.list.value_or(0)));
    auto const found = list == m_lists.end() ? m_outlines.end() : m_outlines.find(list->second.outline);
    if (found == m_outlines.end() || is_plain_list(found->second))
        return "";
    Outline& outline = found->second;
    auto const of_style = std::ranges::find(outline.levels, style, &Level::style);
    size_t const usual_level = of_style != outline.levels.end() && !style.empty()
        ? size_t(of_style - outline.levels.begin())
        : usual.level.value_or(0);
    size_t const level = item.level.value_or(usual_level);
    if (level >= LEVELS)
        return "";

    if (m_begun.insert(list->first).second) {
        for (auto const& [changed, start] : list->second.starts) {
            if (changed < LEVELS)
                outline.counts[changed] = start == 0 ? std::nullopt : std::optional(start - 1);
        }
    }
    auto& counts = outline.counts;
    counts[level] = counts[level] ? *counts[level] + 1 : outline.levels[level].start;
    std::fill(counts.begin() + ptrdiff_t(level) + 1, counts.end(), std::nullopt);

    if (!outline.levels[level].first)
        return "";
    std::string number = outline.levels[level].form;
    for (size_t i = 0; i <= level; ++i) {
        Level const& above = outline.levels[i];
        number = text::replace_all(
            number, fmt::format("%{}", i + 1), list_number(counts[i].value_or(above.start), above.first));
    }
    return std::string(text::trim(number));
}

} // namespace vembra::ingestor::extractors
