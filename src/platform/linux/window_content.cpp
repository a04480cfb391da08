#include "platform/window_content.h"

#include "base/lists.h"
#include "base/text.h"
#include "platform/linux/accessibility_bus.h"
#include "platform/processes.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <map>
#include <ranges>

namespace vembra::platform {

static constexpr char const* ACCESSIBLE = "org.a11y.atspi.Accessible";
static constexpr char const* TEXT = "org.a11y.atspi.Text";

static Bus::Target target_of(Element const& element, char const* interface)
{
    return {element.program.c_str(), element.object.c_str(), interface};
}

static Owned<GVariant> property_in(GVariant* answer, GVariantType const* type)
{
    if (!answer || !g_variant_is_of_type(answer, G_VARIANT_TYPE("(v)")))
        return nullptr;
    GVariant* value = nullptr;
    g_variant_get(answer, "(v)", &value);
    Owned<GVariant> property(value);
    return g_variant_is_of_type(value, type) ? std::move(property) : nullptr;
}

static std::string attributes_in(GVariant* answer)
{
    std::string attributes;
    if (!answer || !g_variant_is_of_type(answer, G_VARIANT_TYPE("(a{ss})")))
        return attributes;
    Owned<GVariant> const all(g_variant_get_child_value(answer, 0));
    GVariantIter each;
    g_variant_iter_init(&each, all.get());
    char const* key = nullptr;
    char const* value = nullptr;
    while (g_variant_iter_next(&each, "{&s&s}", &key, &value))
        (attributes += key) += std::string("=") + value + " ";
    return attributes;
}

// WebKit has numbers for its elements' roles and no names.
static std::string role_numbered(uint32_t number)
{
    static std::map<uint32_t, char const*> const ROLES {{10, "column header"}, {11, "combo box"}, {27, "image"},
        {28, "internal frame"}, {29, "label"}, {32, "list item"}, {33, "menu"}, {40, "password text"},
        {43, "push button"}, {47, "row header"}, {52, "spin button"}, {56, "table cell"}, {61, "text"},
        {62, "toggle button"}, {79, "entry"}, {82, "document frame"}, {83, "heading"}, {88, "link"}, {90, "table row"},
        {95, "document web"}, {116, "static"}};
    auto const found = ROLES.find(number);
    return found == ROLES.end() ? "unknown" : found->second;
}

// "Lamps - Chromium" is told to readers as "Lamps - Audio playing - Chromium (Incognito)", and "plan.txt — KWrite" as
// "plan.txt".
static bool goes_with(std::string_view name, std::string_view title)
{
    size_t end = 0;
    for (std::string_view const separator : {" - ", " — "}) {
        if (size_t const at = title.rfind(separator); at != title.npos)
            end = std::max(end, at);
    }
    return name == title || name.starts_with(end > 0 ? text::trim(title.substr(0, end)) : title);
}

// The newer GTK calls a field for passwords like any other; none of them has more than one line.
static bool is_written_in(GVariant* states)
{
    return has_state(states, STATE_FOCUSED) && has_state(states, STATE_MULTI_LINE);
}

class AccessibleContents final : public WindowContents {
public:
    void ask_programs_to_speak() override { m_bus.ask_programs_to_speak(); }

    bool speaks(uint32_t pid) override { return !programs_of(pid).empty(); }

