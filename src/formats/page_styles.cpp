#include "formats/page_styles.h"

#include "base/lists.h"
#include "base/pattern.h"
#include "base/text.h"

#include <algorithm>
#include <set>
#include <tuple>
#include <vector>

namespace vembra::formats {

namespace {
constexpr size_t MOST_COMBINATIONS = 50; // that end with the same name
constexpr size_t MOST_COMBINED = 16;

// Without comments and what stands in quotes: braces there mean nothing.
std::string bare_sheet(std::string_view sheet)
{
    std::string bare;
    for (size_t at = 0; at < sheet.size();) {
        char const c = sheet[at];
        if (sheet.substr(at).starts_with("/*")) {
            size_t const end = sheet.find("*/", at + 2);
            at = end == sheet.npos ? sheet.size() : end + 2;
            bare += ' ';
        } else if (c == '"' || c == '\'') {
            for (++at; at < sheet.size() && sheet[at] != c && sheet[at] != '\n'; ++at)
                at += sheet[at] == '\\';
            ++at;
        } else {
            bare += c;
            ++at;
        }
    }
    return bare;
}

size_t end_of_block(std::string_view sheet, size_t at)
{
    for (size_t depth = 1; (at = sheet.find_first_of("{}", at)) != sheet.npos; ++at) {
        depth += sheet[at] == '{' ? 1 : -1;
        if (depth == 0)
            return at;
    }
    return sheet.size();
}

// "\:" is a colon, "\32" the character with that number.
void append_escaped(std::string& name, std::string_view text, size_t& at)
{
    size_t end = ++at;
    while (end < text.size() && end < at + 6 && text::number<int>(text.substr(end, 1), 16))
        ++end;
    if (auto const value = text::number<uint32_t>(text.substr(at, end - at), 16)) {
        text::append(name, text::is_scalar(*value) ? char32_t(*value) : U'\ufffd');
        at = end;
    } else if (at < text.size()) {
        name += text[at++];
    }
}

// What one selector asks of the element itself: "li", ".note", "#top".
struct Subject {
    std::vector<std::string> names;
    bool is_all = true; // nothing else is asked
};
Subject subject_of(std::string_view selector)
{
    selector = text::trim(selector);
    size_t const last = selector.find_last_of(" \t\r\n>+~");
    Subject subject {.is_all = last == selector.npos};
    selector.remove_prefix(subject.is_all ? 0 : last + 1);
    for (size_t at = 0; at < selector.size();) {
        std::string name;
        if (selector[at] == '.' || selector[at] == '#')
            name = selector[at++];
        size_t const begin = at;
        while (at < selector.size() && !text::contains(".#:[]()*&", selector[at])) {
            if (selector[at] == '\\')
                append_escaped(name, selector, at);
            else
                name += selector[at++];
        }
        if (at > begin)
            subject.names.push_back(name.starts_with('.') || name.starts_with('#') ? name : text::ascii_lower(name));
        if (at < selector.size() && !text::contains(".#", selector[at])) {
            subject.is_all = false;
            break;
        }
        if (at == begin)
            ++at;
    }
    return subject;
}
} // namespace

// An id goes before all classes, and these before all elements' names.
static int weight_of(std::string_view name)
{
    return name.starts_with('#') ? 100 : name.starts_with('.') ? 10 : 1;
}

bool declarations_hide(std::string_view declarations)
{
    static Pattern const HIDE(
        R"((?i)\b(?:display\s*:\s*none|visibility\s*:\s*hidden|(?:left|top|text-indent)\s*:\s*-\d{4,}))");
    return HIDE.found_in(declarations);
}

PageStyles::PageStyles(std::string_view html)
{
    // What stands in these is no part of the page, or only for browsers without scripts.
    constexpr std::string_view OTHERS[] = {"script", "noscript", "template", "textarea", "title"};
    if (!text::contains_ignoring_ascii_case(html, "<style"))
        return;
    std::vector<std::string_view> scripts;
    size_t at = 0;
    while ((at = html.find('<', at)) != html.npos) {
        ++at;
        std::string_view const rest = html.substr(at);
        if (rest.starts_with("!--")) {
            at = html.find("-->", at);
            continue;
        }
        std::string const name =
            text::ascii_lower(rest.substr(0, std::min<size_t>({rest.find_first_of(" \t\r\n\f/>"), rest.size(), 10})));
        if (name != "style" && !is_one_of(name, OTHERS))
            continue;
        size_t const end = text::find_ignoring_ascii_case(html, "</" + name, at);
        if (end == html.npos)
            break;
        std::string_view const element = html.substr(at, end - at);
        if (name == "script")
            scripts.push_back(element);
        if (size_t const begin = element.find('>'); name == "style" && begin != element.npos)
            read_sheet(bare_sheet(element.substr(begin + 1)), condition_of(element.substr(0, begin)));
        at = end;
    }
    if (m_hide_something)
        note_what_scripts_show(scripts);
}

// What they name they most likely open for whoever clicks, such as the answers to frequent questions.
void PageStyles::note_what_scripts_show(std::span<std::string_view const> scripts)
{
    std::set<std::string_view> named;
    for (std::string_view const script : scripts) {
        for (std::string_view const word : text::runs_of(script, [](char32_t c) {
                 return c > 0x7f || text::is_ascii_letter_or_digit(char(c)) || c == '-' || c == '_';
             }))
            named.insert(word);
    }
    auto const is_named = [&](std::string_view name) { return weight_of(name) > 1 && named.contains(name.substr(1)); };
    for (auto const& [last_name, combinations] : m_combinations) {
        for (Combination const& one : combinations) {
            for (std::string const& name : one.names)
                m_wishes[name].can_be_shown |= is_named(name);
        }
    }
    for (auto& [name, wish] : m_wishes)
        wish.can_be_shown |= is_named(name);
}

PageStyles::Applies PageStyles::condition_of(std::string_view group)
{
    if (!text::contains_ignoring_ascii_case(group, "media") && !text::contains_ignoring_ascii_case(group, "container"))
        return Applies::Always;
    if (text::contains(group, "(") || text::contains(group, ",") || text::contains_ignoring_ascii_case(group, "not "))
        return Applies::Sometimes;
    return text::contains_ignoring_ascii_case(group, "print") ? Applies::Never : Applies::Always;
}

void PageStyles::read_sheet(std::string_view sheet, Applies applies)
{
    constexpr std::string_view GROUPS[] = {"@media", "@container", "@supports", "@layer"};
    std::vector<Applies> groups {applies}; // that are open
    size_t at = 0;
    for (size_t end = 0; (end = sheet.find_first_of("{};", at)) != sheet.npos;) {
        std::string_view const head = text::trim(sheet.substr(at, end - at));
        at = end + 1;
        if (sheet[end] == '}' && groups.size() > 1)
            groups.pop_back();
        if (sheet[end] != '{')
            continue;
        if (text::starts_with_any(text::ascii_lower(head.substr(0, 10)), GROUPS)) {
            groups.push_back(std::max(groups.back(), condition_of(head)));
            continue;
        }
        size_t const close = end_of_block(sheet, at);
        if (!head.starts_with('@'))
            add_rule(head, sheet.substr(at, close - at), groups.back());
        at = std::min(close + 1, sheet.size());
    }
}

void PageStyles::add_rule(std::string_view selectors, std::string_view declarations, Applies applies)
{
    static Pattern const SHOW(R"((?i)\b(?:display\s*:\s*[^n\s]|visibility\s*:\s*visible))");
    bool const hides = declarations_hide(declarations);
    if (applies == Applies::Never || (hides && applies == Applies::Sometimes)
        || (!hides && !SHOW.found_in(declarations)))
        return;
    ++m_rules;
    bool const is_important = text::contains_ignoring_ascii_case(declarations, "important");
    for (std::string_view const selector : text::split(selectors, ",")) {
        Subject const subject = subject_of(selector);
        if (subject.is_all && subject.names.size() > 1 && subject.names.size() <= MOST_COMBINED && hides) {
            auto& known = m_combinations[subject.names.back()];
            if (known.size() < MOST_COMBINATIONS)
                known.push_back({subject.names, {hides, is_important, false, m_rules}});
            m_hide_something = true;
            continue;
        }
        if (!subject.is_all || subject.names.size() != 1) {
            for (std::string const& name : subject.names)
                m_wishes[name].can_be_shown |= !hides;
            continue;
        }
        Wish& wish = m_wishes[subject.names[0]];
        if (wish.place == 0 || is_important >= wish.is_important)
            wish = {hides, is_important, wish.can_be_shown, m_rules};
        m_hide_something |= hides;
    }
}

bool PageStyles::hide(std::string_view tag, std::string_view classes, std::string_view id) const
{
    if (is_one_of(tag, {"html", "body"})) // until a script has run
        return false;
    std::vector<std::string> names {std::string(tag)};
    for (std::string_view const name : text::words(classes))
        names.push_back("." + std::string(name));
    if (!id.empty())
        names.push_back("#" + std::string(id));
    std::ranges::sort(names);

    auto strongest = std::tuple(false, 0, size_t(0));
    bool hides = false;
    auto const consider = [&](Wish const& wish, int weight, bool can_be_shown) {
        auto const rank = std::tuple(wish.is_important, weight, wish.place);
        if (wish.place == 0 || rank <= strongest)
            return;
        strongest = rank;
        hides = wish.hides && !can_be_shown;
    };
    for (std::string const& name : names) {
        if (auto const found = m_wishes.find(name); found != m_wishes.end())
            consider(found->second, weight_of(name), found->second.can_be_shown);
        auto const combinations = m_combinations.find(name);
        if (combinations == m_combinations.end())
            continue;
        for (Combination const& one : combinations->second) {
            if (!std::ranges::all_of(
                    one.names, [&](std::string const& part) { return std::ranges::binary_search(names, part); }))
                continue;
            int weight = 0;
            bool can_be_shown = false;
            for (std::string const& part : one.names) {
                auto const found = m_wishes.find(part);
                weight += weight_of(part);
                can_be_shown |= weight_of(part) > 1 && found != m_wishes.end() && found->second.can_be_shown;
            }
            consider(one.wish, weight, can_be_shown);
        }
    }
    return hides;
}

} // namespace vembra::formats
