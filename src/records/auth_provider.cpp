#include "records/auth_provider.h"

#include "base/lists.h"
#include "base/text.h"
#include "records/record.h"

namespace vembra::records {

EnumTexts const& texts_of(AuthProvider)
{
    static EnumTexts const texts {
        .names = {"google", "microsoft", "emailMagicLink", "apple", "saml", "oidc"},
        .from_column = [](std::string_view text) { return int(parse_auth_provider(text)); },
    };
    return texts;
}

AuthProvider parse_auth_provider(std::string_view stored)
{
    struct Provider {
        AuthProvider provider;
        std::vector<std::string_view> texts;
    };
    static std::vector<Provider> const PROVIDERS = {
        {AuthProvider::Google, {"google", "gsuite", "gmail"}},
        {AuthProvider::Microsoft, {"microsoft", "azure", "entra", "m365", "hotmail", "outlook"}},
        {AuthProvider::Apple, {"apple", "appleid"}},
        {AuthProvider::Saml, {"saml", "saml2", "okta_saml"}},
        {AuthProvider::Oidc, {"oidc", "openid"}},
    };
    std::string const text = text::lower(text::trim(stored));
    for (auto const& [provider, texts] : PROVIDERS) {
        if (is_one_of(text, texts))
            return provider;
    }
    return AuthProvider::EmailMagicLink;
}

} // namespace vembra::records
