#include "net/reachable.h"

#include "base/lists.h"
#include "base/text.h"
#include "net/url.h"
#include "platform/loopback_port.h"

#include <curl/curl.h>
#include <memory>

namespace vembra::net {

bool is_reachable(std::string const& url, std::chrono::milliseconds patience)
{
    std::unique_ptr<CURL, decltype(&curl_easy_cleanup)> const connection(curl_easy_init(), curl_easy_cleanup);
    if (!connection)
        return false;
    curl_easy_setopt(connection.get(), CURLOPT_URL, url.c_str());
    curl_easy_setopt(connection.get(), CURLOPT_CONNECT_ONLY, 1L);
    curl_easy_setopt(connection.get(), CURLOPT_CONNECTTIMEOUT_MS, long(patience.count()));
    curl_easy_setopt(connection.get(), CURLOPT_NOSIGNAL, 1L);
    curl_easy_setopt(connection.get(), CURLOPT_PROXY, "");
    return curl_easy_perform(connection.get()) == CURLE_OK;
}

bool is_this_machine(std::string const& url)
{
    std::string const name = parse_url(url).value_or(Url()).host;
    bool const is_number = name.find_first_not_of("0123456789.") == name.npos; // "127.example.com" is somebody else
    return is_one_of(name, {"localhost", "[::1]"}) || (is_number && name.starts_with("127."));
}

bool is_of_another_user(std::string const& url)
{
    if (!is_this_machine(url))
        return false;
    Url const address = parse_url(url).value_or(Url());
    uint16_t const usual = address.scheme == "https" ? 443 : 80;
    return platform::owner_of_port(text::number<uint16_t>(address.port).value_or(usual))
        == platform::PortOwner::AnotherUser;
}

} // namespace vembra::net
