#pragma once

#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

namespace vembra::net {

struct Url {
    std::string scheme; // lower case, as the host
    std::string host; // as in DNS; empty for addresses like "file:///etc"
    std::string path;
    std::string port = {}; // when the address names one other than its scheme's
    bool has_credentials = false;
    bool has_query = false; // or a fragment, also an empty one

    std::string origin() const; // "https://host:8443"
    bool is_on(std::string_view domain) const; // in lower case; a host of it, or the domain itself
};
std::optional<Url> parse_url(std::string const&); // nothing without a scheme

std::string percent_decoded(std::string_view); // as valid UTF-8
std::string form_decoded(std::string_view); // the same, where "+" stands for a blank
// Where a service's path lies below its address: whatever slashes or version the user left at the end of that.
std::string join_url(std::string_view base, std::string_view path);
std::string percent_encoded(std::string_view); // as one component of a path
// "code=a%20b&state=c", for addresses and for forms.
std::string query_of(std::initializer_list<std::pair<std::string_view, std::string_view>> parameters);

} // namespace vembra::net