    std::optional<Element> find_window(uint32_t pid, std::string_view title) override
    {
        std::vector<Element> windows;
        for (Element const& program : programs_of(pid))
            std::ranges::copy(m_bus.children(program), std::back_inserter(windows));
        std::vector<Bus::Question> questions;
        for (Element const& window : windows) {
            questions.push_back({target_of(window, "org.freedesktop.DBus.Properties"), "Get",
                g_variant_new("(ss)", ACCESSIBLE, "Name")});
            questions.push_back({target_of(window, ACCESSIBLE), "GetState"});
        }
        auto const answers = m_bus.bus().call_all(questions, AccessibilityBus::PATIENCE);
        std::vector<Element> found;
        std::vector<Element> active;
        for (size_t i = 0; i < windows.size(); ++i) {
            auto const name = property_in(answers[2 * i].get(), G_VARIANT_TYPE_STRING);
            if (!name || !goes_with(text::trim(g_variant_get_string(name.get(), nullptr)), title))
                continue;
            found.push_back(windows[i]);
            if (has_state(answers[2 * i + 1].get(), STATE_ACTIVE))
                active.push_back(windows[i]);
        }
        if (active.empty() && !found.empty()) {
            for (Element const& program : programs_of(pid))
                m_bus.listen_once(program);
        }
        std::vector<Element> const& candidates = active.empty() ? found : active;
        return candidates.size() == 1 ? std::optional(candidates[0]) : std::nullopt; // never the text of the wrong one
    }

    std::string name_of(Element const& window) override
    {
        return std::string(text::trim(text::repaired(m_bus.name_of(window))));
    }

    std::vector<std::string> names_below(Element const& element) override
    {
        constexpr size_t MOST = 64;
        std::vector<Element> children = m_bus.children(element);
        children.resize(std::min(children.size(), MOST));
        std::vector<Bus::Question> questions;
        for (Element const& child : children)
            questions.push_back({target_of(child, "org.freedesktop.DBus.Properties"), "Get",
                g_variant_new("(ss)", ACCESSIBLE, "Name")});
        std::vector<std::string> names;
        for (auto const& answer : m_bus.bus().call_all(questions, AccessibilityBus::PATIENCE)) {
            auto const name = property_in(answer.get(), G_VARIANT_TYPE_STRING);
            names.emplace_back(name ? g_variant_get_string(name.get(), nullptr) : "");
        }
        return names;
    }

    std::string program_name_of(Element const& window) override
    {
        return name_of({window.program, "/org/a11y/atspi/accessible/root"});
    }

    std::optional<Element> written_in(Element const& window) override
    {
        constexpr int DEEPEST = 24;
        constexpr size_t MOST = 500;
        std::vector<Element> level = m_bus.children(window);
        if (std::ranges::any_of(are_showing(level, AccessibilityBus::PATIENCE), std::identity()))
            return std::nullopt;
        for (int depth = 0; depth < DEEPEST && !level.empty(); ++depth) {
            level.resize(std::min(level.size(), MOST));
            std::vector<Bus::Question> questions;
            for (Element const& element : level) {
                for (char const* question : {"GetState", "GetChildren"})
                    questions.push_back({target_of(element, ACCESSIBLE), question});
            }
            auto const answers = m_bus.bus().call_all(questions, AccessibilityBus::PATIENCE);
            std::vector<Element> below;
            for (size_t i = 0; i < level.size(); ++i) {
                if (has_state(answers[2 * i].get(), STATE_FOCUSED))
                    return is_written_in(answers[2 * i].get()) ? std::optional(level[i]) : std::nullopt;
                std::ranges::copy(children_in(answers[2 * i + 1].get()), std::back_inserter(below));
            }
            level = std::move(below);
        }
        return std::nullopt;
    }

    std::optional<Element> shown_page(Element const& window, uint32_t pid) override
    {
        if (auto page = embedded_page(window))
            return page;
        bool const was_found = [&] {
            std::lock_guard const lock(m_mutex);
            return m_searched_window == window;
        }();
        if (!was_found && !has_loaded(pid, "/libwebkit"))
            return std::nullopt;
        std::string const title = name_of(window);
        {
            std::lock_guard const lock(m_mutex);
            if (m_searched_window == window && m_searched_title == title && m_bus.is_showing(m_found_page))
                return m_found_page;
        }
        // WebKit shows a page in one of its host's panels and says nothing of it at the window.
        constexpr int DEEPEST = 24;
        constexpr size_t MOST = 2000;
        auto const page = page_called(title, search_documents({window}, DEEPEST, MOST, Around::MayBeHidden));
        if (!page)
            return std::nullopt;
        std::lock_guard const lock(m_mutex);
        m_searched_window = window;
        m_searched_title = title;
        return m_found_page = *page;
    }

