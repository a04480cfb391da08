#pragma once

#include "llm/local/hardware.h"
#include "llm/local/runner.h"
#include "platform/background_process.h"

#include <chrono>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>
#include <thread>

namespace vembra::llm {

struct GgufRuntimeStatus {
    bool is_running = false;
    std::optional<uint16_t> port;
    std::string endpoint;
    std::optional<std::string> loaded_model;
    std::optional<std::string> binary_path;
    std::optional<std::string> error_message; // why the last start failed

    static records::RecordTable const& record();
};

// The program's own model server: at most one, started when a model is needed and stopped when nobody needs it any
// more. It ends with this object and with the program.
class LlamaServer {
public:
    LlamaServer(platform::SecretProtector&, std::shared_ptr<net::HttpClient>, net::Endpoints);
    ~LlamaServer();

    // Keeps the server from being stopped as idle while it answers.
    class Use {
    public:
        explicit Use(LlamaServer&);
        Use(Use&& other) noexcept;
        ~Use();

    private:
        friend LlamaServer;
        Use(LlamaServer&, std::lock_guard<std::mutex> const& held);
        LlamaServer* m_server;
    };
    struct Running {
        std::string base_url;
        std::string model; // the file's name
        size_t context_size;
        Use use;
    };
    enum class Install { Never, IfMissing };

    // The server with this model, or with any when none is named. ErrorCode::NotFound when there is no server program
    // or no model here. Loading takes a while; other callers wait for it.
    Result<Running> ensure(std::string_view model, Install, std::stop_token = {});

    // Who asks it has to send this. Other users of the machine reach it too, and it would tell them how much of a guess
    // it has read before.
    std::string const& key() const { return m_key; }
    GgufRuntimeStatus status() const;
    std::optional<size_t> context_size() const; // of the running one
    void stop();
    void stop_for_good(); // the program ends

private:
    struct State;
    Result<void> launch(std::filesystem::path const& program, std::filesystem::path const& model, LlamaSizing const&,
        std::stop_token const&);
    Result<std::unique_ptr<State>> wait_until_ready(std::unique_ptr<State>, std::stop_token const&);
    std::optional<Running> reuse(std::string_view model);
    Result<void> stop_other_model(std::stop_token const&);
    void watch_for_idleness(std::stop_token);

    platform::SecretProtector& m_protector;
    std::shared_ptr<net::HttpClient> m_client;
    net::Endpoints const m_endpoints;
    std::string const m_key;
    std::stop_source m_stop;

    std::timed_mutex m_starting; // held by whoever starts a server, until it is ready
    mutable std::mutex m_mutex;
    std::unique_ptr<State> m_state; // of the running server
    std::string m_error;
    int m_users = 0;
    std::condition_variable_any m_changed;
    std::chrono::steady_clock::time_point m_last_use;
    std::jthread m_idle_watch; // stops the server once nobody has asked it for a while
};

} // namespace vembra::llm
