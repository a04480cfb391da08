#include "formats/text_decoding.h"

#include "base/text.h"
#include "formats/encodings.h"

#include <algorithm>
#include <memory>
#include <optional>
#include <uchardet.h>

namespace vembra::formats {

namespace {

constexpr size_t UTF16_SNIFF_BYTES = 512;
constexpr size_t DECLARATION_BYTES = 2'048;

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

struct GuessedEncoding {
    std::string_view guess; // as the detector says it
    std::string_view label;
    bool has_letters_of_its_own = false; // none that stand in one word with "a" to "z"
};
// Other answers are wrong nearly always: nobody has written in them for long, or only few ever did.
constexpr GuessedEncoding GUESSED_ENCODINGS[] = {
    {"SHIFT_JIS", "shift_jis"},
    {"EUC-JP", "euc-jp"},
    {"ISO-2022-JP", "iso-2022-jp"},
    {"GB18030", "gbk"},
    {"BIG5", "big5"},
    {"EUC-KR", "euc-kr"},
    {"UHC", "euc-kr"},
    {"WINDOWS-1250", "windows-1250"},
    {"WINDOWS-1254", "windows-1254"},
    {"WINDOWS-1257", "windows-1257"},
    {"WINDOWS-1258", "windows-1258"},
    {"ISO-8859-2", "iso-8859-2"},
    {"ISO-8859-9", "iso-8859-9"},
    {"ISO-8859-15", "iso-8859-15"},
    {"WINDOWS-1251", "windows-1251", true},
    {"WINDOWS-1253", "windows-1253", true},
    {"WINDOWS-1255", "windows-1255", true},
    {"WINDOWS-1256", "windows-1256", true},
    {"ISO-8859-5", "iso-8859-5", true},
    {"ISO-8859-7", "iso-8859-7", true},
    {"ISO-8859-8", "iso-8859-8", true},
    {"KOI8-R", "koi8-r", true},
    {"IBM866", "ibm866", true},
    {"TIS-620", "tis-620", true},
};

// Whether most letters beyond ASCII stand next to plain ones, as accents do.
bool has_accents(std::string_view sample)
{
    auto const is_plain = [&](size_t at) { return at < sample.size() && text::is_ascii_letter(sample[at]); };
    size_t others = 0;
    size_t within_words = 0;
    for (size_t i = 0; i < sample.size(); ++i) {
        if (uint8_t(sample[i]) < 0x80)
            continue;
        ++others;
        within_words += is_plain(i - 1) || is_plain(i + 1);
    }
    return within_words * 2 > others;
}

// The stretch that tells the most: a file may begin with pages of plain English.
std::string_view telling_sample(std::string_view raw)
{
    constexpr size_t SAMPLE_BYTES = 16'384, CONTEXT_BYTES = 256;
    size_t const first = size_t(std::ranges::find_if(raw, [](char c) { return uint8_t(c) >= 0x80; }) - raw.begin());
    return raw.substr(first - std::min(first, CONTEXT_BYTES), SAMPLE_BYTES);
}

// No word has a "¿" or "¹" in it: these are letters of another encoding.
bool has_signs_within_words(std::string_view text)
{
    char32_t before = 0;
    char32_t sign = 0; // behind a letter
    for (auto const [c, at, length] : text::characters(text)) {
        if (sign && text::is_letter(c))
            return true;
        sign = text::is_letter(before) && c > 0xa0 && c < 0xc0 && !text::is_letter(c) ? c : 0;
        before = c;
    }
    return false;
}

// Western texts and those of Central Europe share most letters.
std::string_view latin_encoding(std::string_view sample)
{
    constexpr std::string_view LATIN[] = {"windows-1252", "iso-8859-2", "windows-1250"};
    for (std::string_view const label : LATIN) {
        if (!has_signs_within_words(decode(bytes_of(sample), *encoding_named(label)).text))
            return label;
    }
    return LATIN[0];
}

std::string_view guess_encoding(std::string_view raw)
{
    std::string_view const sample = telling_sample(raw);
    std::unique_ptr<std::remove_pointer_t<uchardet_t>, decltype([](uchardet_t d) { uchardet_delete(d); })> const
        detector(uchardet_new());
    uchardet_handle_data(detector.get(), sample.data(), sample.size());
    uchardet_data_end(detector.get());
    auto const guess =
        std::ranges::find(GUESSED_ENCODINGS, uchardet_get_charset(detector.get()), &GuessedEncoding::guess);
    if (guess == std::end(GUESSED_ENCODINGS) || (guess->has_letters_of_its_own && has_accents(sample)))
        return latin_encoding(sample);
    std::string_view const western = "windows-1252"; // which a few accents don't tell from others
    auto const read_as = [&](std::string_view label) { return decode(bytes_of(sample), *encoding_named(label)).text; };
    return read_as(guess->label) == read_as(western) ? western : guess->label;
}

// A text in UTF-8 that was cut or pasted together has a few broken places, and is no other text for that.
bool is_broken_utf8(std::string_view raw)
{
    size_t sound = 0;
    size_t broken = 0;
    for (auto const [character, at, length] : text::characters(raw)) {
        sound += length > 1;
        broken += length == 1 && character == 0xfffd;
    }
    return sound > 20 * broken;
}

// Japanese mail and the files that came out of it are plain ASCII with switches between.
bool has_escape_sequences(std::string_view raw)
{
    return text::contains(raw, "\x1b$") && text::contains(raw, "\x1b(");
}

} // namespace

DecodedText decode_text(ByteView bytes)
{
    std::string_view const raw = text_of(bytes);
    if (auto marked = decode_marked_text(bytes))
        return std::move(*marked);
    if (auto const utf16 = sniff_utf16(bytes))
        return {decode(bytes, *encoding_named(*utf16)).text, *utf16};
    if (text::is_valid(raw) && !has_escape_sequences(raw))
        return {std::string(raw), "utf-8"};
    if (NamedEncoding const* declared = declared_encoding(raw))
        return {decode(bytes, *declared).text, name_of(*declared)};
    if (is_broken_utf8(raw))
        return {text::repaired(raw), "utf-8-lossy"};
    std::string_view const label = guess_encoding(raw);
    return {decode(bytes, *encoding_named(label)).text, label};
}

} // namespace vembra::formats
