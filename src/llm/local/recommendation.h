#pragma once

#include "llm/local/hardware.h"
#include "llm/local/model_presets.h"
#include "records/record.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

// Which of the models that can be downloaded suits this machine and its user.
namespace vembra::llm {

enum class ModelUseCase : uint8_t { General, Coding, Research, Writing };
records::EnumTexts const& texts_of(ModelUseCase);
enum class ModelPriority : uint8_t { Speed, Balanced, Quality };
records::EnumTexts const& texts_of(ModelPriority);

struct ModelUsagePreferences {
    ModelUseCase primary_use_case = ModelUseCase::General;
    ModelPriority priority = ModelPriority::Balanced;
    bool multilingual = false;
    bool offline_only = true; // as all of them are

    static records::RecordTable const& record();
};

struct RecommendedOfflineModel {
    std::string model_id;
    std::string filename;
    std::string display_name;
    std::string parameter_size;
    std::string quantization;
    uint64_t size_bytes = 0;
    std::string download_url;
    std::string description;
    std::string license_name;
    std::optional<std::string> license_url;
    std::optional<std::string> attribution_notice;
    uint64_t min_ram_mb = 0;
    uint64_t recommended_ram_mb = 0;
    uint64_t vram_mb = 0; // to run on the graphics card alone
    std::vector<std::string> strengths;
    uint32_t estimated_tokens_per_sec = 0;
    bool is_installed = false;
    bool is_recommended = false;
    std::string recommendation_reason;
    std::string compatibility_note;
    uint32_t fit_score = 0; // to 100

    static records::RecordTable const& record();
};

// Every model that fits, the best first; that one is the recommendation.
std::vector<RecommendedOfflineModel> recommend_offline_models(
    std::vector<GgufCatalogEntry> const& catalogue, SystemHardwareProfile const&, ModelUsagePreferences const&);

} // namespace vembra::llm
