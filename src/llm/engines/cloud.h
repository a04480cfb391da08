#pragma once

#include "base/secret_bytes.h"
#include "llm/engines/model_request.h"
#include "llm/settings.h"
#include "net/endpoints.h"
#include "net/http_client.h"

namespace vembra::llm {

// Asks a cloud model with the user's key. Whatever is sent must have been approved and redacted before. Gives the whole
// answer as it came.
Result<std::string> stream_cloud_chat(net::HttpClient&, net::Endpoints const&, LlmProvider, SecretBytes const& key,
    ModelRequest, EmitText const&, std::stop_token);

// The user's key of a provider as developers keep it; empty when there is none.
SecretBytes key_in_environment(LlmProvider);

} // namespace vembra::llm
