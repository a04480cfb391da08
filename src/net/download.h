#pragma once

#include "net/http_client.h"

#include <filesystem>

namespace vembra::net {

// Writes the body of a successful answer to a file, which appears only once it is whole. After any other answer there
// is no file; the caller looks at the status. The request's own on_body sees each piece before it is written.
Result<HttpResponse> download(HttpClient&, HttpRequest, std::filesystem::path const& target, std::stop_token = {});

// What a program that was killed had of a file: those in the folder whose names begin so.
void remove_beginnings(std::filesystem::path const& folder, std::string_view beginning);

// The SHA-256 that a model hub names for a large file, with the answer that sends the reader on to where it lies. Small
// files have none.
std::string_view named_digest(HttpResponse const&);

} // namespace vembra::net
