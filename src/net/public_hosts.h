#pragma once

#include "net/http_client.h"
#include "net/url.h"

// Users type the address of their storage. A wrong or a foreign setting must not have the program ask what only this
// machine, or others in its network, may ask: such places are no storage for it.
namespace vembra::net {

// Of this machine, a private network or none at all. The address as a number: "10.1.2.3", "fd00::1"; also in brackets.
bool is_blocked_address(std::string_view address);

// The address, if it is one of a public host and asked over https. Nobody is asked for that, so a name may still lead
// to a place that isn't public.
Result<Url> validate_remote_url(std::string_view address);

// The numbers behind a host's name.
using AddressLookup = std::function<Result<std::vector<std::string>>(std::string const& host)>;
Result<std::vector<std::string>> look_up_addresses(std::string const& host);

// Sends what the other client would send, but only to public hosts, and to the very addresses that were looked at.
// Refusals have the code Invalid.
std::shared_ptr<HttpClient> make_public_client(std::shared_ptr<HttpClient>, AddressLookup = look_up_addresses);

} // namespace vembra::net
