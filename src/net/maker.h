#pragma once

#include <string>

namespace vembra::net {

// Whoever publishes a build names themselves in it, by VEMBRA_PORTAL, VEMBRA_UPDATE_DOMAIN and VEMBRA_UPDATE_KEY in
// CMakeLists.txt. Other builds ask nobody.
struct Maker {
    std::string portal; // "https://account.example.org"
    std::string update_domain; // newer versions of the program come from its hosts
    std::string update_key; // and are signed with this
};
Maker const& maker();

} // namespace vembra::net
