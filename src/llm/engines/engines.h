#pragma once

#include "llm/engines/local_answer.h"
#include "net/http_client.h"

#include <map>
#include <mutex>
#include <string>
#include <string_view>

// How each kind of model server is asked. An error is ErrorCode::Cancelled when the reader is gone, and anything else
// when the engine failed.
namespace vembra::llm {

// A model service that the user has installed.
Result<void> stream_ollama_chat(net::HttpClient&, ModelRequest const&, LocalAnswer&, std::stop_token);
Result<void> pull_ollama_model(
    net::HttpClient&, std::string_view endpoint, std::string const& model, std::stop_token = {});

// Everything that speaks the protocol of OpenAI's chat completions.
enum class CompletionServer {
    Other, // LM Studio, or OpenAI itself
    Own, // the program's own model server, which understands more
};
Result<void> stream_chat_completion(net::HttpClient&, CompletionServer, ModelRequest const&,
    std::string_view bearer_key, LocalAnswer&, std::stop_token);

// Asks the program's own server for one JSON value, which is returned as text.
Result<std::string> complete_json_local(net::HttpClient&, std::string_view endpoint, std::string_view bearer_key,
    std::string const& model, std::string const& system_prompt, std::string const& prompt, std::stop_token = {});

// Why there is no answer, for the log. What a server says besides stays out of it: some repeat the whole question when
// they refuse it.
std::string_view cause_for_log(Error const&);

// Remembers for a while who didn't answer, so that an absent service costs the user's time only once.
class Reachability {
public:
    bool can_be_tried(std::string const& endpoint); // a service elsewhere always can

private:
    std::mutex m_mutex;
    std::map<std::string, std::chrono::steady_clock::time_point> m_failed; // by address and port
};

} // namespace vembra::llm
