#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace vembra::formats::pdf {

// Reads a content stream operator by operator. It stands in the innermost loop, so nothing is allocated for an operand.
class ContentReader {
public:
    struct Operand {
        enum class Kind : uint8_t { Number, Name, String, ArrayStart, ArrayEnd, Other };
        Kind kind = Kind::Other;
        double number = 0;
        std::string_view text; // of a name or string; lasts until the next operator
    };

    // The content must outlive the reader.
    explicit ContentReader(std::string_view content)
        : m_content(content)
    {
    }

    bool next(); // false at the end; operands without an operator after them are dropped
    std::string_view op() const { return m_operator; }
    std::vector<Operand> const& operands() const { return m_operands; }

    // The operands as numbers, when there are at least `count` and the first ones all are.
    bool numbers(size_t count, double* values) const;
    // The string that an operand is, or nothing (without data).
    std::string_view string(size_t operand) const;
    std::string_view name(size_t operand) const;

private:
    void add(Operand);
    void skip_inline_image();

    std::string_view m_content;
    size_t m_at = 0;
    std::string_view m_operator;
    std::vector<Operand> m_operands;
    std::string m_unescaped; // of the strings that don't stand in the content as they are meant
};

} // namespace vembra::formats::pdf
