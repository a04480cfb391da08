#include "net/public_hosts.h"

#include "base/lists.h"
#include "base/text.h"

#include <algorithm>
#include <arpa/inet.h>
#include <array>
#include <fmt/format.h>
#include <netdb.h>
#include <optional>

namespace vembra::net {

static std::optional<Bytes> bytes_of_address(std::string_view address)
{
    if (address.starts_with('[') && address.ends_with(']'))
        address = address.substr(1, address.size() - 2);
    std::string const text(address);
    std::array<uint8_t, 16> bytes {};
    if (::inet_pton(AF_INET, text.c_str(), bytes.data()) == 1)
        return Bytes(bytes.begin(), bytes.begin() + 4);
    if (::inet_pton(AF_INET6, text.c_str(), bytes.data()) == 1)
        return Bytes(bytes.begin(), bytes.end());
    return std::nullopt;
}

static bool is_within(Bytes const& address, std::string_view first, size_t bits)
{
    Bytes const range = *bytes_of_address(first);
    if (range.size() != address.size())
        return false;
    for (size_t bit = 0; bit < bits; ++bit) {
        if ((address[bit / 8] ^ range[bit / 8]) & (0x80 >> bit % 8))
            return false;
    }
    return true;
}

bool is_blocked_address(std::string_view text)
{
    struct Range {
        std::string_view first;
        size_t bits;
    };
    constexpr Range BLOCKED[] = {{"0.0.0.0", 8}, {"10.0.0.0", 8}, {"100.64.0.0", 10}, {"127.0.0.0", 8},
        {"169.254.0.0", 16}, {"172.16.0.0", 12}, {"192.0.0.0", 24}, {"192.0.2.0", 24}, {"192.168.0.0", 16},
        {"198.18.0.0", 15}, {"198.51.100.0", 24}, {"203.0.113.0", 24}, {"224.0.0.0", 3}, {"::", 127}, {"ff00::", 8},
        {"fc00::", 7}, {"fe80::", 9}, {"2001:db8::", 32}, {"100::", 64}};
    auto address = bytes_of_address(text);
    if (!address)
        return false;
    // An old address in the form of a new one.
    if (is_within(*address, "::ffff:0:0", 96) || (is_within(*address, "::", 96) && !is_within(*address, "::", 127)))
        address->erase(address->begin(), address->begin() + 12);
    return std::ranges::any_of(BLOCKED, [&](Range range) { return is_within(*address, range.first, range.bits); });
}

static bool is_restricted_name(std::string_view host)
{
    host = text::trim_end_chars(host, ".");
    return host.empty() || is_one_of(host, {"localhost", "metadata", "metadata.goog", "instance-data"})
        || text::ends_with_any(host, {".localhost", ".local", ".internal", ".localdomain"});
}

// No message holds the address as it was typed: there may be a password in it.
Result<Url> validate_remote_url(std::string_view address)
{
    address = text::trim(address);
    if (address.empty())
        return fail(ErrorCode::Invalid, "Remote sync URL must not be empty");
    auto url = parse_url(std::string(address));
    if (!url)
        return fail(ErrorCode::Invalid, "Invalid remote sync URL: it doesn't begin with https:// and a host");
    if (url->scheme != "https")
        return fail(
            ErrorCode::Invalid, fmt::format("Insecure remote sync scheme '{}' rejected (HTTPS required)", url->scheme));
    if (url->has_credentials)
        return fail(ErrorCode::Invalid, "Remote sync URL must not embed username/password credentials");
    if (is_blocked_address(url->host))
        return fail(ErrorCode::Invalid,
            fmt::format("SSRF protection blocked private/loopback/metadata address '{}'", url->host));
    if (is_restricted_name(url->host))
        return fail(ErrorCode::Invalid, fmt::format("SSRF protection blocked restricted hostname '{}'", url->host));
    return std::move(*url);
}

Result<std::vector<std::string>> look_up_addresses(std::string const& host)
{
    addrinfo const wanted {.ai_flags = AI_ADDRCONFIG, .ai_socktype = SOCK_STREAM};
    addrinfo* list = nullptr;
    if (int const error = ::getaddrinfo(host.c_str(), nullptr, &wanted, &list); error != 0)
        return fail(ErrorCode::Network, ::gai_strerror(error));
    std::unique_ptr<addrinfo, decltype(&::freeaddrinfo)> const found(list, ::freeaddrinfo);
    std::vector<std::string> addresses;
    for (addrinfo const* each = list; each; each = each->ai_next) {
        std::array<char, NI_MAXHOST> text {};
        if (::getnameinfo(each->ai_addr, each->ai_addrlen, text.data(), text.size(), nullptr, 0, NI_NUMERICHOST) == 0)
            addresses.emplace_back(text.data());
    }
    return addresses;
}

namespace {

class PublicClient : public HttpClient {
public:
    PublicClient(std::shared_ptr<HttpClient> client, AddressLookup look_up)
        : m_client(std::move(client))
        , m_look_up(std::move(look_up))
    {
    }

    Result<HttpResponse> send(HttpRequest const& request, std::stop_token stop) override
    {
        Url const url = TRY(validate_remote_url(request.url));
        HttpRequest checked = request;
        checked.addresses = TRY(addresses_of(url.host));
        return m_client->send(checked, std::move(stop));
    }

private:
    Result<std::vector<std::string>> addresses_of(std::string const& host) const
    {
        if (bytes_of_address(host))
            return std::vector<std::string>();
        auto addresses = m_look_up(host);
        if (!addresses)
            return fail(
                std::move(addresses).error().prefixed(fmt::format("Failed to resolve remote sync host '{}': ", host)));
        if (addresses->empty())
            return fail(ErrorCode::Network, fmt::format("DNS resolution returned no addresses for '{}'", host));
        for (std::string const& address : *addresses) {
            if (!bytes_of_address(address) || is_blocked_address(address))
                return fail(ErrorCode::Invalid,
                    fmt::format(
                        "SSRF protection blocked remote sync host '{}' resolving to restricted IP {}", host, address));
        }
        return addresses;
    }

    std::shared_ptr<HttpClient> const m_client;
    AddressLookup const m_look_up;
};

} // namespace

std::shared_ptr<HttpClient> make_public_client(std::shared_ptr<HttpClient> client, AddressLookup look_up)
{
    return std::make_shared<PublicClient>(std::move(client), std::move(look_up));
}

} // namespace vembra::net
