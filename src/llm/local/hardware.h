#pragma once

#include "platform/hardware.h"

#include <cstdint>
#include <optional>
#include <span>
#include <string>

namespace vembra::records {
class RecordTable;
}

// What this machine can do for a language model.
namespace vembra::llm {

struct SystemHardwareProfile {
    uint64_t total_ram_mb = 0;
    uint64_t available_ram_mb = 0;
    uint64_t cpu_cores = 4;
    std::optional<std::string> gpu_name;
    std::optional<uint64_t> vram_mb;
    bool has_gpu_acceleration = false;
    uint64_t free_disk_mb = 0;
    std::string models_dir;
    std::string os_name = "linux";

    static records::RecordTable const& record();
};
SystemHardwareProfile system_hardware_profile();

// The card that a model runs on best; none for screens that only software draws.
platform::GraphicsCard const* best_gpu(std::span<platform::GraphicsCard const>);

// How the model server is started.
struct LlamaSizing {
    size_t context_size = 4096;
    uint64_t threads = 4;
    uint64_t batch_threads = 4;
    uint64_t batch = 512;
    uint64_t micro_batch = 256;
    std::string gpu_layers = "0"; // "auto", or how many of the model's layers the card takes
    bool flash_attention = false;

    bool operator==(LlamaSizing const&) const = default;
};
LlamaSizing size_llama_server(SystemHardwareProfile const&, uint64_t model_bytes);
LlamaSizing size_for_cpu(SystemHardwareProfile const&); // for when the card's driver fails

size_t choose_llama_context_size(SystemHardwareProfile const&); // of a server that isn't running yet

} // namespace vembra::llm