    std::vector<std::string> frame_addresses(Element const& page) override
    {
        constexpr int DEEPEST = 12;
        constexpr size_t MOST = 100;
        std::vector<std::string> addresses;
        for (Element const& frame : search_documents(shown_parts_of({&page, 1})[0], DEEPEST, MOST, Around::Shows)) {
            if (auto address = page_address(frame))
                addresses.push_back(std::move(*address));
        }
        return addresses;
    }

    std::optional<std::string> page_address(Element const& page) override
    {
        static constexpr char const* ATTRIBUTES[] = {"DocURL", "URI"}; // as Firefox and as Chromium call it
        size_t const last = m_address_attribute;
        for (size_t const attribute : {last, 1 - last}) {
            auto const answer = m_bus.bus().call(target_of(page, "org.a11y.atspi.Document"), "GetAttributeValue",
                g_variant_new("(s)", ATTRIBUTES[attribute]), AccessibilityBus::PATIENCE);
            if (std::string address = text_in(answer.get()); !address.empty()) {
                m_address_attribute = attribute;
                return address;
            }
        }
        return std::nullopt;
    }

    std::span<Element const> shown_among(std::span<Element const> children, Element const& parent, size_t most,
        std::chrono::milliseconds patience) override
    {
        auto const answer = m_bus.bus().call_all({{question_for_shown_parts(parent)}}, patience);
        if (auto const shown = children_in(answer[0].get()); !shown.empty()) {
            auto const first = std::ranges::find(children, shown.front());
            auto const last = std::find(first, children.end(), shown.back());
            if (last != children.end())
                return {first, std::min(most, size_t(last - first) + 1)};
        }
        // Not every program can tell that at once.
        size_t const step = std::max<size_t>(1, most / 8);
        std::vector<Element> some;
        for (size_t i = 0; i < children.size(); i += step)
            some.push_back(children[i]);
        auto const showing = are_showing(some, patience);
        size_t const first = size_t(std::ranges::find(showing, true) - showing.begin()) * step;
        size_t const start = first < children.size() ? first - std::min(first, step - 1) : 0;
        return children.subspan(start, std::min(most, children.size() - start));
    }

