#pragma once

#include <chrono>
#include <functional>
#include <gio/gio.h>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <type_traits>

namespace vembra::platform {

template <typename T> struct Release {
    void operator()(T* value) const
    {
        if constexpr (std::is_same_v<T, GVariant>)
            g_variant_unref(value);
        else
            g_object_unref(value);
    }
};
template <typename T> using Owned = std::unique_ptr<T, Release<T>>;

// Assistants start the server without the variables of the session, whose bus still stands at its usual place.
std::optional<std::string> session_bus_address();
std::optional<std::string> system_bus_address();

// A bus that may come later than this program, and go away while it runs.
class Bus {
public:
    using FindAddress = std::function<std::optional<std::string>()>;
    explicit Bus(FindAddress find_address)
        : m_find_address(std::move(find_address))
    {
    }

    struct Target {
        char const* name;
        char const* object;
        char const* interface;
    };
    // Starts no service. Nothing when the answer is an error or takes too long.
    Owned<GVariant> call(Target const&, char const* method, GVariant* arguments, std::chrono::milliseconds patience);
    // The value of a property, without the wrapping that says its type.
    Owned<GVariant> property(Target const&, char const* name, std::chrono::milliseconds patience);

private:
    std::shared_ptr<GDBusConnection> connection();

    FindAddress m_find_address;
    std::mutex m_mutex;
    std::shared_ptr<GDBusConnection> m_connection;
    std::chrono::steady_clock::time_point m_next_attempt;
};

} // namespace vembra::platform
