#include "formats/text_decoding.h"

#include "base/text.h"
#include "formats/encodings.h"

#include <algorithm>
#include <optional>

namespace vembra::formats {

namespace {

constexpr size_t UTF16_SNIFF_BYTES = 512;
constexpr size_t DECLARATION_BYTES = 2'048;
constexpr size_t LEGACY_SAMPLE_BYTES = 16'384;
constexpr size_t LEGACY_SCORED_CHARACTERS = 4'096;

enum class Legacy { Windows1252, ShiftJis, Gbk, EucKr, Windows1251, Iso88592 };
struct LegacyCandidate {
    Legacy id;
    std::string_view label;
};
constexpr LegacyCandidate LEGACY_CANDIDATES[] = {
    {Legacy::Windows1252, "windows-1252"},
    {Legacy::ShiftJis, "shift_jis"},
    {Legacy::Gbk, "gbk"},
    {Legacy::EucKr, "euc-kr"},
    {Legacy::Windows1251, "windows-1251"},
    {Legacy::Iso88592, "iso-8859-2"},
};

// Text in UTF-16 without a mark shows zero bytes in every other place.
std::optional<std::string_view> sniff_utf16(ByteView bytes)
{
    if (bytes.size() <= 3)
        return std::nullopt;
    size_t const pairs = std::min(bytes.size(), UTF16_SNIFF_BYTES) / 2;
    size_t even = 0;
    size_t odd = 0;
    for (size_t i = 0; i < pairs; ++i) {
        even += bytes[2 * i] == 0;
        odd += bytes[2 * i + 1] == 0;
    }
    float const even_share = float(even) / float(pairs);
    float const odd_share = float(odd) / float(pairs);
    if (even_share < 0.1f && odd_share >= 0.3f)
        return "utf-16le";
    if (even_share >= 0.3f && odd_share < 0.1f)
        return "utf-16be";
    return std::nullopt;
}

bool is_cyrillic(char32_t c)
{
    return c >= 0x400 && c <= 0x4ff;
}
bool is_ascii_letter(char32_t c)
{
    return c < 0x80 && text::is_ascii_letter(char(c));
}

// How much a decoded character looks like text that people write in the candidate's encoding.
int score_character(char32_t before, char32_t c, char32_t after, Legacy candidate)
{
    constexpr std::u32string_view TYPOGRAPHIC = U"\u2013\u2014\u2018\u2019\u201c\u201d\u20ac";
    constexpr std::u32string_view PUNCTUATION = U"!\"'(),-./:;?";
    if (c == 0xfffd)
        return -100;
    if (text::is_control(c) && c != '\t' && c != '\n' && c != '\r')
        return -25;
    if (c < 0x80 && (text::is_ascii_letter_or_digit(char(c)) || c == '\t' || c == '\n' || c == ' '))
        return 3;
    if (c >= 0x3040 && c <= 0x30ff)
        return candidate == Legacy::ShiftJis ? 14 : 4;
    if (c >= 0xac00 && c <= 0xd7af)
        return candidate == Legacy::EucKr ? 14 : 4;
    if (c >= 0x4e00 && c <= 0x9fff)
        return 9;
    if (is_cyrillic(c)) {
        if (is_ascii_letter(before) || is_ascii_letter(after))
            return -20;
        if (is_cyrillic(before) || is_cyrillic(after))
            return candidate == Legacy::Windows1251 ? 6 : 2;
        return 1;
    }
    if (TYPOGRAPHIC.find(c) != TYPOGRAPHIC.npos)
        return candidate == Legacy::Windows1252 ? 8 : 2;
    if (c > 0xa0 && c < 0xc0 && text::is_letter(before) && text::is_letter(after))
        return -20; // no word has a "¿" or "¹" in it: these are letters of another encoding
    if (c >= 0xc0 && c <= 0xff)
        return candidate == Legacy::Windows1252 ? 5 : 2;
    if (text::is_letter_or_number(c) || PUNCTUATION.find(c) != PUNCTUATION.npos)
        return 2;
    return -1;
}

// Many bytes are valid in several encodings by accident. What is written in an East Asian one shows it otherwise, too.
bool is_plausible(ByteView sample, std::string_view decoded, Legacy candidate)
{
    bool const is_east_asian = candidate == Legacy::ShiftJis || candidate == Legacy::Gbk || candidate == Legacy::EucKr;
    if (!is_east_asian)
        return true;

    // Accented letters of a western text become single ideographs among ASCII letters.
    size_t wide = 0;
    size_t alone = 0;
    size_t ideographs = 0;
    char32_t before = 0;
    for (auto [c, at, length] : text::characters(decoded)) {
        if (c >= 0x80) {
            size_t const next = at + length;
            bool const last_of_run = next >= decoded.size() || uint8_t(decoded[next]) < 0x80;
            ++wide;
            alone += before < 0x80 && last_of_run;
            ideographs += c >= 0x4e00 && c <= 0x9fff;
        }
        before = c;
    }
    if (alone * 2 > wide)
        return false;

    // Chinese read as Korean is full of ideographs; Japanese read as Korean consists of syllables that hardly occur in
    // Korean, whose codes begin or end below 0xa1.
    if (candidate == Legacy::EucKr) {
        auto const high = std::count_if(sample.begin(), sample.end(), [](uint8_t b) { return b >= 0x80; });
        auto const rare = std::count_if(sample.begin(), sample.end(), [](uint8_t b) { return b >= 0x80 && b <= 0xa0; });
        return ideographs * 4 <= wide && rare * 10 <= high;
    }
    return true;
}

int score(ByteView sample, bool is_cut, LegacyCandidate const& candidate)
{
    // A character that the end of the sample cuts in two says nothing against the encoding.
    Decoded const decoded = decode(sample, *encoding_named(candidate.label), is_cut ? Tail::Ignore : Tail::Replace);
    std::string_view const text = text::first_chars(decoded.text, LEGACY_SCORED_CHARACTERS);
    int total = decoded.had_errors || !is_plausible(sample, text, candidate.id) ? -2'000 : 0;
    char32_t before = 0;
    for (auto [c, at, length] : text::characters(text)) {
        char32_t const after = at + length < text.size() ? text::character_at(text, at + length).value : 0;
        total += score_character(before, c, after, candidate.id);
        before = c;
    }
    return total;
}

// Web pages and XML files name their encoding near their beginning. Many say "utf-8" and are something else.
NamedEncoding const* declared_encoding(std::string_view raw)
{
    constexpr std::pair<std::string_view, std::string_view> DECLARATIONS[] = {
        {"<?xml", "encoding="}, {"<meta", "charset="}};
    std::string_view const head = raw.substr(0, DECLARATION_BYTES);
    for (auto const& [tag, attribute] : DECLARATIONS) {
        size_t const at = text::find_ignoring_ascii_case(head, tag);
        size_t const found = at == head.npos ? at : text::find_ignoring_ascii_case(head, attribute, at);
        if (found == head.npos)
            continue;
        std::string_view label = text::trim_start(head.substr(found + attribute.size()));
        label.remove_prefix(label.starts_with('"') || label.starts_with('\''));
        label = label.substr(0, label.find_first_of("\"' \t\r\n;/?>"));
        if (!text::ascii_lower(label).starts_with("utf"))
            return encoding_named(label);
    }
    return nullptr;
}

DecodedText decode_legacy(ByteView bytes)
{
    ByteView const sample = bytes.first(std::min(bytes.size(), LEGACY_SAMPLE_BYTES));
    LegacyCandidate const* best = nullptr;
    int best_score = 0;
    for (LegacyCandidate const& candidate : LEGACY_CANDIDATES) {
        int const found = score(sample, sample.size() < bytes.size(), candidate);
        if (!best || found > best_score) {
            best = &candidate;
            best_score = found;
        }
    }
    std::string text = decode(bytes, *encoding_named(best->label)).text;
    if (text.empty())
        return {text::repaired(text_of(bytes)), "utf-8-lossy"};
    return {std::move(text), best->label};
}

} // namespace

DecodedText decode_text(ByteView bytes)
{
    std::string_view const raw = text_of(bytes);
    if (auto marked = decode_marked_text(bytes))
        return std::move(*marked);
    if (auto const utf16 = sniff_utf16(bytes))
        return {decode(bytes, *encoding_named(*utf16)).text, *utf16};
    if (text::is_valid(raw))
        return {std::string(raw), "utf-8"};
    if (NamedEncoding const* declared = declared_encoding(raw))
        return {decode(bytes, *declared).text, name_of(*declared)};
    return decode_legacy(bytes);
}

} // namespace vembra::formats
