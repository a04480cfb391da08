#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>

struct wl_display;
struct ext_idle_notification_v1;

namespace vembra::platform {

// How long nobody has touched anything, as far as the display itself tells. One thread at a time.
class WaylandIdle {
public:
    std::optional<uint32_t> seconds(); // nothing where it doesn't

private:
    bool connect();
    void take_events();
    struct Ending {
        void operator()(wl_display*) const;
        void operator()(ext_idle_notification_v1*) const;
    };
    using Time = std::chrono::steady_clock::time_point;

    std::unique_ptr<wl_display, Ending> m_display;
    std::unique_ptr<ext_idle_notification_v1, Ending> m_rests; // nothing where the display doesn't tell
    std::optional<Time> m_last_touch; // nothing while somebody is there
    Time m_next_attempt;
};

} // namespace vembra::platform
