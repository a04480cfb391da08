#pragma once

#include "auth/accounts.h"
#include "base/background_job.h"
#include "base/time.h"
#include "net/endpoints.h"
#include "net/http_client.h"

#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

namespace vembra::auth::manager {

// A sign-in at the account portal that the browser hasn't come back from. Whichever way it comes back first completes
// it; the other way finds it completed.
struct PendingPortalOAuth {
    std::string code_verifier;
    std::string portal_base_url;
    std::string provider;
    std::shared_ptr<std::atomic<bool>> completed = std::make_shared<std::atomic<bool>>(false);
    int64_t expires_at = 0; // in seconds
};

// The sign-ins that are under way. Each program has one object, which any thread may use; who is signed in is told by
// load_active_auth_account().
class AuthManager {
public:
    AuthManager(storage::Storage&, Clock const&, net::Outside);
    ~AuthManager();

    storage::Storage& storage() const { return m_storage; }
    Clock const& clock() const { return m_clock; }
    net::HttpClient& client() const; // its requests end when the user gives up or signs out
    net::Endpoints const& endpoints() const { return m_outside.endpoints; }

    // Opens the page on which somebody signs in, and runs `listen` until the browser is back. There is one such wait
    // for each key: "google", "portal_google". `provider` names it in errors.
    Result<void> sign_in_with_browser(std::string const& key, std::string_view provider, std::string const& address,
        std::function<void(std::stop_token)> listen);
    void stop_waiting_for_browser(); // whoever closed the page needn't wait until the time is up

    void add_pending(std::string const& state, PendingPortalOAuth);
    std::optional<PendingPortalOAuth> take_pending(std::string_view state); // once

    std::mutex& verification() { return m_verification; } // so that attempts at a code are counted one by one

private:
    class Client;
    void drop_expired(); // under the lock

    storage::Storage& m_storage;
    Clock const& m_clock;
    net::Outside m_outside;
    std::unique_ptr<Client> const m_client;
    std::mutex m_verification;
    std::mutex m_pending_mutex;
    std::map<std::string, PendingPortalOAuth> m_pending;
    std::mutex m_waits_mutex;
    std::map<std::string, BackgroundJob> m_waits;
};

} // namespace vembra::auth::manager
