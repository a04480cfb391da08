#include "sync/stores/segment_names.h"

#include "base/identifiers.h"
#include "base/pattern.h"
#include "base/text.h"
#include "protocol/hlc.h"

#include <algorithm>
#include <fmt/format.h>
#include <tuple>

namespace vembra::sync {

std::optional<SegmentFileName> classify_segment_file_name(std::string_view name)
{
    // Early versions wrote segments without "seg_".
    static Pattern const SEGMENT("^(?:seg_)?([0-9a-f]{12})_([0-9a-f]{4})_([0-9a-z]{8})"
                                 "(?:__b([0-9a-f]{8,16})_[0-9a-fA-F]{8})?\\.vbz$");
    static Pattern const SNAPSHOT("^snap_([0-9a-f]{12})_([0-9a-f]{4})_([0-9a-z]{8})\\.vbz$");
    auto match = SNAPSHOT.find(name);
    bool const is_snapshot = match.has_value();
    if (!match)
        match = SEGMENT.find(name);
    if (!match)
        return std::nullopt;
    SegmentFileName result {fmt::format("{}:{}:{}", (*match)[1], (*match)[2], (*match)[3]), is_snapshot, {}};
    if (!is_snapshot && (*match)[4].data())
        result.batch_number = text::number<uint64_t>((*match)[4], 16);
    return result;
}

static Result<std::string> stem_of(std::string_view hlc)
{
    auto const stamp = protocol::parse_hlc(hlc);
    if (!stamp)
        return fail(ErrorCode::Invalid, "A segment can't be named without a clock stamp");
    std::string const node = protocol::normalize_device_id(stamp->node);
    return text::replace_all(protocol::format_hlc(stamp->physical_ms, stamp->counter, node), ":", "_");
}

Result<std::string> new_segment_file_name(std::string_view hlc, uint64_t batch_number)
{
    return fmt::format("seg_{}__b{:08x}_{}.vbz", TRY(stem_of(hlc)), batch_number, random_uuid().substr(0, 8));
}

Result<std::string> snapshot_file_name(std::string_view hlc)
{
    return fmt::format("snap_{}.vbz", TRY(stem_of(hlc)));
}

std::optional<RemoteSegment> build_remote_segment(
    std::string_view file_name, std::string_view device_id, uint64_t size, std::optional<std::string> remote_id)
{
    auto name = classify_segment_file_name(file_name);
    if (!name)
        return std::nullopt;
    return RemoteSegment {std::string(file_name), std::string(device_id), std::move(name->hlc), std::move(remote_id),
        size, name->is_snapshot};
}

void sort_segments(std::vector<RemoteSegment>& segments)
{
    std::ranges::sort(segments, {}, [](RemoteSegment const& segment) {
        return std::tuple(std::string_view(segment.hlc), !segment.is_snapshot, std::string_view(segment.file_name));
    });
}

Result<void> check_file_name(std::string_view name)
{
    bool const is_plain = !name.empty() && name != "." && name != ".." && text::is_valid(name)
        && std::ranges::none_of(name, [](char c) { return text::contains("/\\\x7f", c) || uint8_t(c) < ' '; });
    if (!is_plain)
        return fail(ErrorCode::Invalid, "A file of a synchronised vault has a name that no such file may have");
    return {};
}

std::string sanitize_path_segment(std::string_view identifier)
{
    std::string name(identifier);
    std::ranges::replace_if(
        name, [](char c) { return text::contains(":/\\", c); }, '_');
    name = text::replace_all(name, "..", "_");
    if (text::trim(name).empty())
        return "default";
    return name == "." ? "_" : name;
}

} // namespace vembra::sync
