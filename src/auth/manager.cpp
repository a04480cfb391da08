#include "auth/manager.h"

#include "base/secret_bytes.h"
#include "platform/open_address.h"

#include <algorithm>
#include <fmt/format.h>
#include <future>
#include <utility>

namespace vembra::auth::manager {

// Nobody who signs out or ends the program has to wait for a service that doesn't answer.
class AuthManager::Client : public net::HttpClient {
public:
    explicit Client(std::shared_ptr<net::HttpClient> client)
        : m_client(client ? std::move(client) : net::make_http_client())
    {
    }
    Result<net::HttpResponse> send(net::HttpRequest const& request, std::stop_token) override
    {
        std::unique_lock lock(m_mutex);
        std::stop_token stop = m_stop.get_token();
        lock.unlock();
        return m_client->send(request, std::move(stop));
    }
    void give_up()
    {
        std::lock_guard const lock(m_mutex);
        std::exchange(m_stop, {}).request_stop();
    }

private:
    std::shared_ptr<net::HttpClient> const m_client;
    std::mutex m_mutex;
    std::stop_source m_stop;
};

AuthManager::AuthManager(storage::Storage& storage, Clock const& clock, net::Outside outside)
    : m_storage(storage)
    , m_clock(clock)
    , m_outside(std::move(outside))
    , m_client(new Client(m_outside.client))
{
    if (!m_outside.open_browser)
        m_outside.open_browser = platform::open_address;
    forget_session_after_uninstall(storage);
}

AuthManager::~AuthManager()
{
    stop_waiting_for_browser();
}

net::HttpClient& AuthManager::client() const
{
    return *m_client;
}

Result<void> AuthManager::sign_in_with_browser(std::string const& key, std::string_view provider,
    std::string const& address, std::function<void(std::stop_token)> listen)
{
    BackgroundJob& wait = [&]() -> BackgroundJob& {
        std::lock_guard const lock(m_waits_mutex);
        return m_waits[key];
    }();
    // Nobody waits for a page that didn't open.
    auto const opened = std::make_shared<std::promise<bool>>();
    bool const is_free = wait.start([opened, listen = std::move(listen)](std::stop_token stop) {
        if (opened->get_future().get())
            listen(std::move(stop));
    });
    if (!is_free)
        return fail(ErrorCode::Busy,
            fmt::format("An OAuth sign-in listener for '{}' is already active; complete or cancel the browser sign-in "
                        "first.",
                key));
    auto const page = m_outside.open_browser(address);
    opened->set_value(page.has_value());
    if (!page)
        return fail(page.error().prefixed(fmt::format("Failed to launch browser for {} sign-in: ", provider)));
    return {};
}

void AuthManager::stop_waiting_for_browser()
{
    std::vector<BackgroundJob*> waits;
    {
        std::lock_guard const lock(m_waits_mutex);
        for (auto& [key, wait] : m_waits)
            waits.push_back(&wait);
    }
    m_client->give_up();
    for (BackgroundJob* const wait : waits)
        wait->stop();
    std::lock_guard const lock(m_pending_mutex); // nor does a link complete it later
    m_pending.clear();
}

void AuthManager::drop_expired()
{
    std::erase_if(
        m_pending, [now = m_clock.now_ms() / SECOND_MS](auto const& one) { return one.second.expires_at < now; });
}

void AuthManager::add_pending(std::string const& state, PendingPortalOAuth sign_in)
{
    constexpr int64_t LIFETIME_SECONDS = 600;
    std::lock_guard const lock(m_pending_mutex);
    drop_expired();
    sign_in.expires_at = m_clock.now_ms() / SECOND_MS + LIFETIME_SECONDS;
    m_pending.insert_or_assign(state, std::move(sign_in));
}

std::optional<PendingPortalOAuth> AuthManager::take_pending(std::string_view state)
{
    std::lock_guard const lock(m_pending_mutex);
    drop_expired();
    SecretBytes const asked(bytes_of(state));
    auto const found = std::ranges::find_if(m_pending, [&](auto const& one) { return asked == bytes_of(one.first); });
    if (found == m_pending.end())
        return std::nullopt;
    PendingPortalOAuth sign_in = std::move(found->second);
    m_pending.erase(found);
    return sign_in;
}

} // namespace vembra::auth::manager
