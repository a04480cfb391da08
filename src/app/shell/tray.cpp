#include "app/shell/tray.h"

#include "app/shell/appearance.h"
#include "app/shell/gobject.h"
#include "app/shell/icon.h"
#include "base/log.h"

#include <fmt/format.h>
#include <gdk-pixbuf/gdk-pixbuf.h>
#include <gio/gio.h>
#include <libdbusmenu-glib/dbusmenu-glib.h>
#include <unistd.h>

namespace vembra::app {

static constexpr std::string_view TARGET = "vembra_app_lib";
static constexpr char OBJECT[] = "/StatusNotifierItem";
static constexpr char MENU[] = "/MenuBar";
static constexpr char INTERFACE[] = "org.kde.StatusNotifierItem";
static constexpr char WATCHER[] = "org.kde.StatusNotifierWatcher";

static constexpr char DESCRIPTION[] = R"xml(<node><interface name="org.kde.StatusNotifierItem">
<property name="Category" type="s" access="read"/>
<property name="Id" type="s" access="read"/>
<property name="Title" type="s" access="read"/>
<property name="Status" type="s" access="read"/>
<property name="IconName" type="s" access="read"/>
<property name="IconPixmap" type="a(iiay)" access="read"/>
<property name="ToolTip" type="(sa(iiay)ss)" access="read"/>
<property name="ItemIsMenu" type="b" access="read"/>
<property name="Menu" type="o" access="read"/>
<method name="ProvideXdgActivationToken"><arg type="s" direction="in"/></method>
<method name="Activate"><arg type="i" direction="in"/><arg type="i" direction="in"/></method>
<method name="SecondaryActivate"><arg type="i" direction="in"/><arg type="i" direction="in"/></method>
<method name="ContextMenu"><arg type="i" direction="in"/><arg type="i" direction="in"/></method>
<method name="Scroll"><arg type="i" direction="in"/><arg type="s" direction="in"/></method>
<signal name="NewToolTip"/>
</interface></node>)xml";

struct Tray::Item {
    Actions actions;
    bool is_shown = false;
    std::string tooltip = "Vembra — Tracking Active";
    std::string name = fmt::format("org.kde.StatusNotifierItem-{}-1", ::getpid());
    Owned<GDBusConnection> bus;
    Owned<DbusmenuServer> menu;
    Owned<DbusmenuMenuitem> tracking;

    Owned<DbusmenuMenuitem> add_entry(DbusmenuMenuitem* root, char const* label, std::function<void()> const&);
    void build_menu();
    void appear();
    void register_at_watcher();
    GVariant* property(std::string_view) const;
};

// Pictures travel as rows of alpha, red, green and blue.
static GVariant* pixmaps()
{
    GVariantBuilder list;
    g_variant_builder_init(&list, G_VARIANT_TYPE("a(iiay)"));
    for (int const size : {22, 44}) {
        Owned<GdkPixbuf> const icon = program_icon(size);
        if (!icon)
            continue;
        std::string pixels;
        guint8 const* const rows = gdk_pixbuf_read_pixels(icon.get());
        for (int y = 0; y < size; ++y) {
            for (int x = 0; x < size; ++x) {
                guint8 const* const pixel = rows + y * gdk_pixbuf_get_rowstride(icon.get()) + x * 4;
                pixels += {char(pixel[3]), char(pixel[0]), char(pixel[1]), char(pixel[2])};
            }
        }
        GVariant* const bytes = g_variant_new_fixed_array(G_VARIANT_TYPE_BYTE, pixels.data(), pixels.size(), 1);
        g_variant_builder_add(&list, "(ii@ay)", size, size, bytes);
    }
    return g_variant_builder_end(&list);
}

GVariant* Tray::Item::property(std::string_view property) const
{
    if (property == "Category")
        return g_variant_new_string("ApplicationStatus");
    if (property == "Id")
        return g_variant_new_string("vembra-main-tray");
    if (property == "Title")
        return g_variant_new_string("Vembra");
    if (property == "Status")
        return g_variant_new_string("Active");
    if (property == "IconName")
        return g_variant_new_string("");
    if (property == "IconPixmap")
        return pixmaps();
    if (property == "ToolTip")
        return g_variant_new(
            "(s@a(iiay)ss)", "", g_variant_new_array(G_VARIANT_TYPE("(iiay)"), nullptr, 0), tooltip.c_str(), "");
    if (property == "ItemIsMenu")
        return g_variant_new_boolean(FALSE);
    return g_variant_new_object_path(MENU);
}

