#pragma once

#include "base/result.h"
#include "mcp/protocol/session.h"

#include <chrono>

namespace vembra::mcp {

// Carries a session over two file descriptors, one message a line, until the client closes its end; what was asked by
// then is still answered. It is an error when the input ends before any message arrived or can't be read.
//
// A client may read as slowly as it likes. One that has closed its end counts as gone when it then takes nothing for as
// long as `patience`.
Result<void> serve_stdio(
    Session&, int input, int output, std::chrono::milliseconds patience = std::chrono::seconds(30));

} // namespace vembra::mcp
