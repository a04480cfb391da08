#include "sync/stores/segment_names.h"

#include <gmock/gmock.h>

namespace vembra::sync {

TEST(SegmentNames, only_segments_and_snapshots_are_taken)
{
    struct Case {
        std::string_view name;
        std::string_view hlc; // none: not a segment
        bool is_snapshot = false;
        std::optional<uint64_t> batch = {};
    };
    for (Case const& expected : {
             Case {"seg_018bcfe56800_0002_a1b2c3d4.vbz", "018bcfe56800:0002:a1b2c3d4"},
             Case {"018bcfe56800_0002_a1b2c3d4.vbz", "018bcfe56800:0002:a1b2c3d4"},
             Case {"seg_018bcfe56800_0002_a1b2c3d4__b00000010_0a1b2c3d.vbz", "018bcfe56800:0002:a1b2c3d4", false, 16},
             Case {"seg_018bcfe56800_0002_a1b2c3d4__b123456789_0a1b2c3d.vbz", "018bcfe56800:0002:a1b2c3d4", false,
                 0x123456789},
             Case {"snap_018bcfe56800_0002_a1b2c3d4.vbz", "018bcfe56800:0002:a1b2c3d4", true},
             // What the clients of clouds lay beside it when two computers wrote at once, and downloads twice.
             Case {"seg_018bcfe56800_0002_a1b2c3d4__b00000010_0a1b2c3d.sync-conflict-20260102-030405-ABCDEFG.vbz", ""},
             Case {"seg_018bcfe56800_0002_a1b2c3d4-DESK.vbz", ""},
             Case {"snap_018bcfe56800_0002_a1b2c3d4 (1).vbz", ""},
             Case {"seg_018bcfe56800_0002_a1b2c3d4.vbz.tmp", ""},
             Case {"seg_018bcfe56800_0002_a1b2c3d4__b00000010_0a1b2c.vbz", ""},
             Case {"SEG_018bcfe56800_0002_a1b2c3d4.vbz", ""},
             Case {"notes.vbz", ""},
             Case {"../seg_018bcfe56800_0002_a1b2c3d4.vbz", ""},
         }) {
        SCOPED_TRACE(expected.name);
        auto const name = classify_segment_file_name(expected.name);
        ASSERT_EQ(name.has_value(), !expected.hlc.empty());
        if (!name)
            continue;
        EXPECT_EQ(name->hlc, expected.hlc);
        EXPECT_EQ(name->is_snapshot, expected.is_snapshot);
        EXPECT_EQ(name->batch_number, expected.batch);
    }
}

TEST(SegmentNames, what_is_named_here_is_found_again)
{
    // Records of other programs may have a stamp with a node of any form.
    for (std::string_view stamp : {"018bcfe56800:0002:a1b2c3d4", "018bcfe56800:0002:Ann's:PC__b1"}) {
        auto const segment = classify_segment_file_name(new_segment_file_name(stamp, 300).value());
        ASSERT_TRUE(segment) << stamp;
        EXPECT_EQ(segment->batch_number, 300);
        EXPECT_TRUE(segment->hlc.starts_with("018bcfe56800:0002:"));
        auto const snapshot = classify_segment_file_name(snapshot_file_name(stamp).value());
        ASSERT_TRUE(snapshot) << stamp;
        EXPECT_TRUE(snapshot->is_snapshot);
    }
    EXPECT_FALSE(new_segment_file_name("yesterday", 1));
}

TEST(SegmentNames, identifiers_become_one_folder_each)
{
    for (auto const& [identifier, folder] : std::initializer_list<std::pair<std::string_view, std::string_view>> {
             {"org:acme", "org_acme"}, {"a/../b", "a___b"}, {"....", "__"}, {" ", "default"}, {"", "default"},
             {".", "_"}, {"..", "_"}, {R"(\\host\share)", "__host_share"}, {"dev_0123456789ab", "dev_0123456789ab"}})
        EXPECT_EQ(sanitize_path_segment(identifier), folder);
    for (std::string_view name : {"", ".", "..", "/etc/passwd", "a/b", "a\\b", "a\nb", "\xff"})
        EXPECT_FALSE(check_file_name(name)) << name;
}

} // namespace vembra::sync
