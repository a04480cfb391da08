#include "net/url.h"

#include "base/hex.h"
#include "base/text.h"

#include <curl/curl.h>
#include <memory>
#include <unicode/bytestream.h>
#include <unicode/idna.h>

namespace vembra::net {

// curl could do it as well, but only in a process whose locale is UTF-8.
static std::string name_in_dns(std::string_view host)
{
    UErrorCode error = U_ZERO_ERROR;
    static icu::IDNA const* const names = icu::IDNA::createUTS46Instance(UIDNA_NONTRANSITIONAL_TO_ASCII, error);
    std::string name;
    icu::StringByteSink<std::string> sink(&name);
    icu::IDNAInfo info;
    if (names)
        names->nameToASCII_UTF8(host, sink, info, error);
    return name.empty() || info.hasErrors() ? text::ascii_lower(host) : name; // an address such as "[::1]"
}

std::optional<Url> parse_url(std::string const& text)
{
    if (text.find(':') != text.find("://")) // "host:/path" is no address for us, but one for curl
        return std::nullopt;
    std::unique_ptr<CURLU, decltype(&curl_url_cleanup)> const parts(curl_url(), curl_url_cleanup);
    if (curl_url_set(parts.get(), CURLUPART_URL, text.c_str(), CURLU_NON_SUPPORT_SCHEME | CURLU_ALLOW_SPACE)
        != CURLUE_OK)
        return std::nullopt;
    auto const part = [&](CURLUPart which) {
        char* value = nullptr;
        if (curl_url_get(parts.get(), which, &value, 0) != CURLUE_OK)
            return std::string();
        return std::string(std::unique_ptr<char, decltype(&curl_free)>(value, curl_free).get());
    };
    Url url {text::ascii_lower(part(CURLUPART_SCHEME)), name_in_dns(part(CURLUPART_HOST)), part(CURLUPART_PATH)};
    url.port = part(CURLUPART_PORT);
    if ((url.scheme == "https" && url.port == "443") || (url.scheme == "http" && url.port == "80"))
        url.port.clear();
    url.has_credentials = !part(CURLUPART_USER).empty() || !part(CURLUPART_PASSWORD).empty();
    url.has_query = text.find_first_of("?#") != text.npos;
    return url;
}

std::string Url::origin() const
{
    return scheme + "://" + host + (port.empty() ? "" : ":" + port);
}

bool Url::is_on(std::string_view domain) const
{
    return !domain.empty() && host.ends_with(domain)
        && (host.size() == domain.size() || host[host.size() - domain.size() - 1] == '.');
}

std::string join_url(std::string_view base, std::string_view path)
{
    base = text::trim_end_chars(text::trim(base), "/");
    if (path.starts_with("/v1/") && base.ends_with("/v1"))
        base.remove_suffix(3);
    return std::string(base) + std::string(path);
}

std::string percent_encoded(std::string_view text)
{
    std::string result;
    for (char c : text) {
        if (text::is_ascii_letter_or_digit(c) || std::string_view("-._~").find(c) != std::string_view::npos)
            result += c;
        else
            result += "%" + text::ascii_upper(hex_encode(bytes_of({&c, 1})));
    }
    return result;
}

std::string query_of(std::initializer_list<std::pair<std::string_view, std::string_view>> parameters)
{
    std::string query;
    for (auto const& [name, value] : parameters)
        query += (query.empty() ? "" : "&") + std::string(name) + "=" + percent_encoded(value);
    return query;
}

std::string percent_decoded(std::string_view text)
{
    std::string result;
    for (size_t i = 0; i < text.size(); ++i) {
        auto const byte = text[i] == '%' ? hex_decode(text.substr(i + 1, 2)) : std::nullopt;
        bool const is_escape = byte && byte->size() == 1;
        result += is_escape ? char(byte->front()) : text[i];
        i += is_escape ? 2 : 0;
    }
    return text::repaired(result);
}

std::string form_decoded(std::string_view text)
{
    std::string blanks(text);
    std::replace(blanks.begin(), blanks.end(), '+', ' ');
    return percent_decoded(blanks);
}

} // namespace vembra::net
