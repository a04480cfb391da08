#include "formats/encodings.h"

#include "base/text.h"

#include <array>
#include <unicode/ucnv.h>
#include <unicode/ucnv_cb.h>
#include <unicode/ucnv_err.h>
#include <unordered_map>

namespace vembra::formats {

class NamedEncoding {
public:
    char const* converter; // ICU's name
    std::string_view labels; // lower case, between blanks
};

namespace {

// The names are those of the WHATWG encoding standard: "latin1" means windows-1252 there, as in every browser. Old
// mail is written in some that browsers no longer read; they stand at the end.
constexpr NamedEncoding ENCODINGS[] = {
    {"UTF-8", "unicode-1-1-utf-8 unicode11utf8 unicode20utf8 utf-8 utf8 x-unicode20utf8"},
    {"UTF-16LE", "csunicode iso-10646-ucs-2 ucs-2 unicode unicodefeff utf-16 utf-16le"},
    {"UTF-16BE", "unicodefffe utf-16be"},
    {"windows-1252",
        "ansi_x3.4-1968 ascii cp1252 cp819 csisolatin1 ibm819 iso-8859-1 iso-ir-100 iso8859-1 iso88591 iso_8859-1 "
        "iso_8859-1:1987 l1 latin1 us-ascii windows-1252 x-cp1252"},
    {"ibm-866", "866 cp866 csibm866 ibm866"},
    {"ISO-8859-2", "csisolatin2 iso-8859-2 iso-ir-101 iso8859-2 iso88592 iso_8859-2 iso_8859-2:1987 l2 latin2"},
    {"ISO-8859-3", "csisolatin3 iso-8859-3 iso-ir-109 iso8859-3 iso88593 iso_8859-3 iso_8859-3:1988 l3 latin3"},
    {"ISO-8859-4", "csisolatin4 iso-8859-4 iso-ir-110 iso8859-4 iso88594 iso_8859-4 iso_8859-4:1988 l4 latin4"},
    {"ISO-8859-5", "csisolatincyrillic cyrillic iso-8859-5 iso-ir-144 iso8859-5 iso88595 iso_8859-5 iso_8859-5:1988"},
    {"ISO-8859-6",
        "arabic asmo-708 csiso88596e csiso88596i csisolatinarabic ecma-114 iso-8859-6 iso-8859-6-e iso-8859-6-i "
        "iso-ir-127 iso8859-6 iso88596 iso_8859-6 iso_8859-6:1987"},
    {"ISO-8859-7",
        "csisolatingreek ecma-118 elot_928 greek greek8 iso-8859-7 iso-ir-126 iso8859-7 iso88597 iso_8859-7 "
        "iso_8859-7:1987 sun_eu_greek"},
    {"ISO-8859-8",
        "csiso88598e csisolatinhebrew hebrew iso-8859-8 iso-8859-8-e iso-ir-138 iso8859-8 iso88598 iso_8859-8 "
        "iso_8859-8:1988 visual csiso88598i iso-8859-8-i logical"},
    {"ISO-8859-10", "csisolatin6 iso-8859-10 iso-ir-157 iso8859-10 iso885910 l6 latin6"},
    {"ISO-8859-13", "iso-8859-13 iso8859-13 iso885913"},
    {"ISO-8859-14", "iso-8859-14 iso8859-14 iso885914"},
    {"ISO-8859-15", "csisolatin9 iso-8859-15 iso8859-15 iso885915 iso_8859-15 l9"},
    {"KOI8-R", "cskoi8r koi koi8 koi8-r koi8_r"},
    {"KOI8-U", "koi8-ru koi8-u"},
    {"macintosh", "csmacintosh mac macintosh x-mac-roman"},
    {"windows-874", "dos-874 iso-8859-11 iso8859-11 iso885911 tis-620 windows-874"},
    {"windows-1250", "cp1250 windows-1250 x-cp1250"},
    {"windows-1251", "cp1251 windows-1251 x-cp1251"},
    {"windows-1253", "cp1253 windows-1253 x-cp1253"},
    {"windows-1254",
        "cp1254 csisolatin5 iso-8859-9 iso-ir-148 iso8859-9 iso88599 iso_8859-9 iso_8859-9:1989 l5 latin5 "
        "windows-1254 x-cp1254"},
    {"windows-1255", "cp1255 windows-1255 x-cp1255"},
    {"windows-1256", "cp1256 windows-1256 x-cp1256"},
    {"windows-1257", "cp1257 windows-1257 x-cp1257"},
    {"windows-1258", "cp1258 windows-1258 x-cp1258"},
    {"x-mac-cyrillic", "x-mac-cyrillic x-mac-ukrainian"},
    {"gb18030", "chinese csgb2312 csiso58gb231280 gb2312 gb_2312 gb_2312-80 gbk iso-ir-58 x-gbk gb18030"},
    {"Big5-HKSCS", "big5 big5-hkscs cn-big5 csbig5 x-x-big5"},
    {"EUC-JP", "cseucpkdfmtjapanese euc-jp x-euc-jp"},
    {"ISO-2022-JP", "csiso2022jp iso-2022-jp"},
    {"windows-31j", "csshiftjis ms932 ms_kanji shift-jis shift_jis sjis windows-31j x-sjis"},
    {"windows-949",
        "cseuckr csksc56011987 euc-kr iso-ir-149 korean ks_c_5601-1987 ks_c_5601-1989 ksc5601 ksc_5601 windows-949"},
    {"UTF-7", "unicode-1-1-utf-7 utf-7"},
    {"ibm-437", "437 cp437 ibm437"},
    {"ibm-850", "850 cp850 ibm850"},
    {"ISO-2022-KR", "csiso2022kr iso-2022-kr"},
    {"HZ-GB-2312", "hz-gb-2312"},
    {"ISO-2022-CN-EXT", "iso-2022-cn iso-2022-cn-ext"},
};

void replace_and_count(void const* context, UConverterToUnicodeArgs* args, char const*, int32_t,
    UConverterCallbackReason reason, UErrorCode* error)
{
    if (reason > UCNV_IRREGULAR)
        return;
    *static_cast<bool*>(const_cast<void*>(context)) = true;
    *error = U_ZERO_ERROR;
    UChar const replacement = 0xfffd;
    ucnv_cbToUWriteUChars(args, &replacement, 1, 0, error);
}

struct CloseConverter {
    void operator()(UConverter* converter) const { ucnv_close(converter); }
};
using Converter = std::unique_ptr<UConverter, CloseConverter>;

} // namespace

NamedEncoding const* encoding_named(std::string_view label)
{
    static auto const by_label = [] {
        std::unordered_map<std::string_view, NamedEncoding const*> result;
        for (NamedEncoding const& encoding : ENCODINGS) {
            for (std::string_view name : text::split(encoding.labels, " "))
                result.emplace(name, &encoding);
        }
        return result;
    }();
    auto const found = by_label.find(text::ascii_lower(text::trim(label)));
    return found == by_label.end() ? nullptr : found->second;
}

NamedEncoding const& encoding_of_code_page(unsigned number)
{
    constexpr std::pair<unsigned, std::string_view> CODE_PAGES[] = {{437, "cp437"}, {850, "cp850"}, {866, "cp866"},
        {874, "windows-874"}, {932, "shift_jis"}, {936, "gbk"}, {949, "euc-kr"}, {950, "big5"}, {1200, "utf-16le"},
        {10000, "macintosh"}, {10007, "x-mac-cyrillic"}, {20127, "us-ascii"}, {20866, "koi8-r"}, {21866, "koi8-u"},
        {28591, "iso-8859-1"}, {28592, "iso-8859-2"}, {28595, "iso-8859-5"}, {28597, "iso-8859-7"},
        {28599, "iso-8859-9"}, {28605, "iso-8859-15"}, {50220, "iso-2022-jp"}, {51932, "euc-jp"}, {54936, "gb18030"},
        {65001, "utf-8"}};
    auto const known = std::ranges::find(CODE_PAGES, number, [](auto const& row) { return row.first; });
    NamedEncoding const* const named = known != std::end(CODE_PAGES)
        ? encoding_named(known->second)
        : encoding_named("windows-" + std::to_string(number));
    return named ? *named : *encoding_named("windows-1252");
}

std::string_view name_of(NamedEncoding const& encoding)
{
    return encoding.converter;
}

Decoded decode(ByteView bytes, NamedEncoding const& encoding, Tail tail)
{
    Decoded result;
    UErrorCode status = U_ZERO_ERROR;
    Converter const from(ucnv_open(encoding.converter, &status));
    Converter const to(ucnv_open("UTF-8", &status));
    if (U_SUCCESS(status))
        ucnv_setToUCallBack(from.get(), replace_and_count, &result.had_errors, nullptr, nullptr, &status);
    if (U_FAILURE(status))
        return {text::repaired(text_of(bytes)), true};

    std::array<UChar, 4096> pivot;
    UChar* pivot_source = pivot.data();
    UChar* pivot_target = pivot.data();
    char const* source = reinterpret_cast<char const*>(bytes.data());
    char const* const source_end = source + bytes.size();
    std::array<char, 16'384> output;
    result.text.reserve(bytes.size() + bytes.size() / 8);
    do {
        status = U_ZERO_ERROR;
        char* target = output.data();
        ucnv_convertEx(to.get(), from.get(), &target, output.data() + output.size(), &source, source_end, pivot.data(),
            &pivot_source, &pivot_target, pivot.data() + pivot.size(), false, tail == Tail::Replace, &status);
        result.text.append(output.data(), target);
    } while (status == U_BUFFER_OVERFLOW_ERROR);
    return result;
}

std::optional<DecodedText> decode_marked_text(ByteView bytes)
{
    std::string_view const raw = text_of(bytes);
    if (raw.starts_with("\xef\xbb\xbf"))
        return DecodedText {text::repaired(raw.substr(3)), "utf-8-bom"};
    if (raw.starts_with("\xff\xfe"))
        return DecodedText {decode(bytes.subspan(2), *encoding_named("utf-16le")).text, "utf-16le-bom"};
    if (raw.starts_with("\xfe\xff"))
        return DecodedText {decode(bytes.subspan(2), *encoding_named("utf-16be")).text, "utf-16be-bom"};
    return std::nullopt;
}

std::string decode_text(ByteView bytes, NamedEncoding const& encoding)
{
    auto marked = decode_marked_text(bytes);
    return marked ? std::move(marked->text) : decode(bytes, encoding).text;
}

} // namespace vembra::formats