    std::vector<std::optional<ElementContent>> read(
        std::span<Element const> elements, size_t most_text, std::chrono::milliseconds patience) override
    {
        constexpr size_t FIRST = 3;
        auto const end = std::chrono::steady_clock::now() + patience;
        std::vector<Bus::Question> questions;
        for (Element const& element : elements) {
            Bus::Target const properties = target_of(element, "org.freedesktop.DBus.Properties");
            questions.push_back({target_of(element, ACCESSIBLE), "GetRoleName"});
            questions.push_back({target_of(element, ACCESSIBLE), "GetState"});
            questions.push_back({properties, "Get", g_variant_new("(ss)", TEXT, "CharacterCount")});
        }
        auto answers = m_bus.bus().call_all(questions, patience);

        std::vector<std::optional<ElementContent>> contents(elements.size());
        std::vector<std::string> roles = roles_in(elements, answers, FIRST);
        questions.clear();
        // What each question is about. Most elements need only some: every one costs the program time.
        std::vector<std::pair<ElementContent*, void (*)(ElementContent&, GVariant*)>> asked;
        auto const ask = [&](ElementContent& content, Bus::Question question, auto take) {
            questions.push_back(question);
            asked.emplace_back(&content, take);
        };
        for (size_t i = 0; i < elements.size(); ++i) {
            if (roles[i].empty() || roles[i] == "password text")
                continue;
            GVariant* const states = answers[FIRST * i + 1].get();
            bool const is_editable = has_state(states, STATE_EDITABLE);
            bool const is_made_for_text = is_one_of(roles[i], {"entry", "text", "editbar"});
            bool const is_field = is_made_for_text || (roles[i] == "section" && is_editable); // pages use anything
            ElementContent& content = contents[i].emplace(ElementContent {.role = std::move(roles[i]),
                .is_showing = has_state(states, STATE_SHOWING) || is_written_in(states),
                // Qt says only that there may be more lines.
                .is_one_line = has_state(states, STATE_SINGLE_LINE)
                    || (is_made_for_text && is_editable && !has_state(states, STATE_MULTI_LINE)),
                .is_field = is_field});
            if (!content.is_showing)
                continue;
            auto const length = property_in(answers[FIRST * i + 2].get(), G_VARIANT_TYPE_INT32);
            int const count = length ? std::clamp(g_variant_get_int32(length.get()), 0, int(most_text)) : 0;
            ask(content, {target_of(elements[i], ACCESSIBLE), "GetChildren"},
                [](ElementContent& content, GVariant* answer) { content.children = children_in(answer); });
            if (count > 0 && !content.is_one_line)
                ask(content, {target_of(elements[i], TEXT), "GetText", g_variant_new("(ii)", 0, count)},
                    [](ElementContent& content, GVariant* answer) { content.text = text_in(answer); });
            if (count == 0 || is_field || content.role.starts_with("document"))
                ask(content,
                    {target_of(elements[i], "org.freedesktop.DBus.Properties"), "Get",
                        g_variant_new("(ss)", ACCESSIBLE, "Name")},
                    [](ElementContent& content, GVariant* answer) {
                        if (auto const name = property_in(answer, G_VARIANT_TYPE_STRING))
                            content.name = g_variant_get_string(name.get(), nullptr);
                    });
            if (most_text == 0 || is_field)
                ask(content, {target_of(elements[i], ACCESSIBLE), "GetAttributes"},
                    [](ElementContent& content, GVariant* answer) {
                        content.attributes = attributes_in(answer);
                        if (!answer) // nobody knows what is typed there
                            content.text.clear();
                    });
        }
        auto const left = std::chrono::duration_cast<std::chrono::milliseconds>(end - std::chrono::steady_clock::now());
        answers = m_bus.bus().call_all(questions, std::max(left, std::chrono::milliseconds(1)));
        for (size_t n = 0; n < asked.size(); ++n)
            asked[n].second(*asked[n].first, answers[n].get());
        part_words(elements, contents, end);
        if (most_text > 0)
            put_in_order(contents, end);
        return contents;
    }

private:
    using TimePoint = std::chrono::steady_clock::time_point;

    // GTK tells the parts of a grid from the last one on, and a password before what says that it's one. The others
    // stand as people read them, which depends on their language.
    void put_in_order(std::span<std::optional<ElementContent>> contents, TimePoint end)
    {
        std::vector<std::vector<Element>*> grids;
        std::vector<Element> corners; // the first and the last part of each: pages have many, in order
        for (auto& content : contents) {
            if (!content || content->role != "panel" || content->children.size() < 2)
                continue;
            grids.push_back(&content->children);
            corners.insert(corners.end(), {content->children.front(), content->children.back()});
        }
        auto const heights = heights_of(corners, end);
        for (size_t i = 0; i < grids.size(); ++i) {
            if (heights[2 * i] && heights[2 * i + 1] && *heights[2 * i] > *heights[2 * i + 1])
                sort_by_height(*grids[i], end);
        }
    }

    void sort_by_height(std::vector<Element>& parts, TimePoint end)
    {
        struct Placed {
            std::optional<int> height;
            Element part;
        };
        std::vector<Placed> placed;
        for (auto const& height : heights_of(parts, end))
            placed.push_back({height, parts[placed.size()]});
        if (!std::ranges::all_of(placed, [](Placed const& one) { return one.height.has_value(); }))
            return;
        std::ranges::reverse(placed);
        std::ranges::stable_sort(placed, {}, &Placed::height);
        for (size_t i = 0; i < parts.size(); ++i)
            parts[i] = std::move(placed[i].part);
    }

