#include "base/hex.h"
#include "base/pattern.h"
#include "base/text.h"
#include "base/time.h"

#include <cstdlib>
#include <gtest/gtest.h>
#include <optional>

using namespace vembra;

TEST(Text, trims_unicode_white_space_and_keeps_the_rest)
{
    EXPECT_EQ(text::trim("\u00a0\u2003 a b\u3000\n"), "a b");
    EXPECT_EQ(text::trim("\u200b"), "\u200b"); // a zero-width space is no white space
    EXPECT_EQ(text::trim(" \t "), "");
}

TEST(Text, tells_bytes_and_characters_apart)
{
    std::string_view const word = "né€😀";
    EXPECT_EQ(text::char_len(word), 4u);
    EXPECT_EQ(text::first_chars(word, 3), "né€");
    EXPECT_EQ(text::char_boundary(word, 5), 3u);
    EXPECT_EQ(text::character_before(word, word.size()).value, U'😀');
}

TEST(Text, repairs_broken_sequences_without_touching_good_ones)
{
    EXPECT_EQ(text::repaired("a\xffz\xe2\x82"), "a\ufffdz\ufffd");
    EXPECT_TRUE(text::is_valid("\ufffd"));
    EXPECT_FALSE(text::is_valid("\xed\xa0\x80")); // a lone surrogate
}

TEST(Text, folds_case_by_ascii_or_by_unicode)
{
    EXPECT_EQ(text::ascii_lower("ÜBER Ab"), "Über ab");
    EXPECT_EQ(text::lower("ÜBER ΟΔΟΣ"), "über οδος");
    EXPECT_EQ(text::find_ignoring_ascii_case("one Two", "tWO"), 4u);
    EXPECT_EQ(text::find_ignoring_ascii_case("one", "two"), std::string::npos);
}

TEST(Text, lines_end_at_line_feeds_only)
{
    EXPECT_EQ(text::lines("a\r\nb\n\nc\n"), (std::vector<std::string_view> {"a", "b", "", "c"}));
    EXPECT_EQ(text::words(" a\u2003b\nc"), (std::vector<std::string_view> {"a", "b", "c"}));
}

TEST(Hex, reads_either_case_and_refuses_the_rest)
{
    EXPECT_EQ(hex_decode(" 0aFF "), (Bytes {0x0a, 0xff}));
    EXPECT_EQ(hex_decode(""), Bytes {});
    EXPECT_FALSE(hex_decode("abc"));
    EXPECT_FALSE(hex_decode("zz"));
}

TEST(Pattern, classes_cover_unicode)
{
    EXPECT_EQ(Pattern(R"(\s+)").replace_all("a\u00a0\u2003b", " "), "a b");
    EXPECT_TRUE(Pattern(R"(^[\w-]+$)").matches_all_of("naïve-größe"));
    EXPECT_EQ(Pattern("x*").replace_all("aé", "-"), "-a-é-");
    auto const found = Pattern(R"((\w+)@(\w+)?)").find("to bob@ now");
    ASSERT_TRUE(found);
    EXPECT_EQ((*found)[1], "bob");
    EXPECT_EQ((*found)[2].data(), nullptr);
}

TEST(Pattern, finds_the_same_beside_characters_of_other_scripts)
{
    struct Case {
        char const* expression;
        std::string text;
    };
    for (auto const& [expression, text] : {Case {"caf\u00e9?", "a cafe"}, Case {"[a-\u00fc]+", "12ab"},
             Case {"(?i)K\\s[^\\s\\w\u2013]\\S", "k\v-1"}, Case {R"(\x{20ac}?\pL{2,}\W\D\b)", "5 ab, c"}}) {
        Pattern const pattern(expression);
        auto const alone = pattern.find(text);
        ASSERT_TRUE(alone) << expression;
        std::string const longer = text + " \u20ac";
        EXPECT_EQ(pattern.find(longer).value()[0], (*alone)[0]) << expression;
    }
}

TEST(Time, local_days_follow_the_zone)
{
    TimeZone const berlin = TimeZone::named("Europe/Berlin").value();
    int64_t const noon = berlin.ms({2026, 3, 29, 12}); // the night before, the clocks skipped an hour
    EXPECT_EQ(civil_from_utc_ms(noon), (CivilTime {2026, 3, 29, 10}));
    EXPECT_EQ(noon - berlin.start_of_day(noon), 11 * HOUR_MS);
    EXPECT_EQ(berlin.civil(berlin.start_of_day(noon, -1)), (CivilTime {2026, 3, 28}));
    EXPECT_EQ((CivilTime {2026, 12, 31}).weekday(), 3);
    EXPECT_EQ(TimeZone::utc().civil(TimeZone::utc().ms({2026, 14, 1})), (CivilTime {2027, 2, 1}));
}

TEST(Time, the_local_zone_is_where_the_machine_is_now)
{
    char const* const set = std::getenv("TZ");
    std::optional<std::string> const before = set ? std::optional<std::string>(set) : std::nullopt;
    for (char const* zone : {"Asia/Tokyo", "Europe/Berlin"}) {
        ::setenv("TZ", zone, 1);
        EXPECT_EQ(TimeZone::local().offset_ms(0), TimeZone::named(zone).value().offset_ms(0));
    }
    before ? ::setenv("TZ", before->c_str(), 1) : ::unsetenv("TZ");
}

TEST(Text, tells_slips_of_the_pen_from_other_words)
{
    EXPECT_TRUE(text::within_edit_distance("größe", "grösse", 2));
    EXPECT_FALSE(text::within_edit_distance("größe", "grösse", 1));
    EXPECT_TRUE(text::within_edit_distance("cahce", "cache", 1));
    EXPECT_FALSE(text::within_edit_distance(std::string(65, 'a'), std::string(64, 'a'), 1));
}
