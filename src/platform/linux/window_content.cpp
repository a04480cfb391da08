#include "platform/window_content.h"

#include "base/text.h"
#include "platform/linux/accessibility_bus.h"

#include <algorithm>
#include <map>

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

static std::vector<Element> children_in(GVariant* answer)
{
    if (!answer || !g_variant_is_of_type(answer, G_VARIANT_TYPE("(a(so))")))
        return {};
    return elements_in(Owned<GVariant>(g_variant_get_child_value(answer, 0)).get());
}

class AccessibleContents final : public WindowContents {
public:
    void ask_programs_to_speak() override { m_bus.ask_programs_to_speak(); }

    bool speaks(uint32_t pid) override { return !programs_of(pid).empty(); }

    std::optional<Element> find_window(uint32_t pid, std::string_view title) override
    {
        std::vector<Element> found;
        for (Element const& program : programs_of(pid)) {
            for (Element const& window : m_bus.children(program)) {
                if (text::trim(m_bus.name_of(window)) == title)
                    found.push_back(window);
            }
        }
        if (found.size() > 1)
            std::erase_if(found, [&](Element const& window) { return !m_bus.is_active(window); });
        return found.size() == 1 ? std::optional(found[0]) : std::nullopt; // never the text of the wrong one
    }

    std::optional<Element> shown_page(Element const& window) override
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

    std::optional<std::string> page_address(Element const& page) override
    {
        for (char const* attribute : {"DocURL", "URI"}) { // as Firefox and as Chromium call it
            auto const answer = m_bus.bus().call(target_of(page, "org.a11y.atspi.Document"), "GetAttributeValue",
                g_variant_new("(s)", attribute), AccessibilityBus::PATIENCE);
            if (std::string address = text_in(answer.get()); !address.empty())
                return address;
        }
        return std::nullopt;
    }

    std::vector<std::optional<ElementContent>> read(
        std::span<Element const> elements, size_t most_text, std::chrono::milliseconds patience) override
    {
        constexpr size_t FIRST = 3;
        constexpr size_t SECOND = 4;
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
        std::vector<size_t> asked;
        questions.clear();
        for (size_t i = 0; i < elements.size(); ++i) {
            std::string role = text_in(answers[FIRST * i].get());
            if (role.empty() || role == "password text")
                continue;
            contents[i] = {
                .role = std::move(role), .is_showing = has_state(answers[FIRST * i + 1].get(), STATE_SHOWING)};
            if (!contents[i]->is_showing)
                continue;
            asked.push_back(i);
            auto const length = property_in(answers[FIRST * i + 2].get(), G_VARIANT_TYPE_INT32);
            int const count = length ? std::clamp(g_variant_get_int32(length.get()), 0, int(most_text)) : 0;
            Bus::Target const properties = target_of(elements[i], "org.freedesktop.DBus.Properties");
            questions.push_back({target_of(elements[i], ACCESSIBLE), "GetChildren"});
            questions.push_back({properties, "Get", g_variant_new("(ss)", ACCESSIBLE, "Name")});
            questions.push_back({target_of(elements[i], TEXT), "GetText", g_variant_new("(ii)", 0, count)});
            questions.push_back({target_of(elements[i], ACCESSIBLE), "GetAttributes"});
        }
        auto const left = std::chrono::duration_cast<std::chrono::milliseconds>(end - std::chrono::steady_clock::now());
        answers = m_bus.bus().call_all(questions, std::max(left, std::chrono::milliseconds(1)));
        for (size_t n = 0; n < asked.size(); ++n) {
            ElementContent& content = *contents[asked[n]];
            content.children = children_in(answers[SECOND * n].get());
            if (auto const name = property_in(answers[SECOND * n + 1].get(), G_VARIANT_TYPE_STRING))
                content.name = g_variant_get_string(name.get(), nullptr);
            content.text = text_in(answers[SECOND * n + 2].get());
            content.attributes = attributes_in(answers[SECOND * n + 3].get());
        }
        return contents;
    }

private:
    std::vector<Element> programs_of(uint32_t pid)
    {
        std::vector<Element> found = m_bus.programs();
        std::erase_if(found, [&](Element const& program) { return m_bus.pid_of(program) != pid; });
        return found;
    }

    AccessibilityBus m_bus;
};

std::unique_ptr<WindowContents> open_window_contents()
{
    return std::make_unique<AccessibleContents>();
}

} // namespace vembra::platform
