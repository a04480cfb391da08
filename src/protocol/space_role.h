#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

namespace vembra::protocol {

// What a member may do in a team space, in rising order.
enum class SpaceRole : uint8_t { Viewer, Member, Admin };
std::string_view name_of(SpaceRole);
std::optional<SpaceRole> parse_space_role(std::string_view);

} // namespace vembra::protocol
