#include "app/shell/plasma_key.h"

#include "app/shell/gobject.h"
#include "app/start/desktop_entry.h"
#include "base/text.h"
#include "platform/files.h"

#include <fmt/format.h>
#include <gio/gio.h>
#include <vector>

namespace vembra::app {

static constexpr char NAME[] = "org.vembra.Vembra"; // this program's, on the bus
static constexpr char OBJECT[] = "/org/vembra/Vembra";
static constexpr char ENTRY[] = "org.vembra.Vembra.desktop";
static constexpr char DESCRIPTION[] = R"xml(<node><interface name="org.freedesktop.Application">
<method name="Activate"><arg type="a{sv}" direction="in"/></method>
<method name="ActivateAction"><arg type="s" direction="in"/><arg type="av" direction="in"/>
<arg type="a{sv}" direction="in"/></method></interface></node>)xml";
using Action = std::vector<std::string>; // component, action, and what people call them
static Action const ASK {ENTRY, "ask", "Vembra", "Ask"};

// Keys are numbers: a letter or the number of a key without one, and what is held with it.
static constexpr int32_t ALT_SPACE = 0x08000000 | ' ';
static constexpr std::pair<int32_t, char const*> HELD[] = {
    {0x10000000, "Meta+"}, {0x04000000, "Ctrl+"}, {0x08000000, "Alt+"}, {0x02000000, "Shift+"}};

static GVariant* list_of(Action const& action)
{
    GVariantBuilder list;
    g_variant_builder_init(&list, G_VARIANT_TYPE("as"));
    for (std::string const& part : action)
        g_variant_builder_add(&list, "s", part.c_str());
    return g_variant_builder_end(&list);
}

static GVariant* list_of_keys(std::vector<int32_t> const& keys)
{
    return g_variant_new_fixed_array(G_VARIANT_TYPE_INT32, keys.data(), keys.size(), sizeof(int32_t));
}

struct Service {
    char const* name;
    char const* object;
    char const* interface;
};
static constexpr Service KEYS {"org.kde.kglobalaccel", "/kglobalaccel", "org.kde.KGlobalAccel"};
static constexpr Service BUS {"org.freedesktop.DBus", "/org/freedesktop/DBus", "org.freedesktop.DBus"};

static Reply call(Service const& service, char const* method, GVariant* arguments, char const* answer)
{
    constexpr int PATIENCE_MS = 1000;
    Owned<GDBusConnection> const bus(g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr));
    if (!bus) {
        if (arguments)
            g_variant_unref(g_variant_ref_sink(arguments));
        return nullptr;
    }
    return Reply(g_dbus_connection_call_sync(bus.get(), service.name, service.object, service.interface, method,
        arguments, G_VARIANT_TYPE(answer), G_DBUS_CALL_FLAGS_NONE, PATIENCE_MS, nullptr, nullptr));
}

static std::optional<std::vector<int32_t>> keys_of(Action const& action)
{
    Reply const answer = call(KEYS, "shortcut", g_variant_new("(@as)", list_of(action)), "(ai)");
    if (!answer)
        return std::nullopt;
    std::vector<int32_t> keys;
    GVariantIter* each = nullptr;
    g_variant_get(answer.get(), "(ai)", &each);
    for (int32_t key = 0; g_variant_iter_next(each, "i", &key);)
        keys.push_back(key);
    g_variant_iter_free(each);
    std::erase(keys, 0); // one that was taken away
    return keys;
}

static Action owner_of(int32_t key)
{
    Reply const answer = call(KEYS, "action", g_variant_new("(i)", key), "(as)");
    if (!answer)
        return {};
    char const** parts = nullptr;
    g_variant_get(answer.get(), "(^a&s)", &parts);
    Action owner;
    for (char const** part = parts; *part; ++part)
        owner.emplace_back(*part);
    g_free(parts);
    return owner;
}

