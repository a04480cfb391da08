#include "base/text.h"
#include "formats/text_decoding.h"

#include <unicode/bytestream.h>
#include <unicode/normalizer2.h>

namespace vembra::formats {

namespace {

constexpr std::string_view LIGATURES[] = {"ff", "fi", "fl", "ffi", "ffl", "ft", "st"}; // from U+FB00

// Soft hyphen, byte-order mark, zero-width characters, bidirectional controls, tags.
constexpr text::CharacterRange UNSEEN[] = {
    {0xad, 0xad},
    {0xfeff, 0xfeff},
    {0x200b, 0x200d},
    {0x202a, 0x202e},
    {0x2066, 0x2069},
    {0xe0000, 0xe007f},
};

std::string composed(std::string_view text)
{
    UErrorCode status = U_ZERO_ERROR;
    icu::Normalizer2 const* nfc = icu::Normalizer2::getNFCInstance(status);
    std::string result;
    icu::StringByteSink<std::string> sink(&result, int32_t(text.size()));
    if (U_SUCCESS(status))
        nfc->normalizeUTF8(0, icu::StringPiece(text.data(), int32_t(text.size())), sink, nullptr, status);
    return U_SUCCESS(status) ? result : std::string(text);
}

} // namespace

std::string clean_text(std::string_view text)
{
    bool const is_ascii = text::is_ascii(text);
    std::string const source = is_ascii ? std::string() : composed(text);
    if (!is_ascii)
        text = source;
    std::string result;
    result.reserve(text.size());
    int breaks = 0;
    for (size_t at = 0; at < text.size();) {
        char const byte = text[at];
        if (byte == '\r' || byte == '\n') {
            at += byte == '\r' && text.substr(at + 1).starts_with('\n') ? 2 : 1;
            if (++breaks <= 2)
                result += '\n';
            continue;
        }
        if (uint8_t(byte) < 0x80) {
            breaks = 0;
            result += byte;
            ++at;
            continue;
        }
        auto const [c, from, length] = text::character_at(text, at);
        at += length;
        if (text::is_in_any(c, UNSEEN))
            continue;
        breaks = 0;
        if (c >= 0xfb00 && c <= 0xfb06)
            result += LIGATURES[c - 0xfb00];
        else
            result += text.substr(from, length);
    }
    return result;
}

std::string_view mark_before_raised(std::string_view before, std::string_view raised)
{
    bool const is_power = !before.empty() && text::is_ascii_digit(before.back())
        && (text::starts_with_any(raised, {"-", "\u2212"})
            || (!raised.empty() && text::is_ascii_digit(raised.front())));
    return is_power ? "^" : "";
}

std::string read_text(ByteView file)
{
    return clean_text(decode_text(file).text);
}

} // namespace vembra::formats
