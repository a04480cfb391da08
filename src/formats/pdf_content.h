#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace vembra::formats::pdf {

// Reads a content stream operator by operator. Written here because it stands in the innermost loop: nothing is
// allocated for an operand, and the object library's own reader takes most of a second for what this does in a
// hundredth.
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
    void read_number_or_operator();
    void read_string();
    void read_hex_string();
    void read_name();
    void skip_inline_image();

    std::string_view m_content;
    size_t m_at = 0;
    std::string_view m_operator;
    std::vector<Operand> m_operands;
    std::string m_unescaped; // of the strings that don't stand in the content as they are meant
};

// White space or a character that ends a name or number.
bool is_delimiter(char);

} // namespace vembra::formats::pdf
