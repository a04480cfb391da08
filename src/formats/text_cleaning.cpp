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

std::optional<std::string_view> before_cut(std::string_view line, std::string_view next)
{
    line = text::trim_end(line);
    next = text::trim_start(next);
    if (line.empty() || next.empty())
        return std::nullopt;
    text::Character const hyphen = text::character_before(line, line.size());
    if (hyphen.value != '-' && hyphen.value != 0xAD && hyphen.value != 0x2010)
        return std::nullopt;
    line.remove_suffix(hyphen.length);
    bool const cuts = !line.empty() && text::is_letter(text::character_before(line, line.size()).value)
        && text::is_lower(text::character_at(next, 0).value);
    return cuts ? std::optional(line) : std::nullopt;
}

void add_line(std::string& paragraph, std::string_view line)
{
    // Chinese and Japanese, with their punctuation, put no blanks between words. What is short is a label of its own.
    constexpr text::CharacterRange WITHOUT_BLANKS[] = {
        {0x3000, 0x30FF}, {0x3400, 0x9FFF}, {0xF900, 0xFAFF}, {0xFF00, 0xFFEF}, {0x20000, 0x3FFFF}};
    constexpr size_t SHORTEST = 36; // bytes, in which twelve of their characters fit
    if (auto const cut = before_cut(paragraph, line)) {
        paragraph.resize(cut->size());
    } else if (!paragraph.empty() && !line.empty()) {
        bool const runs_on = paragraph.size() >= SHORTEST
            && paragraph.find(' ', paragraph.size() - SHORTEST) == paragraph.npos
            && text::is_in_any(text::character_before(paragraph, paragraph.size()).value, WITHOUT_BLANKS)
            && text::is_in_any(text::character_at(line, 0).value, WITHOUT_BLANKS);
        paragraph += runs_on ? "" : " ";
    }
    paragraph += line;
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
