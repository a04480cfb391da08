#include "support/temporary_home.h"

#include <cstdlib>
#include <stdexcept>

namespace vembra::test {

// In memory where there is room, because syncing a disk takes up most of the time of a small test.
static std::filesystem::path place()
{
    constexpr uintmax_t ENOUGH = 1 << 30;
    std::error_code error;
    auto const memory = std::filesystem::space("/dev/shm", error);
    return !error && memory.available > ENOUGH ? "/dev/shm" : std::filesystem::temp_directory_path();
}

TemporaryHome::TemporaryHome()
{
    std::string path = (place() / "vembra-test-XXXXXX").string();
    if (!::mkdtemp(path.data()))
        throw std::runtime_error("No temporary folder can be made");
    m_path = path;

    auto set = [&](char const* name, std::optional<std::string> const& value) {
        char const* before = std::getenv(name);
        m_before[name] = before ? std::optional<std::string>(before) : std::nullopt;
        value ? ::setenv(name, value->c_str(), 1) : ::unsetenv(name);
    };
    set("HOME", path);
    for (char const* name : {"XDG_DATA_HOME", "XDG_CONFIG_HOME", "XDG_CACHE_HOME", "XDG_STATE_HOME", "XDG_RUNTIME_DIR",
             "TMPDIR", "LOCALAPPDATA", "APPDATA", "USERPROFILE", "DISPLAY", "WAYLAND_DISPLAY", "VEMBRA_DB_PATH",
             "VEMBRA_MODELS_DIR", "VEMBRA_EMBED_MODEL", "VEMBRA_EMBED_DIMS", "VEMBRA_EMBED_MAX_LEN",
             "VEMBRA_LLAMA_CTX_SIZE", "VEMBRA_LLAMA_GPU_LAYERS", "VEMBRA_GGUF_IDLE_EVICT_SECS",
             "VEMBRA_GGUF_MIRROR_PREFIX", "VEMBRA_OPENAI_MODEL", "VEMBRA_CLAUDE_MODEL", "VEMBRA_GEMINI_MODEL",
             "OPENAI_API_KEY", "ANTHROPIC_API_KEY", "GEMINI_API_KEY", "VEMBRA_ACCOUNT_API_URL",
             "VEMBRA_ENTERPRISE_API_ORIGINS", "VEMBRA_OFFLINE_VPC_MODE"})
        set(name, std::nullopt);
    set("HF_HUB_OFFLINE", "1"); // nothing is downloaded because a test stores a document
    set("DBUS_SESSION_BUS_ADDRESS", "disabled:"); // the real user's key ring stays out of it
}

TemporaryHome::~TemporaryHome()
{
    for (auto const& [name, value] : m_before)
        value ? ::setenv(name.c_str(), value->c_str(), 1) : ::unsetenv(name.c_str());
    std::error_code ignored;
    std::filesystem::remove_all(m_path, ignored);
}

} // namespace vembra::test