    // Where the middle of each stands in the window, from above.
    std::vector<std::optional<int>> heights_of(std::span<Element const> elements, TimePoint end)
    {
        constexpr uint32_t IN_WINDOW = 1;
        std::vector<Bus::Question> questions;
        for (Element const& element : elements)
            questions.push_back(
                {target_of(element, "org.a11y.atspi.Component"), "GetExtents", g_variant_new("(u)", IN_WINDOW)});
        auto const left = std::chrono::duration_cast<std::chrono::milliseconds>(end - std::chrono::steady_clock::now());
        std::vector<std::optional<int>> heights;
        for (auto const& answer : m_bus.bus().call_all(questions, std::max(left, std::chrono::milliseconds(1)))) {
            int y = 0;
            int height = 0;
            bool const is_told = answer && g_variant_is_of_type(answer.get(), G_VARIANT_TYPE("((iiii))"));
            if (is_told)
                g_variant_get(answer.get(), "((iiii))", nullptr, &y, nullptr, &height);
            heights.push_back(is_told ? std::optional(y + height / 2) : std::nullopt);
        }
        return heights;
    }

    // Whether parts that the text itself tells may stand beside others without a blank. In most paragraphs none does.
    static bool may_lack_blanks(std::string_view text, size_t parts)
    {
        auto const pieces = text::split(text, "\ufffc");
        size_t const plain = parts - std::min(parts, pieces.size() - 1);
        size_t filled = 0;
        bool touches_other = false;
        for (size_t i = 0; i < pieces.size(); ++i) {
            if (pieces[i].empty())
                continue;
            ++filled;
            touches_other |= (i > 0 && text::is_ascii_letter_or_digit(pieces[i].front()))
                || (i + 1 < pieces.size() && text::is_ascii_letter_or_digit(pieces[i].back()));
        }
        return plain > filled || (plain > 0 && touches_other);
    }

    // Where a part of an element begins, with no blank before it.
    struct Seam {
        size_t element;
        size_t at; // in its text
        int character;
    };
    static void find_seams(
        size_t element, std::string_view text, std::span<Owned<GVariant> const> lengths, std::vector<Seam>& seams)
    {
        constexpr char32_t PART = 0xfffc;
        constexpr char32_t FIRST_IDEOGRAPH = 0x2e80; // from there on, scripts have no blanks between words
        auto const is_word = [](char32_t c) { return c == PART || (c < FIRST_IDEOGRAPH && !text::is_white_space(c)); };
        int character = 0;
        int part_begins = 0;
        size_t part = 0;
        char32_t before = ' ';
        for (text::Character const& now : text::characters(text)) {
            if (character == part_begins) {
                if (part == lengths.size())
                    return;
                if (is_word(before) && is_word(now.value))
                    seams.push_back({element, now.at, character});
                auto const length = property_in(lengths[part++].get(), G_VARIANT_TYPE_INT32);
                part_begins += length && now.value != PART ? std::max(1, g_variant_get_int32(length.get())) : 1;
            }
            before = now.value;
            ++character;
        }
    }

