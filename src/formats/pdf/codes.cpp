#include "formats/pdf/codes.h"

#include "base/text.h"
#include "formats/byte_order.h"
#include "formats/pdf/content.h"
#include "formats/pdf/text_string.h"

#include <optional>

namespace vembra::formats::pdf {

void ToUnicodeMap::insert(uint32_t code, char32_t character)
{
    m_entries.set(code, character);
    m_empty = false;
}

void ToUnicodeMap::insert(uint32_t code, std::string text)
{
    constexpr size_t LONGEST = 64; // a ligature or a phrase in one sign, and no way to fill the memory
    if (text.empty() || text.size() > LONGEST || code > 0xFFFF)
        return;
    if (text::Character const first = text::character_at(text, 0); first.length == text.size())
        return insert(code, first.value);
    m_entries.set(code, FIRST_TEXT + uint32_t(m_texts.size()));
    m_texts.push_back(std::move(text));
    m_empty = false;
}

void ToUnicodeMap::merge(ToUnicodeMap const& other)
{
    for (uint32_t code = 0; code <= 0xFFFF; ++code) {
        uint32_t const* entry = other.m_entries.find(code);
        if (!entry)
            code |= 0xFF; // the whole block is missing
        else if (*entry >= FIRST_TEXT)
            insert(code, other.m_texts[*entry - FIRST_TEXT]);
        else if (*entry)
            insert(code, char32_t(*entry));
    }
}

bool ToUnicodeMap::append(std::string& text, uint32_t code) const
{
    uint32_t const* entry = m_entries.find(code);
    if (!entry || !*entry)
        return false;
    if (*entry < FIRST_TEXT)
        text::append(text, char32_t(*entry));
    else
        text += m_texts[*entry - FIRST_TEXT];
    return true;
}

static std::optional<uint32_t> code_of(std::string_view bytes)
{
    if (bytes.empty() || bytes.size() > 4)
        return std::nullopt;
    return big_endian(bytes_of(bytes), 0, bytes.size());
}

// The meaning of a hexadecimal token: one short number, or UTF-16.
static std::optional<std::string> hex_to_text(std::string_view bytes)
{
    if (!bytes.empty() && bytes.size() % 2 == 0)
        return decode_utf16(bytes, std::endian::big);
    auto const character = code_of(bytes);
    if (!character || !text::is_scalar(*character))
        return std::nullopt;
    std::string text;
    text::append(text, *character);
    return text;
}

// A CMap is written like a content stream: its blocks are operands before the operator that ends them.
ToUnicodeMap parse_tounicode_cmap(std::string_view cmap)
{
    using Kind = ContentReader::Operand::Kind;
    ToUnicodeMap map;
    size_t room = 1 << 20; // a few lines of ranges could name billions of codes
    auto insert_range = [&](uint32_t low, uint32_t high, std::string const& text) {
        text::Character const first = text::character_at(text, 0);
        if (first.length != text.size())
            return map.insert(low, text);
        for (uint32_t i = 0; i <= high - low && low + i <= 0xFFFF && room > 0; ++i) {
            --room;
            if (text::is_scalar(first.value + i))
                map.insert(low + i, first.value + i);
        }
    };
    for (ContentReader reader(cmap); reader.next();) {
        auto const& operands = reader.operands();
        bool const ranges = reader.op() == "endbfrange";
        if (!ranges && reader.op() != "endbfchar")
            continue;
        for (size_t i = 0; i + 1 < operands.size() && room > 0;) {
            --room;
            auto const low = code_of(reader.string(i));
            if (!ranges) {
                auto const text = hex_to_text(reader.string(i + 1));
                if (low && text)
                    map.insert(*low, *text);
                i += 2;
                continue;
            }
            auto const high = code_of(reader.string(i + 1));
            bool const usable = low && high && *high >= *low && *low <= 0xFFFF;
            i += 2;
            if (i < operands.size() && operands[i].kind == Kind::ArrayStart) {
                uint32_t code = low.value_or(0);
                for (++i; i < operands.size() && operands[i].kind != Kind::ArrayEnd; ++i, ++code) {
                    auto const text = hex_to_text(reader.string(i));
                    if (usable && text && code <= *high)
                        map.insert(code, *text);
                }
            } else if (i < operands.size()) {
                auto const text = hex_to_text(reader.string(i));
                if (usable && text)
                    insert_range(*low, *high, *text);
            }
            ++i;
        }
    }
    return map;
}

} // namespace vembra::formats::pdf
