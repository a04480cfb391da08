#include "formats/pdf/text_string.h"

#include "base/text.h"
#include "formats/pdf/encoding.h"

namespace vembra::formats::pdf {

std::string decode_utf16(std::string_view bytes, std::endian order)
{
    std::string text;
    auto unit = [&](size_t at) {
        uint32_t const first = uint8_t(bytes[at]), second = uint8_t(bytes[at + 1]);
        return order == std::endian::big ? first << 8 | second : second << 8 | first;
    };
    for (size_t at = 0; at + 1 < bytes.size(); at += 2) {
        uint32_t character = unit(at);
        if (character >= 0xD800 && character < 0xDC00 && at + 3 < bytes.size() && unit(at + 2) >= 0xDC00
            && unit(at + 2) < 0xE000) {
            character = 0x10000 + ((character - 0xD800) << 10) + (unit(at + 2) - 0xDC00);
            at += 2;
        }
        text::append(text, character >= 0xD800 && character < 0xE000 ? 0xFFFD : character);
    }
    return text;
}

std::string decode_text_string(std::string_view bytes)
{
    if (bytes.starts_with("\xfe\xff") || bytes.starts_with("\xff\xfe"))
        return decode_utf16(bytes.substr(2), bytes[0] == '\xfe' ? std::endian::big : std::endian::little);
    if (bytes.starts_with("\xef\xbb\xbf"))
        bytes.remove_prefix(3);
    if (text::is_valid(bytes))
        return std::string(bytes);
    // Otherwise it is PDF's own encoding, which is Latin-1 but for a few signs.
    std::string text;
    for (char const byte : bytes)
        text::append(text, character_of(BaseEncoding::WinAnsi, uint8_t(byte)));
    return text;
}

} // namespace vembra::formats::pdf
