#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace vembra::net {

struct Url {
    std::string scheme; // lower case, as the host
    std::string host; // as in DNS; empty for addresses like "file:///etc"
    std::string path;
};
std::optional<Url> parse_url(std::string const&); // nothing without a scheme

std::string percent_decoded(std::string_view); // as valid UTF-8
std::string form_decoded(std::string_view); // the same, where "+" stands for a blank

} // namespace vembra::net
