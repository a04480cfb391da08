#include "app/shell/plasma_key.h"

#include "app/shell/gobject.h"
#include "app/start/desktop_entry.h"
#include "base/text.h"
#include "platform/files.h"

#include <fmt/format.h>
#include <gio/gio.h>
#include <vector>

namespace vembra::app {

static constexpr char SERVICE[] = "org.kde.kglobalaccel";
static constexpr char ENTRY[] = "vembra.desktop";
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

static Reply call(char const* method, GVariant* arguments, char const* answer)
{
    constexpr int PATIENCE_MS = 1000;
    Owned<GDBusConnection> const bus(g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr));
    if (!bus) {
        g_variant_unref(g_variant_ref_sink(arguments));
        return nullptr;
    }
    return Reply(g_dbus_connection_call_sync(bus.get(), SERVICE, "/kglobalaccel", "org.kde.KGlobalAccel", method,
        arguments, G_VARIANT_TYPE(answer), G_DBUS_CALL_FLAGS_NONE, PATIENCE_MS, nullptr, nullptr));
}

static std::optional<std::vector<int32_t>> keys_of(Action const& action)
{
    Reply const answer = call("shortcut", g_variant_new("(@as)", list_of(action)), "(ai)");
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
    Reply const answer = call("action", g_variant_new("(i)", key), "(as)");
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

Result<void> set_plasma_ask_key(std::filesystem::path const& program)
{
    std::filesystem::path const folder = std::filesystem::path(g_get_user_data_dir()) / "kglobalaccel";
    std::string const entry = fmt::format("[Desktop Entry]\nType=Application\nName={}\nExec={}\nNoDisplay=true\n"
                                          "Actions={};\n\n[Desktop Action {}]\nName={}\nExec={}\n",
        ASK[2], program_in_entry(program), ASK[1], ASK[1], ASK[3], program_in_entry(program));
    TRY(platform::create_folders(folder));
    TRY(platform::replace_file(folder / ENTRY, bytes_of(entry), platform::FileAccess::Readable));

    constexpr uint32_t IS_SET_NOW = 2;
    constexpr uint32_t REPLACES_EARLIER = 4;
    Action const owner = owner_of(ALT_SPACE);
    if (!owner.empty() && owner != ASK) { // it keeps its other keys
        std::vector<int32_t> keys = keys_of(owner).value_or(std::vector<int32_t>());
        std::erase(keys, ALT_SPACE);
        call("setForeignShortcut", g_variant_new("(@as@ai)", list_of(owner), list_of_keys(keys)), "()");
    }
    call("doRegister", g_variant_new("(@as)", list_of(ASK)), "()");
    call("setShortcut",
        g_variant_new("(@as@aiu)", list_of(ASK), list_of_keys({ALT_SPACE}), IS_SET_NOW | REPLACES_EARLIER), "(ai)");
    return {};
}

} // namespace vembra::app
