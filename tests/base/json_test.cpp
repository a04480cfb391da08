#include "base/json/reader.h"
#include "base/json/writer.h"

#include <gtest/gtest.h>
#include <limits>

using namespace vembra;

template <typename T> static std::string written(T const& value)
{
    std::string result = "before ";
    json::Writer(result).write(value);
    return result.substr(7);
}

TEST(Json, floats_are_short_stay_floats_and_read_back_the_same)
{
    EXPECT_EQ(written(0.97999996F), "0.97999996");
    EXPECT_EQ(written(0.1F), "0.1");
    EXPECT_EQ(written(1.0F), "1.0");
    EXPECT_EQ(written(std::numeric_limits<float>::quiet_NaN()), "null");
    for (float value : {3.4028235e38F, 1e-45F, -0.080000006F, 16777216.0F}) {
        float read = 0;
        ASSERT_TRUE(json::Reader(written(value)).read(read));
        EXPECT_EQ(read, value);
    }
    float read = 0;
    for (char const* nearly_nothing : {"null", "1e-400", "1E-400"}) {
        read = 1;
        EXPECT_TRUE(json::Reader(nearly_nothing).read(read)) << nearly_nothing;
        EXPECT_EQ(read, 0);
    }
}

TEST(Json, at_most_127_levels_nest_and_what_is_skipped_may_be_deeper)
{
    auto const enter_all = [](size_t levels) -> Result<void> {
        std::string const text(levels, '[');
        json::Reader reader(text);
        for (size_t i = 0; i < levels; ++i)
            TRY(reader.enter('[', ""));
        return {};
    };
    EXPECT_TRUE(enter_all(127));
    EXPECT_FALSE(enter_all(128));

    std::string const deep = "[" + std::string(100'000, '[') + std::string(100'000, ']') + ",5]";
    json::Reader reader(deep);
    int five = 0;
    ASSERT_TRUE(reader.enter('[', ""));
    ASSERT_TRUE(reader.next_element().value());
    ASSERT_TRUE(reader.skip());
    ASSERT_TRUE(reader.next_element().value());
    ASSERT_TRUE(reader.read(five));
    EXPECT_EQ(five, 5);
    EXPECT_FALSE(reader.next_element().value());
    EXPECT_TRUE(reader.finish());
}

TEST(Json, integers_keep_their_whole_range)
{
    int64_t value = 0;
    ASSERT_TRUE(json::Reader("-9223372036854775808").read(value));
    EXPECT_EQ(value, INT64_MIN);
    EXPECT_EQ(written(value), "-9223372036854775808");
    EXPECT_FALSE(json::Reader("9223372036854775808").read(value));
    EXPECT_FALSE(json::Reader("1e3").read(value));
}

TEST(Json, escapes_and_pairs_of_surrogates_give_their_characters)
{
    std::string text;
    ASSERT_TRUE(json::Reader(R"("\ud83d\ude00\u00fc\/\t")").read(text));
    EXPECT_EQ(text, "😀ü/\t");
    EXPECT_EQ(written(text), "\"😀ü/\\t\"");
}