    // Chromium puts nothing between the words of parts that stand beside or below each other: "Total12".
    void part_words(std::span<Element const> elements, std::span<std::optional<ElementContent>> contents,
        std::chrono::steady_clock::time_point end)
    {
        constexpr size_t MOST_PARTS = 100; // of one element
        constexpr size_t MOST_SEAMS = 200;
        constexpr uint32_t LINE = 3;
        auto const ask = [&](std::vector<Bus::Question> const& questions) {
            auto const left =
                std::chrono::duration_cast<std::chrono::milliseconds>(end - std::chrono::steady_clock::now());
            return m_bus.bus().call_all(questions, std::max(left, std::chrono::milliseconds(1)));
        };
        std::vector<size_t> joined;
        std::vector<Bus::Question> questions;
        for (size_t i = 0; i < elements.size(); ++i) {
            if (!contents[i] || contents[i]->text.empty() || contents[i]->children.size() > MOST_PARTS
                || !may_lack_blanks(contents[i]->text, contents[i]->children.size()))
                continue;
            joined.push_back(i);
            for (Element const& part : contents[i]->children)
                questions.push_back({target_of(part, "org.freedesktop.DBus.Properties"), "Get",
                    g_variant_new("(ss)", TEXT, "CharacterCount")});
        }
        auto const lengths = ask(questions);
        std::vector<Seam> seams;
        size_t first = 0;
        for (size_t const i : joined) {
            size_t const parts = contents[i]->children.size();
            find_seams(i, contents[i]->text, std::span(lengths).subspan(first, parts), seams);
            first += parts;
        }
        seams.resize(std::min(seams.size(), MOST_SEAMS));
        questions.clear();
        for (Seam const& seam : seams)
            questions.push_back({target_of(elements[seam.element], TEXT), "GetStringAtOffset",
                g_variant_new("(iu)", seam.character, LINE)});
        auto const lines = ask(questions);
        for (size_t n = seams.size(); n-- > 0;) { // from the end on, so that the places stay right
            int32_t line_begins = -1;
            if (lines[n] && g_variant_is_of_type(lines[n].get(), G_VARIANT_TYPE("(sii)")))
                g_variant_get_child(lines[n].get(), 1, "i", &line_begins);
            if (line_begins == seams[n].character)
                contents[seams[n].element]->text.insert(seams[n].at, "\n");
        }
    }

    std::vector<bool> are_showing(std::span<Element const> elements, std::chrono::milliseconds patience)
    {
        std::vector<Bus::Question> questions;
        for (Element const& element : elements)
            questions.push_back({target_of(element, ACCESSIBLE), "GetState"});
        std::vector<bool> showing;
        for (auto const& answer : m_bus.bus().call_all(questions, patience))
            showing.push_back(has_state(answer.get(), STATE_SHOWING));
        return showing;
    }

    // One question instead of one for each child: a page has as many as an article has paragraphs.
    static Bus::Question question_for_shown_parts(Element const& element)
    {
        // States, attributes, roles and interfaces, each with the way of comparing them; whether what doesn't match is
        // meant; the order, how many at most (0 is all), and whether to look into the children.
        constexpr char const* RULE = "((aiia{ss}iaiiasib)uib)";
        enum { ALL = 1, CANONICAL = 1 };
        GVariantBuilder states;
        g_variant_builder_init(&states, G_VARIANT_TYPE("ai"));
        g_variant_builder_add(&states, "i", 1 << STATE_SHOWING);
        g_variant_builder_add(&states, "i", 0);
        return {target_of(element, "org.a11y.atspi.Collection"), "GetMatches",
            g_variant_new(RULE, &states, ALL, nullptr, ALL, nullptr, ALL, nullptr, ALL, false, CANONICAL, 0, false)};
    }

    // What lies in each of them and can be seen; all that lies there where nothing is said to be seen.
    std::vector<std::vector<Element>> shown_parts_of(std::span<Element const> elements)
    {
        constexpr int MANY = 1000; // a browser stands still while it lists them, so that it isn't asked twice
        std::vector<Bus::Question> questions;
        for (Element const& element : elements)
            questions.push_back({target_of(element, "org.freedesktop.DBus.Properties"), "Get",
                g_variant_new("(ss)", ACCESSIBLE, "ChildCount")});
        std::vector<int> counts;
        for (auto const& answer : m_bus.bus().call_all(questions, AccessibilityBus::PATIENCE)) {
            auto const count = property_in(answer.get(), G_VARIANT_TYPE_INT32);
            counts.push_back(count ? g_variant_get_int32(count.get()) : 1);
        }

        std::vector<std::vector<Element>> parts(elements.size());
        auto const ask = [&](auto is_asked, auto question_for) {
            std::vector<size_t> asked;
            questions.clear();
            for (size_t i = 0; i < elements.size(); ++i) {
                if (parts[i].empty() && is_asked(counts[i])) {
                    asked.push_back(i);
                    questions.push_back(question_for(elements[i]));
                }
            }
            auto const answers = m_bus.bus().call_all(questions, AccessibilityBus::PATIENCE);
            for (size_t n = 0; n < asked.size(); ++n)
                parts[asked[n]] = children_in(answers[n].get());
        };
        ask([](int count) { return count > 1; }, question_for_shown_parts);
        ask([](int count) { return count > 0 && count <= MANY; }, question_for_children);
        return parts;
    }

