#pragma once

#include <chrono>
#include <functional>
#include <gio/gio.h>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <type_traits>
#include <vector>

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

std::string text_in(GVariant* answer); // of the form "(s)"; empty for any other

// A bus that may come later than this program, and go away while it runs.
class Bus {
public:
    using FindAddress = std::function<std::optional<std::string>()>;
    enum class Absent { StaysAbsent, IsStarted }; // a service that doesn't run
    using Greet = std::function<void(GDBusConnection*)>; // what a new connection has to say first
    explicit Bus(FindAddress find_address, Absent absent = Absent::StaysAbsent, Greet greet = nullptr)
        : m_find_address(std::move(find_address))
        , m_greet(std::move(greet))
        , m_flags(absent == Absent::IsStarted ? G_DBUS_CALL_FLAGS_NONE : G_DBUS_CALL_FLAGS_NO_AUTO_START)
    {
    }

    struct Target {
        char const* name;
        char const* object;
        char const* interface;
    };
    // Nothing when the answer is an error or takes too long.
    Owned<GVariant> call(Target const&, char const* method, GVariant* arguments, std::chrono::milliseconds patience);
    // Asks all at the same time, because most of the time goes by on the way. One answer for each question.
    struct Question {
        Target target;
        char const* method;
        GVariant* arguments = nullptr;
    };
    std::vector<Owned<GVariant>> call_all(std::span<Question const>, std::chrono::milliseconds patience);
    // The value of a property, without the wrapping that says its type.
    Owned<GVariant> property(Target const&, char const* name, std::chrono::milliseconds patience);

private:
    std::shared_ptr<GDBusConnection> connection();

    FindAddress m_find_address;
    Greet m_greet;
    GDBusCallFlags m_flags;
    std::mutex m_mutex;
    std::shared_ptr<GDBusConnection> m_connection;
    std::chrono::steady_clock::time_point m_next_attempt;
};

} // namespace vembra::platform
