#pragma once

#include "base/result.h"

#include <cstdint>
#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

namespace vembra::records {
class RecordTable;
}

// The model files that the program's own server runs.
namespace vembra::llm {

// A file in the models folder, and what its name tells.
struct GgufModelInfo {
    std::string filename;
    std::string path;
    uint64_t size_bytes = 0;
    std::string display_name;
    std::string parameter_size; // "4B"
    std::string quantization; // "Q4_K_M"
    bool is_default = false;

    static records::RecordTable const& record();
};

std::filesystem::path models_dir(); // made when it is missing
std::vector<GgufModelInfo> list_local_gguf_models(); // the default model first, then by name

bool is_default_model_file(std::string_view filename);
bool has_model_extension(std::filesystem::path const&);
std::string display_name_of(std::string_view filename);
// The name as it is used, without white space around it. Anything but a plain name of a model file is refused.
Result<std::string> validate_target_filename(std::string_view name);

} // namespace vembra::llm
