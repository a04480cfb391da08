#include "protocol/space_role.h"

#include "base/text.h"

namespace vembra::protocol {

static constexpr std::string_view NAMES[] = {"viewer", "member", "admin"};

std::string_view name_of(SpaceRole role)
{
    return NAMES[size_t(role)];
}

std::optional<SpaceRole> parse_space_role(std::string_view text)
{
    for (SpaceRole role : {SpaceRole::Viewer, SpaceRole::Member, SpaceRole::Admin}) {
        if (text::equals_ignoring_ascii_case(text::trim(text), name_of(role)))
            return role;
    }
    return std::nullopt;
}

} // namespace vembra::protocol