static std::string name_of(int32_t key)
{
    constexpr int32_t F1 = 0x01000030;
    std::string name;
    for (auto const& [held, text] : HELD) {
        if (key & held)
            name += text;
        key &= ~held;
    }
    if (key >= F1 && key < F1 + 35)
        return name + fmt::format("F{}", key - F1 + 1);
    if (key < ' ')
        return "The key of your settings";
    if (key == ' ')
        return name + "Space";
    text::append(name, char32_t(key));
    return name;
}

AskKey plasma_ask_key()
{
    AskKey key;
    auto const keys = keys_of(ASK);
    key.can_set = keys.has_value();
    key.works = keys && !keys->empty();
    if (key.works)
        key.keys = name_of(keys->front());
    return key;
}

Result<void> set_plasma_ask_key(std::filesystem::path const& folder_of_programs)
{
    std::filesystem::path const data = g_get_user_data_dir();
    // Older versions of Plasma start the small program.
    std::string const ask = program_in_entry(folder_of_programs / "vembra-ask");
    std::string const entry = fmt::format("[Desktop Entry]\nType=Application\nName={}\nExec={}\nNoDisplay=true\n"
                                          "DBusActivatable=true\nActions={};\n\n"
                                          "[Desktop Action {}]\nName={}\nExec={}\n",
        ASK[2], ask, ASK[1], ASK[1], ASK[3], ask);
    std::string const service = fmt::format("[D-BUS Service]\nName={}\nExec={} --autostart\n", NAME,
        take_text(g_shell_quote((folder_of_programs / "vembra").c_str())));
    for (auto const& [file, text] : {std::pair(data / "kglobalaccel" / ENTRY, entry),
             {data / "dbus-1/services" / (std::string(NAME) + ".service"), service}}) {
        TRY(platform::create_folders(file.parent_path()));
        TRY(platform::replace_file(file, bytes_of(text), platform::FileAccess::Readable));
    }
    call(BUS, "ReloadConfig", nullptr, "()");

    constexpr uint32_t IS_SET_NOW = 2;
    constexpr uint32_t REPLACES_EARLIER = 4;
    Action const owner = owner_of(ALT_SPACE);
    if (!owner.empty() && owner != ASK) { // it keeps its other keys
        std::vector<int32_t> keys = keys_of(owner).value_or(std::vector<int32_t>());
        std::erase(keys, ALT_SPACE);
        call(KEYS, "setForeignShortcut", g_variant_new("(@as@ai)", list_of(owner), list_of_keys(keys)), "()");
    }
    call(KEYS, "doRegister", g_variant_new("(@as)", list_of(ASK)), "()");
    call(KEYS, "setShortcut",
        g_variant_new("(@as@aiu)", list_of(ASK), list_of_keys({ALT_SPACE}), IS_SET_NOW | REPLACES_EARLIER), "(ai)");
    return {};
}

void follow_plasma_key(std::function<void(SingleInstanceIpcPayload const&)> receiver)
{
    static auto const tell = std::move(receiver);
    static constexpr GDBusInterfaceVTable CALLS {
        .method_call =
            [](GDBusConnection*, char const*, char const*, char const*, char const* method, GVariant* arguments,
                GDBusMethodInvocation* call, gpointer) {
                bool const is_asked = std::string_view(method) == "ActivateAction"; // the other key opens the window
                Reply const details(g_variant_get_child_value(arguments, is_asked ? 2 : 0));
                char const* activation = "";
                g_variant_lookup(details.get(), "activation-token", "&s", &activation);
                tell({.focus = !is_asked, .ask = is_asked, .activation = activation});
                g_dbus_method_invocation_return_value(call, nullptr);
            },
        .get_property = nullptr,
        .set_property = nullptr,
        .padding = {},
    };
    g_bus_own_name(
        G_BUS_TYPE_SESSION, NAME, G_BUS_NAME_OWNER_FLAGS_NONE,
        [](GDBusConnection* bus, char const*, gpointer) {
            static GDBusNodeInfo* const description = g_dbus_node_info_new_for_xml(DESCRIPTION, nullptr);
            g_dbus_connection_register_object(
                bus, OBJECT, description->interfaces[0], &CALLS, nullptr, nullptr, nullptr);
        },
        nullptr, nullptr, nullptr, nullptr);
}

} // namespace vembra::app