    static Bus::Question question_for_children(Element const& element)
    {
        return {target_of(element, ACCESSIBLE), "GetChildren"};
    }

    std::vector<std::vector<Element>> children_of(std::span<Element const> elements)
    {
        std::vector<Bus::Question> questions;
        for (Element const& element : elements)
            questions.push_back(question_for_children(element));
        std::vector<std::vector<Element>> children;
        for (auto const& answer : m_bus.bus().call_all(questions, AccessibilityBus::PATIENCE))
            children.push_back(children_in(answer.get()));
        return children;
    }

    // Asked again only when it has gone: the list is as long as the desktop has programs.
    // The pages of all tabs say that they show. The window is called like the one in front, and where two fit, nobody
    // can tell which.
    std::optional<Element> page_called(std::string_view title, std::vector<Element> const& pages)
    {
        if (pages.size() < 2)
            return pages.empty() ? std::nullopt : std::optional(pages[0]);
        std::optional<Element> found;
        size_t longest = 0;
        for (Element const& page : pages) {
            std::string const name = name_of(page);
            std::string_view const called = text::trim(name);
            if (called.empty() || called.size() < longest || !text::trim(title).starts_with(called))
                continue;
            found = called.size() == longest ? std::nullopt : std::optional(page);
            longest = called.size();
        }
        return found;
    }

    std::vector<Element> programs_of(uint32_t pid)
    {
        std::lock_guard const lock(m_mutex);
        if (m_known_pid == pid && std::ranges::all_of(m_known_programs, [&](Element const& program) {
                return m_bus.pid_of(program) == pid;
            }))
            return m_known_programs;
        std::vector<Element> found = m_bus.programs();
        std::erase_if(found, [&](Element const& program) { return m_bus.pid_of(program) != pid; });
        m_known_pid = found.empty() ? 0 : pid;
        return m_known_programs = found;
    }

    std::optional<Element> embedded_page(Element const& window)
    {
        auto const answer =
            m_bus.bus().call(target_of(window, ACCESSIBLE), "GetRelationSet", nullptr, AccessibilityBus::PATIENCE);
        if (!answer || !g_variant_is_of_type(answer.get(), G_VARIANT_TYPE("(a(ua(so)))")))
            return std::nullopt;
        Owned<GVariant> const relations(g_variant_get_child_value(answer.get(), 0));
        for (size_t i = 0; i < g_variant_n_children(relations.get()); ++i) {
            uint32_t kind = 0;
            GVariant* targets = nullptr;
            g_variant_get_child(relations.get(), i, "(u@a(so))", &kind, &targets);
            auto const pages = elements_in(Owned<GVariant>(targets).get());
            if (kind == RELATION_EMBEDS && !pages.empty())
                return pages[0];
        }
        return std::nullopt;
    }

