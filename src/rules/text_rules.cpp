#include "rules/text_rules.h"

#include "base/lists.h"
#include "base/pattern.h"
#include "base/text.h"

#include <mutex>
#include <vector>

namespace vembra::rules {

static std::string joined(std::span<TextRule const> rules)
{
    std::vector<std::string> expressions;
    for (TextRule const& rule : rules)
        add_new(expressions, "(?:" + std::string(rule.expression) + ")");
    return text::join(expressions, "|");
}

struct TextRules::Node {
    explicit Node(std::span<TextRule const> rules)
        : rules(rules)
        , pattern(joined(rules))
    {
    }
    std::span<TextRule const> const rules;
    Pattern const pattern; // of all of them
    std::once_flag is_halved; // when something is found first: patterns take long to make
    std::unique_ptr<Node> first;
    std::unique_ptr<Node> second;
};

static uint32_t replace(TextRule const& rule, Pattern const& pattern, std::string& text)
{
    std::string result;
    size_t done = 0;
    uint32_t count = 0;
    for (Pattern::Match const& match : pattern.find_all(text)) {
        if (rule.applies && !rule.applies(match[0]))
            continue;
        result.append(text, done, match.begin(text) - done);
        if (match.groups.size() > 1)
            result += match[1];
        result += rule.mark;
        if (match.groups.size() > 2)
            result += match[2];
        done = match.end(text);
        ++count;
    }
    if (count > 0) {
        result.append(text, done);
        text = std::move(result);
    }
    return count;
}

TextRules::TextRules(std::span<TextRule const> rules)
    : m_root(std::make_unique<Node>(rules))
{
}

TextRules::~TextRules() = default;

uint32_t TextRules::apply(std::string& text) const
{
    return apply(*m_root, text);
}

uint32_t TextRules::apply(Node& node, std::string& text)
{
    if (!node.pattern.found_in(text))
        return 0;
    if (node.rules.size() == 1)
        return replace(node.rules[0], node.pattern, text);
    std::call_once(node.is_halved, [&] {
        size_t const half = node.rules.size() / 2;
        node.first = std::make_unique<Node>(node.rules.first(half));
        node.second = std::make_unique<Node>(node.rules.subspan(half));
    });
    uint32_t const count = apply(*node.first, text);
    return count + apply(*node.second, text);
}

} // namespace vembra::rules
