#include "platform/linux/wayland_idle.h"

#include <ext-idle-notify-v1.h>
#include <poll.h>
#include <string_view>
#include <wayland-client.h>

namespace vembra::platform {

static constexpr std::chrono::seconds SHORTEST(1); // that counts as a rest

void WaylandIdle::Ending::operator()(wl_display* display) const
{
    wl_display_disconnect(display);
}

void WaylandIdle::Ending::operator()(ext_idle_notification_v1* rests) const
{
    ext_idle_notification_v1_destroy(rests);
}

namespace {
// What a display offers, as long as it is being asked for.
struct Offered {
    explicit Offered(wl_display* display)
        : registry(wl_display_get_registry(display))
    {
        static constexpr wl_registry_listener PARTS {
            .global =
                [](void* data, wl_registry* registry, uint32_t name, char const* interface, uint32_t) {
                    auto& self = *static_cast<Offered*>(data);
                    auto const bind = [&](wl_interface const& part) {
                        return wl_registry_bind(registry, name, &part, 1);
                    };
                    if (std::string_view(interface) == wl_seat_interface.name && !self.seat)
                        self.seat = static_cast<wl_seat*>(bind(wl_seat_interface));
                    else if (std::string_view(interface) == ext_idle_notifier_v1_interface.name && !self.notifier)
                        self.notifier = static_cast<ext_idle_notifier_v1*>(bind(ext_idle_notifier_v1_interface));
                },
            .global_remove = [](void*, wl_registry*, uint32_t) {},
        };
        wl_registry_add_listener(registry, &PARTS, this);
        wl_display_roundtrip(display);
    }
    Offered(Offered const&) = delete;
    ~Offered()
    {
        if (notifier)
            ext_idle_notifier_v1_destroy(notifier);
        if (seat)
            wl_seat_destroy(seat);
        wl_registry_destroy(registry);
    }

    wl_registry* const registry;
    wl_seat* seat = nullptr;
    ext_idle_notifier_v1* notifier = nullptr;
};
} // namespace

bool WaylandIdle::connect()
{
    if (m_display && wl_display_get_error(m_display.get()) == 0)
        return m_rests != nullptr;
    auto const now = std::chrono::steady_clock::now();
    if (now < m_next_attempt)
        return false;
    m_next_attempt = now + std::chrono::seconds(10);
    m_last_touch.reset();
    m_rests.reset();
    m_display.reset(wl_display_connect(nullptr));
    if (!m_display)
        return false;

    Offered const offered(m_display.get());
    if (!offered.seat || !offered.notifier)
        return false;
    m_rests.reset(ext_idle_notifier_v1_get_idle_notification(
        offered.notifier, uint32_t(std::chrono::milliseconds(SHORTEST).count()), offered.seat));
    static constexpr ext_idle_notification_v1_listener RESTS {
        .idled =
            [](void* data, ext_idle_notification_v1*) {
                static_cast<WaylandIdle*>(data)->m_last_touch = std::chrono::steady_clock::now() - SHORTEST;
            },
        .resumed = [](void* data, ext_idle_notification_v1*) { static_cast<WaylandIdle*>(data)->m_last_touch.reset(); },
    };
    ext_idle_notification_v1_add_listener(m_rests.get(), &RESTS, this);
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
