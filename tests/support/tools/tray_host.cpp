// The place on a desktop where programs show their icons. It prints the name of each that asks for one.
#include <gio/gio.h>

static constexpr char DESCRIPTION[] = R"(<node><interface name="org.kde.StatusNotifierWatcher">
<method name="RegisterStatusNotifierItem"><arg type="s" direction="in"/></method></interface></node>)";

static void on_method(GDBusConnection*, char const*, char const*, char const*, char const*, GVariant* arguments,
    GDBusMethodInvocation* call, gpointer)
{
    char const* name = nullptr;
    g_variant_get(arguments, "(&s)", &name);
    g_print("%s\n", name);
    g_dbus_method_invocation_return_value(call, nullptr);
}

int main()
{
    static constexpr GDBusInterfaceVTable TABLE {on_method, nullptr, nullptr, {}};
    GDBusConnection* const bus = g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr);
    GDBusNodeInfo* const node = g_dbus_node_info_new_for_xml(DESCRIPTION, nullptr);
    if (!bus || !node)
        return 1;
    g_dbus_connection_register_object(
        bus, "/StatusNotifierWatcher", node->interfaces[0], &TABLE, nullptr, nullptr, nullptr);
    g_bus_own_name_on_connection(
        bus, "org.kde.StatusNotifierWatcher", G_BUS_NAME_OWNER_FLAGS_NONE, nullptr, nullptr, nullptr, nullptr);
    g_main_loop_run(g_main_loop_new(nullptr, FALSE));
}
