#include "llm/local/hardware.h"

#include "base/lists.h"
#include "base/text.h"
#include "llm/local/model_files.h"
#include "platform/environment.h"
#include "records/record.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <fmt/format.h>
#include <thread>

namespace vembra::llm {

using platform::GraphicsCard;

records::RecordTable const& SystemHardwareProfile::record()
{
    using P = SystemHardwareProfile;
    using records::field;
    static records::RecordTable const table("SystemHardwareProfile", "",
        {
            field(&P::total_ram_mb, "total_ram_mb"),
            field(&P::available_ram_mb, "available_ram_mb"),
            field(&P::cpu_cores, "cpu_cores"),
            field(&P::gpu_name, "gpu_name"),
            field(&P::vram_mb, "vram_mb"),
            field(&P::has_gpu_acceleration, "has_gpu_acceleration"),
            field(&P::free_disk_mb, "free_disk_mb"),
            field(&P::models_dir, "models_dir"),
            field(&P::os_name, "os_name"),
        });
    return table;
}

namespace {
constexpr uint32_t NVIDIA = 0x10de, INTEL = 0x8086, AMD = 0x1002;

bool is_virtual(std::string_view lowered)
{
    return text::contains_any(lowered,
        {"microsoft basic render driver", "llvmpipe", "swiftshader", "citrix", "parsec virtual", "virtual display"});
}

// A card of its own, not a part of the processor.
bool is_discrete(GraphicsCard const& card)
{
    std::string const name = text::ascii_lower(card.name);
    if (card.vendor == INTEL)
        return text::contains(name, "arc") && !text::contains_any(name, {"uhd", "iris", "hd graphics"});
    if (card.vendor != AMD)
        return card.vendor == NVIDIA;
    bool const is_big_vega = text::contains_any(name, {"vega 56", "vega 64"});
    if (is_one_of(name, {"amd radeon(tm) graphics", "amd radeon graphics", "radeon graphics"})
        || (text::contains(name, "radeon") && text::contains(name, "vega") && !is_big_vega))
        return false;
    return is_big_vega || name.ends_with(" rx")
        || text::contains_any(name, {" rx ", "radeon pro", "firepro", "radeon r9", "radeon r7", "w5", "w6", "w7"});
}

size_t context_size(SystemHardwareProfile const& machine, bool uses_vram)
{
    if (auto const wanted = text::number<uint64_t>(platform::environment("VEMBRA_LLAMA_CTX_SIZE")))
        return std::clamp<size_t>(*wanted, 2048, 32768);
    uint64_t const vram = machine.vram_mb.value_or(0);
    if (uses_vram)
        return vram < 3500 ? 4096 : vram < 5500 ? 8192 : vram < 12000 ? 16384 : 32768;
    return machine.total_ram_mb < 12288 ? 4096 : machine.total_ram_mb < 16384 ? 8192 : 16384;
}

// "auto" leaves it to the server; a small card takes as much of the model as fits beside the screen.
std::string gpu_layers(SystemHardwareProfile const& machine, uint64_t model_bytes)
{
    constexpr uint64_t FOR_SCREEN = 1280, FOR_CONTEXT = 384, SMALLEST_MODEL = 256, ALL_LAYERS = 28;
    if (std::string_view const wanted = platform::environment("VEMBRA_LLAMA_GPU_LAYERS"); !wanted.empty())
        return std::string(wanted);
    if (!machine.has_gpu_acceleration)
        return "0";
    if (!machine.vram_mb || *machine.vram_mb > 4500)
        return "auto";
    uint64_t const usable = *machine.vram_mb - std::min(*machine.vram_mb, FOR_SCREEN);
    uint64_t const needed = std::max(model_bytes >> 20, SMALLEST_MODEL) + FOR_CONTEXT;
    if (usable >= needed)
        return "99";
    return usable < SMALLEST_MODEL ? "0"
                                   : std::to_string(std::clamp<uint64_t>(usable * ALL_LAYERS / needed, 1, ALL_LAYERS));
}
} // namespace

GraphicsCard const* best_gpu(std::span<GraphicsCard const> cards)
{
    GraphicsCard const* best = nullptr;
    auto const rank = [](GraphicsCard const& card) { return std::pair(is_discrete(card), card.memory_mb.value_or(0)); };
    for (GraphicsCard const& card : cards) {
        bool const is_known = is_one_of(card.vendor, std::array {NVIDIA, INTEL, AMD});
        if (is_known && !is_virtual(text::ascii_lower(card.name)) && (!best || rank(card) > rank(*best)))
            best = &card;
    }
    return best;
}

SystemHardwareProfile system_hardware_profile()
{
    platform::Memory const memory = platform::memory();
    auto const cards = platform::graphics_cards();
    GraphicsCard const* const gpu = best_gpu(cards);
    std::string const models = models_dir().string();
    unsigned const cores = std::thread::hardware_concurrency();
    SystemHardwareProfile profile {
        .total_ram_mb = memory.total_mb,
        .available_ram_mb = memory.available_mb,
        .cpu_cores = cores > 0 ? cores : 4,
        .gpu_name = {},
        .vram_mb = {},
        .has_gpu_acceleration = gpu != nullptr,
        .free_disk_mb = platform::free_disk_mb(models),
        .models_dir = models,
    };
    if (gpu) {
        profile.gpu_name = gpu->name;
        profile.vram_mb = gpu->memory_mb.value_or(0) > 0 ? gpu->memory_mb : std::nullopt;
    }
    return profile;
}

size_t choose_llama_context_size(SystemHardwareProfile const& machine)
{
    return context_size(machine, machine.vram_mb.has_value());
}

LlamaSizing size_llama_server(SystemHardwareProfile const& machine, uint64_t model_bytes)
{
    LlamaSizing sizing {.gpu_layers = gpu_layers(machine, model_bytes)};
    bool const uses_gpu = sizing.gpu_layers != "0";
    uint64_t const vram = uses_gpu ? machine.vram_mb.value_or(0) : 0;
    sizing.threads = std::clamp<uint64_t>(machine.cpu_cores / 2, 1, 8);
    sizing.batch_threads = std::clamp<uint64_t>(machine.cpu_cores, 2, uses_gpu ? 12 : 8);
    sizing.context_size = context_size(machine, uses_gpu && machine.vram_mb);
    sizing.batch = vram >= 12000 ? 2048 : vram >= 5500 ? 1024 : 512;
    sizing.micro_batch = vram >= 5500 ? 512 : 256;
    sizing.flash_attention = uses_gpu;
    return sizing;
}

LlamaSizing size_for_cpu(SystemHardwareProfile const& machine)
{
    SystemHardwareProfile without_card = machine;
    without_card.vram_mb.reset();
    without_card.has_gpu_acceleration = false;
    LlamaSizing sizing = size_llama_server(without_card, 0);
    sizing.gpu_layers = "0"; // whatever the environment says
    sizing.flash_attention = false;
    sizing.batch_threads = std::clamp<uint64_t>(machine.cpu_cores, 2, 8);
    return sizing;
}

} // namespace vembra::llm
