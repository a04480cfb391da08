#include "rules/text_rules.h"

#include "base/pattern.h"
#include "base/text.h"

#include <vector>

namespace vembra::rules {

struct TextRules::Node {
    Pattern pattern; // of all rules below
    TextRule const* rule = nullptr;
    std::unique_ptr<Node> first;
    std::unique_ptr<Node> second;
};

namespace {
std::string joined(std::span<TextRule const> rules)
{
    std::vector<std::string> expressions;
    for (TextRule const& rule : rules)
        expressions.push_back("(?:" + std::string(rule.expression) + ")");
    return text::join(expressions, "|");
}

uint32_t replace(TextRule const& rule, Pattern const& pattern, std::string& text)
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
} // namespace

TextRules::TextRules(std::span<TextRule const> rules)
    : m_root(build(rules))
{
}

TextRules::~TextRules() = default;

std::unique_ptr<TextRules::Node> TextRules::build(std::span<TextRule const> rules)
{
    auto node = std::make_unique<Node>(Node {.pattern = Pattern(joined(rules))});
    if (rules.size() == 1) {
        node->rule = &rules.front();
    } else {
        node->first = build(rules.first(rules.size() / 2));
        node->second = build(rules.subspan(rules.size() / 2));
    }
    return node;
}

uint32_t TextRules::apply(std::string& text) const
{
    return apply(*m_root, text);
}

uint32_t TextRules::apply(Node const& node, std::string& text)
{
    if (!node.pattern.found_in(text))
        return 0;
    if (node.rule)
        return replace(*node.rule, node.pattern, text);
    uint32_t const count = apply(*node.first, text);
    return count + apply(*node.second, text);
}

} // namespace vembra::rules
