#pragma once

#include "net/http_client.h"

#include <filesystem>

namespace vembra::net {

// Writes the body of a successful answer to a file, which appears only once it is whole. After any other answer there
// is no file; the caller looks at the status.
Result<HttpResponse> download(HttpClient&, HttpRequest, std::filesystem::path const& target, std::stop_token = {});

} // namespace vembra::net
