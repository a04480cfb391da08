#pragma once

#include <optional>
#include <string>

namespace vembra::net {

struct Url {
    std::string scheme; // lower case, as the host
    std::string host; // as in DNS; empty for addresses like "file:///etc"
    std::string path;
};
std::optional<Url> parse_url(std::string const&); // nothing without a scheme

} // namespace vembra::net
