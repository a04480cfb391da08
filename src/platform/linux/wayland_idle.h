#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>

struct wl_display;
struct wl_seat;
struct ext_idle_notifier_v1;

namespace vembra::platform {

// How long nobody has touched anything, as far as the display itself tells. One thread at a time.
class WaylandIdle {
public:
    std::optional<uint32_t> seconds(); // nothing where it doesn't

private:
    bool connect();
    void take_events();
    struct Disconnect {
        void operator()(wl_display*) const;
    };
    using Time = std::chrono::steady_clock::time_point;

    std::unique_ptr<wl_display, Disconnect> m_display;
    wl_seat* m_seat = nullptr;
    ext_idle_notifier_v1* m_notifier = nullptr;
    std::optional<Time> m_last_touch; // nothing while somebody is there
    Time m_next_attempt;
};

} // namespace vembra::platform
