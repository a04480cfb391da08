#include "formats/pdf/right_to_left.h"

#include "base/text.h"

#include <algorithm>
#include <optional>
#include <unicode/normalizer2.h>
#include <unicode/ubiditransform.h>
#include <unicode/unistr.h>

namespace vembra::formats::pdf {

static bool is_right_to_left(char32_t c)
{
    constexpr text::CharacterRange RANGES[] = {{0x590, 0x8FF}, {0xFB1D, 0xFDFF}, {0xFE70, 0xFEFC}, {0x10800, 0x10FFF}};
    return text::is_in_any(c, RANGES);
}

bool has_right_to_left(std::string_view text)
{
    for (size_t at = 0; at < text.size();) {
        // Of these scripts, no letter begins with a lower byte than 0xD6.
        if (uint8_t(text[at]) < 0xD6) {
            ++at;
            continue;
        }
        text::Character const character = text::character_at(text, at);
        if (is_right_to_left(character.value))
            return true;
        at += character.length;
    }
    return false;
}

std::string reversed_characters(std::string_view text)
{
    std::string reversed;
    while (!text.empty()) {
        text::Character const last = text::character_before(text, text.size());
        reversed += text.substr(text.size() - last.length);
        text.remove_suffix(last.length);
    }
    return reversed;
}

static std::optional<std::string> turned(std::string_view line, UBiDiLevel direction, UBiDiMirroring mirroring)
{
    icu::UnicodeString const seen = icu::UnicodeString::fromUTF8(icu::StringPiece(line.data(), int32_t(line.size())));
    icu::UnicodeString read;
    UErrorCode status = U_ZERO_ERROR;
    UBiDiTransform* transform = ubiditransform_open(&status);
    int32_t const room = seen.length() * 2 + 16;
    int32_t const length = ubiditransform_transform(transform, seen.getBuffer(), seen.length(), read.getBuffer(room),
        room, UBIDI_LTR, UBIDI_VISUAL, direction, UBIDI_LOGICAL, mirroring, 0, &status);
    read.releaseBuffer(U_SUCCESS(status) ? length : 0);
    ubiditransform_close(transform);
    if (U_FAILURE(status))
        return std::nullopt;
    std::string text;
    icu::Normalizer2::getNFKCInstance(status)->normalize(read, status).toUTF8String(text);
    return text;
}

static bool closes_before_it_opens(std::string_view text)
{
    int depth = 0;
    return std::ranges::any_of(text, [&](char c) {
        depth += (c == '(') - (c == ')');
        return depth < 0;
    });
}

std::string in_reading_order(std::string_view line)
{
    if (!has_right_to_left(line))
        return std::string(line);
    size_t there = 0, all = 0;
    for (auto const [character, at, length] : text::characters(line)) {
        there += is_right_to_left(character);
        all += text::is_letter(character);
    }
    UBiDiLevel const direction = there * 2 >= all ? UBIDI_RTL : UBIDI_LTR;
    auto text = turned(line, direction, UBIDI_MIRRORING_ON);
    // Some programs name a bracket by what it looks like, others by what it means.
    if (text && closes_before_it_opens(*text)) {
        if (auto other = turned(line, direction, UBIDI_MIRRORING_OFF); other && !closes_before_it_opens(*other))
            text = std::move(other);
    }
    return text.value_or(std::string(line));
}

} // namespace vembra::formats::pdf
