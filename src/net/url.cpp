#include "net/url.h"

#include "base/text.h"

#include <curl/curl.h>
#include <memory>

namespace vembra::net {

std::optional<Url> parse_url(std::string const& text)
{
    std::unique_ptr<CURLU, decltype(&curl_url_cleanup)> const parts(curl_url(), curl_url_cleanup);
    if (curl_url_set(parts.get(), CURLUPART_URL, text.c_str(), CURLU_NON_SUPPORT_SCHEME | CURLU_ALLOW_SPACE)
        != CURLUE_OK)
        return std::nullopt;
    auto const part = [&](CURLUPart which, unsigned flags = 0) {
        char* value = nullptr;
        if (curl_url_get(parts.get(), which, &value, flags) != CURLUE_OK)
            return std::string();
        return std::string(std::unique_ptr<char, decltype(&curl_free)>(value, curl_free).get());
    };
    return Url {text::ascii_lower(part(CURLUPART_SCHEME)), text::ascii_lower(part(CURLUPART_HOST, CURLU_PUNYCODE)),
        part(CURLUPART_PATH)};
}

} // namespace vembra::net
