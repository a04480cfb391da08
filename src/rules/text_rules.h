#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>

namespace vembra::rules {

// A pattern and what takes the place of its matches. Groups 1 and 2 of the pattern, where it has them, stay before and
// behind the mark.
struct TextRule {
    char const* expression;
    char const* mark;
    bool (*applies)(std::string_view match) = nullptr; // decides about single matches; none means all
};

struct Redacted {
    std::string text;
    uint32_t count = 0; // replacements made
};

// Rules that run one after the other, each over what the one before it left. Most text holds nothing for any of them,
// so one scan with all patterns joined settles that; only where it finds something are the halves of the list tried,
// down to the single rule.
class TextRules {
public:
    explicit TextRules(std::span<TextRule const>);
    ~TextRules();

    // Changes the text and returns the number of replacements.
    uint32_t apply(std::string& text) const;

private:
    struct Node;
    static uint32_t apply(Node&, std::string& text);
    std::unique_ptr<Node> m_root;
};

} // namespace vembra::rules
