#include "platform/linux/wayland_idle.h"

#include <ext-idle-notify-v1.h>
#include <poll.h>
#include <string_view>
#include <wayland-client.h>

namespace vembra::platform {

static constexpr std::chrono::seconds SHORTEST(1); // that counts as a rest

void WaylandIdle::Disconnect::operator()(wl_display* display) const
{
    wl_display_disconnect(display);
}

bool WaylandIdle::connect()
{
    if (m_display && wl_display_get_error(m_display.get()) == 0)
        return m_notifier;
    auto const now = std::chrono::steady_clock::now();
    if (now < m_next_attempt)
        return false;
    m_next_attempt = now + std::chrono::seconds(10);
    m_seat = nullptr;
    m_notifier = nullptr;
    m_last_touch.reset();
    m_display.reset(wl_display_connect(nullptr));
    if (!m_display)
        return false;

    static constexpr wl_registry_listener PARTS {
        .global =
            [](void* data, wl_registry* registry, uint32_t name, char const* interface, uint32_t) {
                auto& self = *static_cast<WaylandIdle*>(data);
                auto const bind = [&](wl_interface const& part) { return wl_registry_bind(registry, name, &part, 1); };
                if (std::string_view(interface) == wl_seat_interface.name && !self.m_seat)
                    self.m_seat = static_cast<wl_seat*>(bind(wl_seat_interface));
                else if (std::string_view(interface) == ext_idle_notifier_v1_interface.name)
                    self.m_notifier = static_cast<ext_idle_notifier_v1*>(bind(ext_idle_notifier_v1_interface));
            },
        .global_remove = [](void*, wl_registry*, uint32_t) {},
    };
    wl_registry_add_listener(wl_display_get_registry(m_display.get()), &PARTS, this);
    wl_display_roundtrip(m_display.get());
    if (!m_seat)
        m_notifier = nullptr;
    if (!m_notifier)
        return false;

    static constexpr ext_idle_notification_v1_listener RESTS {
        .idled =
            [](void* data, ext_idle_notification_v1*) {
                static_cast<WaylandIdle*>(data)->m_last_touch = std::chrono::steady_clock::now() - SHORTEST;
            },
        .resumed = [](void* data, ext_idle_notification_v1*) { static_cast<WaylandIdle*>(data)->m_last_touch.reset(); },
    };
    auto* const rests = ext_idle_notifier_v1_get_idle_notification(
        m_notifier, uint32_t(std::chrono::milliseconds(SHORTEST).count()), m_seat);
    ext_idle_notification_v1_add_listener(rests, &RESTS, this);
    return true;
}

// Events wait in the connection until somebody asks; no thread wakes for them.
void WaylandIdle::take_events()
{
    wl_display* const display = m_display.get();
    while (wl_display_prepare_read(display) != 0)
        wl_display_dispatch_pending(display);
    wl_display_flush(display);
    pollfd socket {wl_display_get_fd(display), POLLIN, 0};
    if (::poll(&socket, 1, 0) > 0)
        wl_display_read_events(display);
    else
        wl_display_cancel_read(display);
    wl_display_dispatch_pending(display);
}

std::optional<uint32_t> WaylandIdle::seconds()
{
    if (!connect())
        return std::nullopt;
    take_events();
    if (!m_last_touch)
        return 0;
    return uint32_t(
        std::chrono::duration_cast<std::chrono::seconds>(std::chrono::steady_clock::now() - *m_last_touch).count());
}

} // namespace vembra::platform