    // Those that show, the outer ones first. What a program puts around them may say that it doesn't: WebKit so for
    // what lies alone in its place, as a frame's content does.
    enum class Around { Shows, MayBeHidden };
    std::vector<Element> search_documents(std::vector<Element> level, int deepest, size_t most_elements, Around around)
    {
        constexpr size_t MOST_CHILDREN = 1000;
        std::vector<Element> found;
        std::vector<bool> are_alone(level.size(), false);
        for (int depth = 0; depth < deepest && !level.empty(); ++depth) {
            level.resize(std::min(level.size(), MOST_CHILDREN));
            auto const showing = are_showing(level, AccessibilityBus::PATIENCE);
            std::vector<size_t> looked_at;
            for (size_t i = 0; i < level.size() && looked_at.size() < most_elements; ++i) {
                if (showing[i] || are_alone[i] || around == Around::MayBeHidden)
                    looked_at.push_back(i);
            }
            most_elements -= looked_at.size();
            std::vector<Bus::Question> questions;
            std::vector<Element> elements;
            for (size_t const i : looked_at) {
                elements.push_back(level[i]);
                questions.push_back({target_of(level[i], ACCESSIBLE), "GetRoleName"});
            }
            auto const roles = roles_in(elements, m_bus.bus().call_all(questions, AccessibilityBus::PATIENCE), 1);
            auto parts = around == Around::Shows ? shown_parts_of(elements) : children_of(elements);
            std::vector<Element> below;
            are_alone.clear();
            for (size_t n = 0; n < elements.size(); ++n) {
                if (showing[looked_at[n]] && roles[n].starts_with("document"))
                    found.push_back(elements[n]);
                std::vector<Element>& children = parts[n];
                if (children.empty() && around == Around::MayBeHidden && roles[n] == "filler") {
                    if (auto const guest = guest_of(elements[n]))
                        children.push_back(*guest);
                }
                std::ranges::copy(children, std::back_inserter(below));
                are_alone.resize(below.size(), children.size() == 1);
            }
            level = std::move(below);
        }
        return found;
    }

    // Their names, from what they answered; empty for those that are gone.
    std::vector<std::string> roles_in(
        std::span<Element const> elements, std::span<Owned<GVariant> const> answers, size_t step)
    {
        std::vector<std::string> roles;
        std::vector<Bus::Question> questions;
        std::vector<size_t> nameless;
        for (size_t i = 0; i < elements.size(); ++i) {
            GVariant* const answer = answers[step * i].get();
            roles.push_back(text_in(answer));
            if (answer && roles.back().empty()) {
                nameless.push_back(i);
                questions.push_back({target_of(elements[i], ACCESSIBLE), "GetRole"});
            }
        }
        if (nameless.empty())
            return roles;
        auto const numbers = m_bus.bus().call_all(questions, AccessibilityBus::PATIENCE);
        for (size_t n = 0; n < nameless.size(); ++n) {
            uint32_t number = 0;
            if (!numbers[n] || !g_variant_is_of_type(numbers[n].get(), G_VARIANT_TYPE("(u)")))
                continue;
            g_variant_get(numbers[n].get(), "(u)", &number);
            roles[nameless[n]] = role_numbered(number);
        }
        return roles;
    }

    // Another process may fill a place in a window, and is only told as its first child.
    std::optional<Element> guest_of(Element const& place)
    {
        auto const answer = m_bus.bus().call(
            target_of(place, ACCESSIBLE), "GetChildAtIndex", g_variant_new("(i)", 0), AccessibilityBus::PATIENCE);
        if (!answer || !g_variant_is_of_type(answer.get(), G_VARIANT_TYPE("((so))")))
            return std::nullopt;
        char const* program = nullptr;
        char const* object = nullptr;
        g_variant_get(answer.get(), "((&s&o))", &program, &object);
        return *program ? std::optional(Element {program, object}) : std::nullopt;
    }

    AccessibilityBus m_bus;
    std::atomic<size_t> m_address_attribute = 0; // the one that the last page knew
    std::mutex m_mutex;
    uint32_t m_known_pid = 0;
    std::vector<Element> m_known_programs;
    Element m_searched_window;
    std::string m_searched_title;
    Element m_found_page;
};

std::unique_ptr<WindowContents> open_window_contents()
{
    return std::make_unique<AccessibleContents>();
}

} // namespace vembra::platform
