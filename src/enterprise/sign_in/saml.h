#pragma once

#include "base/result.h"

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Signing in at an organisation whose identity provider speaks SAML 2.0.
namespace vembra::enterprise::saml {

// What the provider vouches for. Nothing is in it that wasn't signed.
struct SamlAssertion {
    std::string assertion_id;
    std::string name_id;
    std::optional<std::string> in_response_to;
    int64_t not_on_or_after_ms = 0;
    std::map<std::string, std::vector<std::string>> attributes;
};

// Takes the provider's answer apart and believes it only when the certificate's key has signed it for this audience
// and this time. The certificate is trusted because the organisation's authority has signed it.
Result<SamlAssertion> validate_saml_response(std::string_view xml, std::string_view expected_audience,
    std::string_view idp_certificate, std::optional<std::string> const& expected_in_response_to, int64_t now_ms);

} // namespace vembra::enterprise::saml
