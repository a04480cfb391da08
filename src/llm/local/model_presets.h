#pragma once

#include "llm/local/model_catalogue.h"
#include "net/endpoints.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace vembra::llm {

// A model that can be downloaded.
struct GgufCatalogEntry {
    std::string model_id;
    std::string filename;
    std::string display_name;
    std::string parameter_size;
    std::string quantization;
    uint64_t size_bytes = 0;
    std::string description;
    std::string download_url;
    std::optional<std::string> sha256; // without one, that which the hub names counts
    std::string license_name;
    std::optional<std::string> license_url;
    std::optional<std::string> attribution_notice;
    bool is_installed = false;
    bool is_default = false;

    static records::RecordTable const& record();
};

// The models that this program knows to be good, each with the newest place and digest that the signed catalogue names
// for it. The first is the default.
std::vector<GgufCatalogEntry> builtin_model_presets(net::Endpoints const&, ModelCatalogue const&);

} // namespace vembra::llm
