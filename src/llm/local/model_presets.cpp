#include "llm/local/model_presets.h"

#include "base/text.h"
#include "llm/local/model_files.h"
#include "records/record.h"

#include <algorithm>

namespace vembra::llm {

namespace {
struct Preset {
    std::string_view model_id;
    std::string_view display_name;
    std::string_view filename; // here; the hub may call it otherwise
    std::string_view parameter_size;
    uint64_t size_bytes;
    std::string_view hub_path;
    std::string_view description;
};

// clang-format off
constexpr Preset PRESETS[] = {
    {"qwen3-4b-instruct", "Qwen3 4B Instruct (2026 Default)",
        "Qwen3-4B-Instruct-2507-Q4_K_M.gguf", "4B", 2497281120,
        "/unsloth/Qwen3-4B-Instruct-2507-GGUF/resolve/main/Qwen3-4B-Instruct-2507-Q4_K_M.gguf",
        "2026 Peravinth Default. Frontier 4B reasoning, 32K–128K context, structured JSON, and multilingual code/research synthesis."},
    {"phi-4-mini-3.8b-instruct", "Phi-4 Mini 3.8B Instruct (128K)",
        "Phi-4-mini-instruct-Q4_K_M.gguf", "3.8B", 2491874688,
        "/quellbrook/microsoft_Phi-4-mini-instruct-GGUF/resolve/main/microsoft_Phi-4-mini-instruct-Q4_K_M.gguf",
        "Microsoft 128K-context 3.8B SLM tuned for NPU/DirectML/CPU logic, math, and long-document RAG."},
    {"gemma-3-4b-it", "Gemma 3 4B Instruct (128K)",
        "gemma-3-4b-it-Q4_K_M.gguf", "4B", 2489758112,
        "/quellbrook/google_gemma-3-4b-it-GGUF/resolve/main/google_gemma-3-4b-it-Q4_K_M.gguf",
        "Google Gemma 3 4B 128K-context multilingual & multimodal-capable local SLM."},
    {"smollm3-3b-instruct", "SmolLM3 3B Instruct (128K)",
        "SmolLM3-3B-Q4_K_M.gguf", "3B", 1915306528,
        "/unsloth/SmolLM3-3B-GGUF/resolve/main/SmolLM3-3B-Q4_K_M.gguf",
        "Ultra-fast 3B dual-mode reasoning SLM ideal for 8 GB RAM laptops and NPU/CPU execution."},
    {"qwen3-8b-instruct", "Qwen3 8B Instruct",
        "Qwen3-8B-Q4_K_M.gguf", "8B", 5027783488,
        "/Qwen/Qwen3-8B-GGUF/resolve/main/Qwen3-8B-Q4_K_M.gguf",
        "High-capacity 8B reasoning SLM for 16 GB+ RAM / GPU workstations."},
    {"gemma-3-12b-it", "Gemma 3 12B Instruct (128K)",
        "gemma-3-12b-it-Q4_K_M.gguf", "12B", 7300575264,
        "/quellbrook/google_gemma-3-12b-it-GGUF/resolve/main/google_gemma-3-12b-it-Q4_K_M.gguf",
        "Workstation-class 12B 128K model for 24 GB+ RAM / 8 GB+ VRAM systems."},
    {"qwen2.5-3b-instruct", "Qwen 2.5 3B Instruct (Legacy)",
        "Qwen2.5-3B-Instruct-Q4_K_M.gguf", "3B", 2104932768,
        "/Qwen/Qwen2.5-3B-Instruct-GGUF/resolve/main/qwen2.5-3b-instruct-q4_k_m.gguf",
        "Legacy 3B Instruct model retained for backward compatibility with existing downloads."},
    {"llama-3.2-3b-instruct", "Llama 3.2 3B Instruct",
        "Llama-3.2-3B-Instruct-Q4_K_M.gguf", "3B", 2019377696,
        "/quellbrook/Llama-3.2-3B-Instruct-GGUF/resolve/main/Llama-3.2-3B-Instruct-Q4_K_M.gguf",
        "Meta's compact reasoning model. Strong natural conversational chat, code understanding, and contextual summary."},
    {"smollm2-1.7b-instruct", "SmolLM2 1.7B Instruct",
        "SmolLM2-1.7B-Instruct-Q4_K_M.gguf", "1.7B", 1055609536,
        "/HuggingFaceTB/SmolLM2-1.7B-Instruct-GGUF/resolve/main/smollm2-1.7b-instruct-q4_k_m.gguf",
        "Ultra-lightweight high-speed model for lower-spec laptops (4-8 GB RAM). Fast inference for quick summaries and daily chat."},
    {"qwen2.5-1.5b-instruct", "Qwen 2.5 1.5B Instruct",
        "Qwen2.5-1.5B-Instruct-Q4_K_M.gguf", "1.5B", 1117320736,
        "/Qwen/Qwen2.5-1.5B-Instruct-GGUF/resolve/main/qwen2.5-1.5b-instruct-q4_k_m.gguf",
        "Compact multilingual & coding-capable model ideal for 4-8 GB RAM systems prioritizing low latency."},
    {"qwen2.5-coder-3b-instruct", "Qwen 2.5 Coder 3B Instruct",
        "Qwen2.5-Coder-3B-Instruct-Q4_K_M.gguf", "3B", 2104932800,
        "/Qwen/Qwen2.5-Coder-3B-Instruct-GGUF/resolve/main/qwen2.5-coder-3b-instruct-q4_k_m.gguf",
        "Code-specialized 3B model tuned for debugging, code review, SQL/shell generation, and technical documentation."},
    {"qwen2.5-7b-instruct", "Qwen 2.5 7B Instruct",
        "Qwen2.5-7B-Instruct-Q4_K_M.gguf", "7B", 4683074240,
        "/quellbrook/Qwen2.5-7B-Instruct-GGUF/resolve/main/Qwen2.5-7B-Instruct-Q4_K_M.gguf",
        "High-capacity 7B reasoning model for 16 GB+ RAM / GPU workstations. Superior synthesis, research, and complex instruction following."},
};
// clang-format on

struct License {
    std::vector<std::string_view> families; // a part of the model's identifier
    std::string_view name;
    std::string_view url;
    std::string_view notice;
};

License const& license_of(std::string_view model_id)
{
    static std::vector<License> const licenses = {
        {{"gemma"}, "Gemma Terms of Use", "https://ai.google.dev/gemma/terms",
            "Gemma is provided under and subject to the Gemma Terms of Use and Prohibited Use Policy."},
        {{"llama"}, "Llama 3.2 Community License", "https://www.llama.com/llama3_2/license/",
            "Built with Meta Llama • Subject to Llama 3.2 Community License (700M MAU limit)."},
        {{"phi-4", "phi4", "deepseek-r1"}, "MIT", "https://opensource.org/license/mit", ""},
        {{"qwen", "smollm"}, "Apache-2.0", "https://www.apache.org/licenses/LICENSE-2.0", ""},
        {{""}, "Open Weights (See Model Card)", "", ""},
    };
    return *std::ranges::find_if(licenses,
        [id = text::ascii_lower(model_id)](License const& one) { return text::contains_any(id, one.families); });
}

std::optional<std::string> if_any(std::string_view text)
{
    return text.empty() ? std::nullopt : std::optional<std::string>(text);
}
} // namespace

records::RecordTable const& GgufCatalogEntry::record()
{
    using E = GgufCatalogEntry;
    using records::field;
    static records::RecordTable const table("GgufCatalogEntry", "",
        {
            field(&E::model_id, "model_id"),
            field(&E::filename, "filename"),
            field(&E::display_name, "display_name"),
            field(&E::parameter_size, "parameter_size"),
            field(&E::quantization, "quantization"),
            field(&E::size_bytes, "size_bytes"),
            field(&E::description, "description"),
            field(&E::download_url, "download_url"),
            field(&E::sha256, "sha256"),
            field(&E::license_name, "license_name"),
            field(&E::license_url, "license_url"),
            field(&E::attribution_notice, "attribution_notice"),
            field(&E::is_installed, "is_installed"),
            field(&E::is_default, "is_default"),
        });
    return table;
}

std::vector<GgufCatalogEntry> builtin_model_presets(net::Endpoints const& endpoints, ModelCatalogue const& catalogue)
{
    std::vector<GgufModelInfo> const files = list_local_gguf_models();
    std::vector<GgufCatalogEntry> entries;
    for (Preset const& preset : PRESETS) {
        License const& license = license_of(preset.model_id);
        GgufCatalogEntry entry {
            .model_id = std::string(preset.model_id),
            .filename = std::string(preset.filename),
            .display_name = std::string(preset.display_name),
            .parameter_size = std::string(preset.parameter_size),
            .quantization = "Q4_K_M",
            .size_bytes = preset.size_bytes,
            .description = std::string(preset.description),
            .download_url = endpoints.model_hub + std::string(preset.hub_path),
            .sha256 = {},
            .license_name = std::string(license.name),
            .license_url = if_any(license.url),
            .attribution_notice = if_any(license.notice),
            .is_installed = std::ranges::any_of(
                files, [&](auto& file) { return text::equals_ignoring_ascii_case(file.filename, preset.filename); }),
            .is_default = entries.empty(),
        };
        if (auto const newer = catalogue.find(preset.model_id); newer && newer->kind == "gguf") {
            entry.download_url = newer->download_url;
            entry.sha256 = newer->sha256_hex;
            entry.size_bytes = newer->bytes;
        }
        entries.push_back(std::move(entry));
    }
    return entries;
}

} // namespace vembra::llm