Owned<DbusmenuMenuitem> Tray::Item::add_entry(
    DbusmenuMenuitem* root, char const* label, std::function<void()> const& action)
{
    Owned<DbusmenuMenuitem> entry(dbusmenu_menuitem_new());
    dbusmenu_menuitem_property_set(entry.get(), DBUSMENU_MENUITEM_PROP_LABEL, label);
    g_signal_connect(entry.get(), DBUSMENU_MENUITEM_SIGNAL_ITEM_ACTIVATED,
        G_CALLBACK(
            +[](DbusmenuMenuitem*, guint, gpointer action) { (*static_cast<std::function<void()> const*>(action))(); }),
        const_cast<std::function<void()>*>(&action));
    dbusmenu_menuitem_child_append(root, entry.get());
    return entry;
}

void Tray::Item::build_menu()
{
    Owned<DbusmenuMenuitem> const root(dbusmenu_menuitem_new());
    add_entry(root.get(), "Open Vembra Dashboard", actions.open);
    if (actions.toggle_tracking)
        tracking = add_entry(root.get(), "Pause Activity Tracking", actions.toggle_tracking);
    Owned<DbusmenuMenuitem> const line(dbusmenu_menuitem_new());
    dbusmenu_menuitem_property_set(line.get(), DBUSMENU_MENUITEM_PROP_TYPE, DBUSMENU_CLIENT_TYPES_SEPARATOR);
    dbusmenu_menuitem_child_append(root.get(), line.get());
    add_entry(root.get(), "Quit Vembra", actions.quit);
    menu.reset(dbusmenu_server_new(MENU));
    dbusmenu_server_set_root(menu.get(), root.get());
}

void Tray::Item::register_at_watcher()
{
    g_dbus_connection_call(bus.get(), WATCHER, "/StatusNotifierWatcher", WATCHER, "RegisterStatusNotifierItem",
        g_variant_new("(s)", name.c_str()), nullptr, G_DBUS_CALL_FLAGS_NO_AUTO_START, -1, nullptr, nullptr, nullptr);
}

void Tray::Item::appear()
{
    bus.reset(g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr));
    if (!bus) {
        log::info(TARGET, "There is no session bus, and so no icon in the tray");
        return;
    }
    static GDBusNodeInfo* const node = g_dbus_node_info_new_for_xml(DESCRIPTION, nullptr);
    static constexpr GDBusInterfaceVTable TABLE {
        [](GDBusConnection*, char const*, char const*, char const*, char const* method, GVariant* arguments,
            GDBusMethodInvocation* call, gpointer item) {
            if (std::string_view(method) == "ProvideXdgActivationToken") { // for the click that comes next
                char const* token = nullptr;
                g_variant_get(arguments, "(&s)", &token);
                use_activation_token(token);
            }
            g_dbus_method_invocation_return_value(call, nullptr);
            if (std::string_view(method) == "Activate")
                static_cast<Tray::Item*>(item)->actions.open();
        },
        [](GDBusConnection*, char const*, char const*, char const*, char const* name, GError**, gpointer item) {
            return static_cast<Tray::Item*>(item)->property(name);
        },
        nullptr,
        {},
    };
    g_dbus_connection_register_object(bus.get(), OBJECT, node->interfaces[0], &TABLE, this, nullptr, nullptr);
    build_menu();
    g_bus_own_name_on_connection(
        bus.get(), name.c_str(), G_BUS_NAME_OWNER_FLAGS_NONE, nullptr, nullptr, nullptr, nullptr);
    // Again whenever the desktop's panel starts anew.
    g_bus_watch_name_on_connection(
        bus.get(), WATCHER, G_BUS_NAME_WATCHER_FLAGS_NONE,
        [](GDBusConnection*, char const*, char const*, gpointer item) {
            static_cast<Tray::Item*>(item)->is_shown = true;
            static_cast<Tray::Item*>(item)->register_at_watcher();
        },
        [](GDBusConnection*, char const*, gpointer item) { static_cast<Tray::Item*>(item)->is_shown = false; }, this,
        nullptr);
}

Tray::Tray(Actions actions)
    : m_item(std::make_unique<Item>())
{
    m_item->actions = std::move(actions);
    m_item->appear();
}

Tray::~Tray() = default;

bool Tray::is_shown() const
{
    return m_item->is_shown;
}

void Tray::set_tooltip(std::string tooltip)
{
    if (tooltip == m_item->tooltip)
        return;
    m_item->tooltip = std::move(tooltip);
    if (m_item->bus)
        g_dbus_connection_emit_signal(m_item->bus.get(), nullptr, OBJECT, INTERFACE, "NewToolTip", nullptr, nullptr);
}

void Tray::show_tracking(bool is_paused, bool can_change)
{
    if (!m_item->tracking)
        return;
    dbusmenu_menuitem_property_set(m_item->tracking.get(), DBUSMENU_MENUITEM_PROP_LABEL,
        is_paused ? "Resume Activity Tracking" : "Pause Activity Tracking");
    dbusmenu_menuitem_property_set_bool(m_item->tracking.get(), DBUSMENU_MENUITEM_PROP_ENABLED, can_change);
}

} // namespace vembra::app
