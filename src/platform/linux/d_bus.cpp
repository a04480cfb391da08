#include "platform/linux/d_bus.h"

#include <cstdlib>
#include <filesystem>
#include <fmt/format.h>
#include <unistd.h>

namespace vembra::platform {

static std::optional<std::string> socket_address(std::filesystem::path const& socket)
{
    std::error_code ignored;
    return std::filesystem::exists(socket, ignored) ? std::optional("unix:path=" + socket.string()) : std::nullopt;
}

std::optional<std::string> session_bus_address()
{
    if (char const* address = std::getenv("DBUS_SESSION_BUS_ADDRESS"); address && *address)
        return address;
    char const* runtime = std::getenv("XDG_RUNTIME_DIR");
    return socket_address(
        std::filesystem::path(runtime && *runtime ? runtime : fmt::format("/run/user/{}", ::getuid())) / "bus");
}

std::optional<std::string> system_bus_address()
{
    if (char const* address = std::getenv("DBUS_SYSTEM_BUS_ADDRESS"); address && *address)
        return address;
    return socket_address("/run/dbus/system_bus_socket");
}

std::string text_in(GVariant* answer)
{
    if (!answer || !g_variant_is_of_type(answer, G_VARIANT_TYPE("(s)")))
        return {};
    char const* text = nullptr;
    g_variant_get(answer, "(&s)", &text);
    return text;
}

std::shared_ptr<GDBusConnection> Bus::connection()
{
    std::lock_guard const lock(m_mutex);
    if (m_connection && !g_dbus_connection_is_closed(m_connection.get()))
        return m_connection;
    m_connection.reset();
    auto const now = std::chrono::steady_clock::now();
    if (now < m_next_attempt)
        return nullptr;
    m_next_attempt = now + std::chrono::seconds(10);
    auto const address = m_find_address();
    if (!address || address->starts_with("autolaunch:")) // would start a bus
        return nullptr;
    GDBusConnection* connection = g_dbus_connection_new_for_address_sync(address->c_str(),
        GDBusConnectionFlags(
            G_DBUS_CONNECTION_FLAGS_AUTHENTICATION_CLIENT | G_DBUS_CONNECTION_FLAGS_MESSAGE_BUS_CONNECTION),
        nullptr, nullptr, nullptr);
    if (connection)
        m_connection.reset(connection, g_object_unref);
    if (connection && m_greet)
        m_greet(connection);
    return m_connection;
}

Owned<GVariant> Bus::call(
    Target const& target, char const* method, GVariant* arguments, std::chrono::milliseconds patience)
{
    Owned<GVariant> const kept(arguments ? g_variant_ref_sink(arguments) : g_variant_ref_sink(g_variant_new("()")));
    auto const bus = connection();
    if (!bus)
        return nullptr;
    return Owned<GVariant>(g_dbus_connection_call_sync(bus.get(), target.name, target.object, target.interface, method,
        kept.get(), nullptr, m_flags, int(patience.count()), nullptr, nullptr));
}

std::vector<Owned<GVariant>> Bus::call_all(std::span<Question const> questions, std::chrono::milliseconds patience)
{
    struct Answers {
        std::vector<Owned<GVariant>> values;
        size_t missing;
    };
    struct Slot {
        Answers& answers;
        size_t index;
    };
    Answers answers {std::vector<Owned<GVariant>>(questions.size()), questions.size()};
    std::vector<Slot> slots;
    for (size_t i = 0; i < questions.size(); ++i)
        slots.push_back({answers, i});
    auto const take = [](GObject* bus, GAsyncResult* result, gpointer data) {
        auto const& slot = *static_cast<Slot*>(data);
        slot.answers.values[slot.index].reset(
            g_dbus_connection_call_finish(reinterpret_cast<GDBusConnection*>(bus), result, nullptr));
        --slot.answers.missing;
    };

    auto const bus = connection();
    GMainContext* const context = g_main_context_new();
    g_main_context_push_thread_default(context); // answers come to this thread
    for (size_t i = 0; i < questions.size(); ++i) {
        auto const& [target, method, given] = questions[i];
        Owned<GVariant> const arguments(g_variant_ref_sink(given ? given : g_variant_new("()")));
        if (bus)
            g_dbus_connection_call(bus.get(), target.name, target.object, target.interface, method, arguments.get(),
                nullptr, m_flags, int(patience.count()), nullptr, take, &slots[i]);
    }
    while (bus && answers.missing > 0)
        g_main_context_iteration(context, true);
    g_main_context_pop_thread_default(context);
    g_main_context_unref(context);
    return std::move(answers.values);
}

Owned<GVariant> Bus::property(Target const& target, char const* name, std::chrono::milliseconds patience)
{
    Target const properties {target.name, target.object, "org.freedesktop.DBus.Properties"};
    Owned<GVariant> const reply = call(properties, "Get", g_variant_new("(ss)", target.interface, name), patience);
    if (!reply || !g_variant_is_of_type(reply.get(), G_VARIANT_TYPE("(v)")))
        return nullptr;
    GVariant* value = nullptr;
    g_variant_get(reply.get(), "(v)", &value);
    return Owned<GVariant>(value);
}

} // namespace vembra::platform
