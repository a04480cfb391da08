#include "llm/local/recommendation.h"

#include "base/lists.h"
#include "base/text.h"
#include "records/record.h"

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <fmt/format.h>
#include <tuple>

namespace fs = std::filesystem;

namespace vembra::llm {

records::EnumTexts const& texts_of(ModelUseCase)
{
    static records::EnumTexts const texts {.names = {"general", "coding", "research", "writing"}};
    return texts;
}

records::EnumTexts const& texts_of(ModelPriority)
{
    static records::EnumTexts const texts {.names = {"speed", "balanced", "quality"}};
    return texts;
}

records::RecordTable const& ModelUsagePreferences::record()
{
    using P = ModelUsagePreferences;
    using records::field;
    static records::RecordTable const table("ModelUsagePreferences", "",
        {
            field(&P::primary_use_case, "primary_use_case").or_default(),
            field(&P::priority, "priority").or_default(),
            field(&P::multilingual, "multilingual").or_default(),
            field(&P::offline_only, "offline_only").or_default(),
        });
    return table;
}

records::RecordTable const& RecommendedOfflineModel::record()
{
    using M = RecommendedOfflineModel;
    using records::field;
    static records::RecordTable const table("RecommendedOfflineModel", "",
        {
            field(&M::model_id, "model_id"),
            field(&M::filename, "filename"),
            field(&M::display_name, "display_name"),
            field(&M::parameter_size, "parameter_size"),
            field(&M::quantization, "quantization"),
            field(&M::size_bytes, "size_bytes"),
            field(&M::download_url, "download_url"),
            field(&M::description, "description"),
            field(&M::license_name, "license_name"),
            field(&M::license_url, "license_url"),
            field(&M::attribution_notice, "attribution_notice"),
            field(&M::min_ram_mb, "min_ram_mb"),
            field(&M::recommended_ram_mb, "recommended_ram_mb"),
            field(&M::vram_mb, "vram_mb"),
            field(&M::strengths, "strengths"),
            field(&M::estimated_tokens_per_sec, "estimated_tokens_per_sec"),
            field(&M::is_installed, "is_installed"),
            field(&M::is_recommended, "is_recommended"),
            field(&M::recommendation_reason, "recommendation_reason"),
            field(&M::compatibility_note, "compatibility_note"),
            field(&M::fit_score, "fit_score"),
        });
    return table;
}

namespace {
// What is known of a model besides what the catalogue says. Memory in MiB, speeds in tokens a second.
struct ModelProfile {
    std::string_view model_id;
    std::vector<std::string> strengths;
    uint64_t min_ram;
    uint64_t recommended_ram;
    uint64_t full_vram; // to run on the graphics card alone
    uint32_t cpu_speed;
    uint32_t gpu_speed;
    std::array<uint32_t, 4> scores; // by use case
};

std::vector<ModelProfile> const& profiles()
{
    // clang-format off
    static std::vector<ModelProfile> const known = {
        {"qwen3-4b-instruct", {"research", "writing", "multilingual", "general", "coding"}, 6144, 8192, 2800, 16, 52, {30, 26, 28, 28}},
        {"phi-4-mini-3.8b-instruct", {"coding", "research", "general", "speed"}, 6144, 8192, 2600, 18, 58, {26, 26, 26, 8}},
        {"gemma-3-4b-it", {"writing", "research", "multilingual", "general"}, 6144, 8192, 2700, 16, 54, {26, 8, 24, 28}},
        {"smollm3-3b-instruct", {"speed", "writing", "general", "coding"}, 4096, 8192, 2048, 24, 68, {24, 20, 8, 24}},
        {"qwen3-8b-instruct", {"research", "coding", "writing", "multilingual", "general"}, 12288, 16384, 5500, 8, 32, {25, 26, 30, 8}},
        {"gemma-3-12b-it", {"research", "writing", "coding", "multilingual"}, 16384, 24576, 8192, 5, 22, {22, 8, 26, 26}},
        {"qwen2.5-3b-instruct", {"research", "writing", "multilingual", "general", "coding"}, 6144, 8192, 2560, 18, 55, {20, 16, 20, 20}},
        {"llama-3.2-3b-instruct", {"writing", "general", "speed"}, 6144, 8192, 2458, 19, 58, {20, 10, 16, 24}},
        {"smollm2-1.7b-instruct", {"speed", "writing", "general"}, 4096, 8192, 1536, 28, 75, {14, 6, 8, 14}},
        {"qwen2.5-1.5b-instruct", {"speed", "multilingual", "coding", "general"}, 4096, 8192, 1536, 30, 80, {16, 12, 12, 12}},
        {"qwen2.5-coder-3b-instruct", {"coding", "research"}, 6144, 8192, 2560, 18, 55, {10, 30, 16, 6}},
        {"qwen2.5-7b-instruct", {"research", "coding", "writing", "multilingual", "general"}, 12288, 16384, 5325, 8, 32, {18, 22, 24, 22}},
    };
    // clang-format on
    return known;
}

struct SizeScores {
    std::vector<std::string_view> sizes;
    std::array<uint32_t, 3> scores; // by priority
};
uint32_t size_score(std::string_view size, ModelPriority priority, SystemHardwareProfile const& machine)
{
    bool const is_strong = machine.total_ram_mb >= 16384 && machine.has_gpu_acceleration;
    static std::vector<SizeScores> const known = {{{"1.5B", "1.7B"}, {20, 12, 4}}, {{"3B"}, {12, 18, 14}},
        {{"3.8B", "4B"}, {2, 20, 18}}, {{"7B"}, {0, 10, 22}}, {{"8B", "12B"}, {0, 10, 24}}};
    if (priority == ModelPriority::Balanced && is_strong && is_one_of(size, {"7B", "8B"}))
        return 15;
    for (SizeScores const& one : known) {
        if (is_one_of(size, one.sizes))
            return one.scores[size_t(priority)];
    }
    return std::array {0u, 10u, 4u}[size_t(priority)];
}

enum class RunMode { Cpu, PartOfGpu, Gpu };
constexpr std::string_view MODE_LABELS[] = {"CPU mode", "Partial GPU offload", "Full GPU offload"};
constexpr std::string_view MODE_PHRASES[] = {"in CPU-tuned mode", "with partial GPU offload", "with full GPU offload"};
constexpr std::string_view USE_CASES[] = {"general daily workflows", "coding and technical analysis",
    "deep research and synthesis", "writing and clear summarization"};

RunMode run_mode(SystemHardwareProfile const& machine, ModelProfile const& profile)
{
    if (!machine.has_gpu_acceleration)
        return RunMode::Cpu;
    return machine.vram_mb.value_or(0) >= profile.full_vram ? RunMode::Gpu : RunMode::PartOfGpu;
}

uint32_t speed(SystemHardwareProfile const& machine, ModelProfile const& profile, RunMode mode)
{
    constexpr uint32_t SLOWEST = 4;
    if (mode == RunMode::Gpu)
        return profile.gpu_speed;
    if (mode == RunMode::PartOfGpu)
        return uint32_t(std::lround(float(profile.cpu_speed) * 1.4f));
    float const cores = float(std::clamp<uint64_t>(machine.cpu_cores, 2, 16));
    float const factor = std::clamp(cores * 0.125f, 0.65f, 1.35f);
    return std::max(SLOWEST, uint32_t(std::lround(float(profile.cpu_speed) * factor)));
}

bool is_installed(GgufCatalogEntry const& entry, std::string const& models_dir)
{
    if (models_dir.empty())
        return entry.is_installed;
    std::error_code error;
    for (fs::directory_iterator file(models_dir, error), end; !error && file != end; file.increment(error)) {
        std::error_code unreadable;
        if (text::equals_ignoring_ascii_case(file->path().filename().string(), entry.filename)
            && file->is_regular_file(unreadable))
            return true;
    }
    return false;
}

struct Candidate {
    RecommendedOfflineModel model;
    RunMode mode;
    bool is_default;
};

std::optional<Candidate> fit(
    GgufCatalogEntry const& entry, SystemHardwareProfile const& machine, ModelUsagePreferences const& wishes)
{
    auto const profile = std::ranges::find(profiles(), entry.model_id, &ModelProfile::model_id);
    if (profile == profiles().end())
        return std::nullopt;
    bool const installed = is_installed(entry, machine.models_dir);
    uint64_t const size = entry.size_bytes >> 20;
    if (machine.total_ram_mb < profile->min_ram || machine.available_ram_mb < size + 512
        || (!installed && machine.free_disk_mb < size + 256))
        return std::nullopt;

    RunMode const mode = run_mode(machine, *profile);
    bool const has_ample_ram = machine.total_ram_mb >= profile->recommended_ram;
    uint32_t const score = profile->scores[size_t(wishes.primary_use_case)]
        + size_score(entry.parameter_size, wishes.priority, machine) + 40
        + (wishes.multilingual && is_one_of("multilingual", profile->strengths) ? 8 : 0) + (has_ample_ram ? 6 : 2)
        + (mode == RunMode::Gpu ? 4 : 0);
    std::string const memory = has_ample_ram
        ? fmt::format("Optimal RAM ({} MB >= {} MB recommended)", machine.total_ram_mb, profile->recommended_ram)
        : fmt::format("Meets minimum RAM ({} MB >= {} MB min)", machine.total_ram_mb, profile->min_ram);
    return Candidate {
        {
            .model_id = entry.model_id,
            .filename = entry.filename,
            .display_name = entry.display_name,
            .parameter_size = entry.parameter_size,
            .quantization = entry.quantization,
            .size_bytes = entry.size_bytes,
            .download_url = entry.download_url,
            .description = entry.description,
            .license_name = entry.license_name,
            .license_url = entry.license_url,
            .attribution_notice = entry.attribution_notice,
            .min_ram_mb = profile->min_ram,
            .recommended_ram_mb = profile->recommended_ram,
            .vram_mb = profile->full_vram,
            .strengths = profile->strengths,
            .estimated_tokens_per_sec = speed(machine, *profile, mode),
            .is_installed = installed,
            .recommendation_reason = fmt::format("{} is compatible with your hardware ({}) as an alternative for {}.",
                entry.display_name, MODE_PHRASES[size_t(mode)], USE_CASES[size_t(wishes.primary_use_case)]),
            .compatibility_note =
                fmt::format("{} • {}{}", memory, MODE_LABELS[size_t(mode)], installed ? " • Already downloaded" : ""),
            .fit_score = std::min(score, 100u),
        },
        mode, entry.is_default};
}

std::string why_best(Candidate const& best, SystemHardwareProfile const& machine, ModelUsagePreferences const& wishes)
{
    bool const is_multilingual = wishes.multilingual && is_one_of("multilingual", best.model.strengths);
    return fmt::format("Best {}fit for {} on your {} MB RAM system ({}){}.",
        best.model.is_installed ? ""
            : is_multilingual   ? "multilingual "
                                : "overall ",
        USE_CASES[size_t(wishes.primary_use_case)], machine.total_ram_mb, MODE_PHRASES[size_t(best.mode)],
        best.model.is_installed ? "; already installed locally" : "");
}
} // namespace

std::vector<RecommendedOfflineModel> recommend_offline_models(std::vector<GgufCatalogEntry> const& catalogue,
    SystemHardwareProfile const& machine, ModelUsagePreferences const& wishes)
{
    std::vector<Candidate> candidates;
    for (GgufCatalogEntry const& entry : catalogue) {
        if (auto candidate = fit(entry, machine, wishes))
            candidates.push_back(std::move(*candidate));
    }
    std::ranges::stable_sort(candidates, {}, [](Candidate const& one) {
        return std::tuple(-int64_t(one.model.fit_score), !one.model.is_installed,
            -int64_t(one.model.estimated_tokens_per_sec), !one.is_default, std::string_view(one.model.model_id));
    });
    std::vector<RecommendedOfflineModel> models;
    for (Candidate& candidate : candidates) {
        if (models.empty()) {
            candidate.model.is_recommended = true;
            candidate.model.recommendation_reason = why_best(candidate, machine, wishes);
        }
        models.push_back(std::move(candidate.model));
    }
    return models;
}

} // namespace vembra::llm
