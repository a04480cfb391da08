#include "protocol/hlc.h"

#include "support/stopped_clock.h"

#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::protocol;
using namespace std::string_literals;

TEST(Hlc, reads_stamps_and_refuses_other_texts)
{
    std::string const stamp = format_hlc(1'700'000'000'000, 2, "a1b2c3d4");
    EXPECT_EQ(stamp, "018bcfe56800:0002:a1b2c3d4");
    for (std::string const& text : {stamp, " 018BCFE56800:0002:a1b2c3d4 "s}) {
        auto const parsed = parse_hlc(text);
        ASSERT_TRUE(parsed) << text;
        EXPECT_EQ(parsed->physical_ms, 1'700'000'000'000u);
        EXPECT_EQ(parsed->counter, 2);
        EXPECT_EQ(parsed->node, "a1b2c3d4");
    }
    EXPECT_EQ(parse_hlc("018bcfe56800:0002:a:b")->node, "a:b");
    for (char const* text : {"", "18bcfe56800:0002:a", "018bcfe56800:002:a1", "018bcfe56800:0002:", "018bcfe56800:0002",
             "018bcfe5680g:0002:a", "-18bcfe56800:0002:a"})
        EXPECT_FALSE(parse_hlc(text)) << text;
}

TEST(Hlc, stamps_rise_whatever_the_clock_does)
{
    test::StoppedClock clock(1'700'000'000'000);
    HlcClock hlc("dev_a1b2c3d4e5f6", "018bcfe56800:fffe:other", clock);
    EXPECT_EQ(hlc.latest(), "018bcfe56800:fffe:a1b2c3d4");
    EXPECT_EQ(hlc.now(), "018bcfe56800:ffff:a1b2c3d4");
    EXPECT_EQ(hlc.now(), "018bcfe56801:0000:a1b2c3d4");
    clock.ms -= 5000;
    EXPECT_EQ(hlc.now(), "018bcfe56801:0001:a1b2c3d4");
    clock.ms += 5002;
    EXPECT_EQ(hlc.now(), "018bcfe56802:0000:a1b2c3d4");
}

// The local clock stands at 018bcfe56800 and has last given that time with the counter 5.
TEST(Hlc, moves_past_what_other_devices_wrote)
{
    struct Case {
        int64_t wall_moves;
        std::string received;
        std::string gives;
    };
    Case const cases[] = {
        {0, format_hlc(1'700'000'000'000, 9, "x"), "018bcfe56800:000a"},
        {0, format_hlc(1'700'000'000'000, 3, "x"), "018bcfe56800:0006"},
        {0, format_hlc(1'699'999'999'999, 9, "x"), "018bcfe56800:0006"},
        {7, format_hlc(1'700'000'000'000, 9, "x"), "018bcfe56807:0000"},
        {0, format_hlc(1'700'000'000'001, 9, "x"), "018bcfe56801:000a"},
        {0, format_hlc(1'700'000'000'001, 0xfffe, "x"), "018bcfe56802:0000"},
        {0, format_hlc(1'700'000'060'000, 0, "x"), "018bcfe65260:0001"},
        {0, format_hlc(1'700'000'060'001, 0, "x"), "refused"},
        {0, "yesterday", "refused"},
    };
    for (Case const& example : cases) {
        test::StoppedClock clock(1'700'000'000'000);
        HlcClock hlc("dev_a1b2c3d4e5f6", "018bcfe56800:0005:a", clock);
        clock.ms += example.wall_moves;
        auto const given = hlc.receive(example.received);
        EXPECT_EQ(given ? given->substr(0, 17) : "refused", example.gives) << example.received;
        EXPECT_EQ(hlc.latest(), given ? *given : "018bcfe56800:0005:a1b2c3d4");
    }
}

TEST(Hlc, far_future_begins_after_ten_minutes)
{
    EXPECT_FALSE(is_far_future(format_hlc(1'600'000, 0, "x"), 1'000'000));
    EXPECT_TRUE(is_far_future(format_hlc(1'600'001, 0, "x"), 1'000'000));
    EXPECT_FALSE(is_far_future("ffffffffffff", 0));
}

TEST(DeviceId, is_shortened_to_eight_letters_and_digits)
{
    EXPECT_EQ(normalize_device_id("dev_3f9a1c0b7e42"), "3f9a1c0b");
    EXPECT_EQ(normalize_device_id("DEV_AB"), "devab000");
    EXPECT_EQ(normalize_device_id(""), "00000000");
    EXPECT_EQ(generate_device_id().size(), 16u);
    EXPECT_NE(generate_device_id(), generate_device_id());
}
