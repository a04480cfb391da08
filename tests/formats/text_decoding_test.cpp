#include "formats/text_decoding.h"

#include "formats/encodings.h"
#include "support/repeated.h"

#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::formats;
using namespace std::string_view_literals;

TEST(TextDecoding, finds_the_encoding_of_unnamed_bytes)
{
    struct Case {
        std::string_view bytes;
        std::string_view text;
        std::string_view encoding;
    };
    Case const cases[] = {
        {"", "", "utf-8"},
        {"\xef\xbb\xbf"sv
         "abc",
            "abc", "utf-8-bom"},
        {"\xff\xfe\x41\x00\x3d\xd8\x00\xde"sv, "A😀", "utf-16le-bom"},
        {"\xfe\xff\x20\xac\xd8\x00"sv, "€\ufffd", "utf-16be-bom"},
        {"A\0B\0C\0D\0"sv, "ABCD", "utf-16le"},
        {"\0A\0B\0C\0D"sv, "ABCD", "utf-16be"},
        {"A\0B"sv, "A\0B"sv, "utf-8"},
        {"caf\xe9", "café", "windows-1252"},
        {"\x93So\x94 \x96 M\xfcller zahlt 5 \x80", "“So” – Müller zahlt 5 €", "windows-1252"},
        {"\x82\xb1\x82\xf1\x82\xc9\x82\xbf\x82\xcd\x81\x41\x90\xa2\x8a\x45", "こんにちは、世界", "shift_jis"},
        {"\xbe\xc8\xb3\xe7\xc7\xcf\xbc\xbc\xbf\xe4 \xbc\xbc\xb0\xe8", "안녕하세요 세계", "euc-kr"},
        {"\xcf\xf0\xe8\xe2\xe5\xf2, \xec\xe8\xf0!", "Привет, мир!", "windows-1251"},
        {"\xbd\xf1\xcc\xec\xcf\xc2\xce\xe7\xc8\xfd\xb5\xe3\xbf\xaa\xbb\xe1", "今天下午三点开会", "gbk"},
        {"Der B\xe4r l\xe4uft \xfc"
         "ber die Stra\xdf"
         "e.",
            "Der Bär läuft über die Straße.", "windows-1252"},
        {"\312\341\353\347\354\335\361\341", "Καλημέρα", "iso-8859-7"},
        {"\306\374\313\334\270\354\244\316\312\270\276\317\244\342\244\263\244\263\244\313\244\242\244\352\244\336\244"
         "\271\241\243",
            "日本語の文章もここにあります。", "euc-jp"},
        {"\033$BEl5~$N9A\033(B", "東京の港", "iso-2022-jp"},
        {"\344\317\302\322\317\305 \325\324\322\317, \315\311\322", "Доброе утро, мир", "koi8-r"},
        {"Za\xbf\xf3\xb3\xe6 g\xea\xb6l\xb1 ja\xbc\xf1", "Zażółć gęślą jaźń", "iso-8859-2"},
    };
    for (Case const& c : cases) {
        DecodedText const decoded = decode_text(bytes_of(c.bytes));
        EXPECT_EQ(decoded.text, c.text);
        EXPECT_EQ(decoded.encoding, c.encoding) << c.text;
    }
}

TEST(TextDecoding, a_few_broken_places_make_no_other_encoding)
{
    std::string const text = test::repeated("café, ", 30);
    DecodedText const decoded = decode_text(bytes_of(text + "caf\xe9"));
    EXPECT_EQ(decoded.text, text + "caf\ufffd");
    EXPECT_EQ(decoded.encoding, "utf-8-lossy");
}

TEST(TextDecoding, believes_what_a_page_says_of_itself)
{
    std::string const greek = "\xc5\xeb\xeb\xdc\xe4\xe1"; // "Еллда" to a guesser
    std::string const meta = "<html><META http-equiv=\"Content-Type\" content=\"text/html; charset=";
    EXPECT_EQ(decode_text(bytes_of("<?xml version='1.0' encoding='iso-8859-7'?>" + greek)).text,
        "<?xml version='1.0' encoding='iso-8859-7'?>Ελλάδα");
    EXPECT_EQ(decode_text(bytes_of(meta + "greek\">" + greek)).text, meta + "greek\">Ελλάδα");
    EXPECT_EQ(decode_text(bytes_of(meta + "greek\">Ελλάδα")).encoding, "utf-8");
    EXPECT_EQ(decode_text(bytes_of(meta + "utf-8\">caf\xe9")).text, meta + "utf-8\">café");
}

TEST(TextDecoding, a_character_cut_by_the_sample_does_not_spoil_the_guess)
{
    std::string japanese = "x"; // 16,384 bytes end within a character
    while (japanese.size() < 20'000)
        japanese += "\x82\xb1";
    EXPECT_EQ(decode_text(bytes_of(japanese)).encoding, "shift_jis");
}

TEST(TextDecoding, knows_encodings_by_the_names_of_the_web)
{
    auto const decoded = [](std::string_view label, std::string_view bytes) {
        auto const* encoding = encoding_named(label);
        return encoding ? decode_text(bytes_of(bytes), *encoding) : "unknown";
    };
    EXPECT_EQ(decoded(" Latin1 ", "\x93\xe9\x94\x81"), "“é”\u0081");
    EXPECT_EQ(decoded("ks_c_5601-1987", "\xc7\xd1"), "한");
    EXPECT_EQ(decoded("GB2312", "\xd6\xd0\xff"), "中\ufffd");
    EXPECT_EQ(decoded("iso-2022-jp", "\x1b$B$3\x1b(B!"), "こ!");
    EXPECT_EQ(decoded("koi8-r", "\xef\xbb\xbf\xc3\xa9"), "é"); // the mark is believed, not the name
    EXPECT_EQ(decoded("utf-7", "Gr+APwA3w-e"), "Grüße");
    EXPECT_EQ(decoded("x-klingon", "a"), "unknown");
}

TEST(TextDecoding, every_known_name_has_a_decoder)
{
    for (auto const* label :
        {"utf-8", "utf-16", "latin1", "ibm866", "latin2", "latin3", "latin4", "iso-8859-5", "arabic", "greek", "hebrew",
            "latin6", "iso-8859-13", "iso-8859-14", "iso-8859-15", "koi8-r", "koi8-u", "macintosh", "tis-620", "cp1250",
            "cp1251", "cp1253", "latin5", "cp1255", "cp1256", "cp1257", "cp1258", "x-mac-cyrillic", "gbk", "big5",
            "euc-jp", "iso-2022-jp", "sjis", "euc-kr", "iso-2022-kr", "hz-gb-2312", "iso-2022-cn", "cp437", "cp850"})
        EXPECT_FALSE(decode(bytes_of("ab"), *encoding_named(label)).had_errors) << label;
}

TEST(TextCleaning, keeps_what_people_see)
{
    EXPECT_EQ(clean_text("a\r\n\r\n\r\n\rb\rc\n"), "a\n\nb\nc\n");
    EXPECT_EQ(clean_text("a\n\u200b\n\ufeff\nb"), "a\n\nb");
    EXPECT_EQ(clean_text("e\u0301 o\ufb03ce\u00ad \u202eabc\U000e0041"), "é office abc");
    EXPECT_EQ(clean_text(""), "");
}
