#include "llm/local/model_files.h"

#include "base/text.h"
#include "llm/settings.h"
#include "platform/data_folders.h"
#include "platform/files.h"
#include "records/record.h"

#include <algorithm>
#include <fmt/format.h>
#include <tuple>

namespace fs = std::filesystem;

namespace vembra::llm {

namespace {
// What a file's name tells, the first that it holds.
struct NamePart {
    std::string_view part;
    std::string_view meaning;
};
constexpr NamePart SIZES[] = {{"1.5b", "1.5B"}, {"1_5b", "1.5B"}, {"1.7b", "1.7B"}, {"1_7b", "1.7B"}, {"3.8b", "3.8B"},
    {"3_8b", "3.8B"}, {"14b", "14B"}, {"12b", "12B"}, {"3b", "3B"}, {"4b", "4B"}, {"7b", "7B"}, {"8b", "8B"},
    {"", "Custom"}};
constexpr NamePart QUANTIZATIONS[] = {
    {"q4_k_m", "Q4_K_M"}, {"q4_0", "Q4_0"}, {"q5_k_m", "Q5_K_M"}, {"q8_0", "Q8_0"}, {"f16", "F16"}, {"", "Quantized"}};

template <size_t N> std::string meaning_of(std::string_view name, NamePart const (&parts)[N])
{
    return std::string(std::ranges::find_if(parts, [&](NamePart const& one) {
        return text::contains_ignoring_ascii_case(name, one.part);
    })->meaning);
}
} // namespace

records::RecordTable const& GgufModelInfo::record()
{
    using M = GgufModelInfo;
    using records::field;
    static records::RecordTable const table("GgufModelInfo", "",
        {
            field(&M::filename, "filename"),
            field(&M::path, "path"),
            field(&M::size_bytes, "size_bytes"),
            field(&M::display_name, "display_name"),
            field(&M::parameter_size, "parameter_size"),
            field(&M::quantization, "quantization"),
            field(&M::is_default, "is_default"),
        });
    return table;
}

fs::path models_dir()
{
    fs::path const folder = platform::models_folder();
    (void)platform::create_folders(folder); // whoever writes into it tells what is wrong
    return folder;
}

bool is_default_model_file(std::string_view filename)
{
    return text::equals_ignoring_ascii_case(filename, DEFAULT_MODEL_FILE);
}

bool has_model_extension(fs::path const& path)
{
    return text::equals_ignoring_ascii_case(path.extension().string(), ".gguf");
}

std::string display_name_of(std::string_view filename)
{
    while (filename.ends_with(".gguf"))
        filename.remove_suffix(5);
    while (filename.ends_with(".GGUF"))
        filename.remove_suffix(5);
    std::string name(filename);
    std::ranges::replace_if(
        name, [](char c) { return c == '-' || c == '_'; }, ' ');
    return name;
}

std::vector<GgufModelInfo> list_local_gguf_models()
{
    std::vector<GgufModelInfo> models;
    std::error_code error;
    for (fs::directory_iterator entry(models_dir(), error), end; !error && entry != end; entry.increment(error)) {
        std::error_code unreadable;
        std::string const name = entry->path().filename().string();
        if (!entry->is_regular_file(unreadable) || !has_model_extension(entry->path()) || !text::is_valid(name))
            continue;
        uint64_t const size = entry->file_size(unreadable);
        models.push_back({
            .filename = name,
            .path = text::repaired(entry->path().string()),
            .size_bytes = unreadable ? 0 : size,
            .display_name = display_name_of(name),
            .parameter_size = meaning_of(name, SIZES),
            .quantization = meaning_of(name, QUANTIZATIONS),
            .is_default = is_default_model_file(name),
        });
    }
    std::ranges::sort(
        models, {}, [](GgufModelInfo const& model) { return std::tie(model.is_default, model.filename); });
    std::ranges::stable_partition(models, &GgufModelInfo::is_default);
    return models;
}

Result<std::string> validate_target_filename(std::string_view name)
{
    std::string_view const trimmed = text::trim(name);
    if (trimmed.empty())
        return fail(ErrorCode::Invalid, "GGUF target filename cannot be empty");
    bool const has_control = !text::runs_of(trimmed, text::is_control).empty();
    if (text::contains_any(trimmed, {"/", "\\", ".."}) || has_control)
        return fail(ErrorCode::Invalid,
            fmt::format("Invalid GGUF target filename (path traversal or control characters rejected): '{}'", name));
    if (!text::ends_with_ignoring_ascii_case(trimmed, ".gguf") || trimmed.size() <= 5)
        return fail(ErrorCode::Invalid, fmt::format("Invalid GGUF target filename (must end with .gguf): '{}'", name));
    return std::string(trimmed);
}

} // namespace vembra::llm
