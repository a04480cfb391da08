#pragma once

#include "base/result.h"
#include "net/http_client.h"

#include <cstdint>
#include <filesystem>
#include <functional>
#include <optional>
#include <span>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

namespace vembra::speech {

// Which recogniser hears a segment first. The others stand in where it finds no words.
enum class AsrEngine : uint8_t { MoonshineV2, ParakeetTdt06b, WhisperCpp };
std::string_view text_of(AsrEngine); // as meetings store it: "moonshine_v2"

// One file of a model, as its publisher serves it.
struct SpeechModelEntry {
    std::string id;
    std::string display_name;
    std::string file_name;
    std::string download_url;
    std::string sha256; // empty: that which the hub names with the file
    std::string license;
    AsrEngine engine = AsrEngine::MoonshineV2; // the voice detection and the speaker model serve all of them
};

// A recogniser as the user chooses it, with all files that it needs.
struct SpeechModel {
    std::string id; // "moonshine_v2"
    std::string display_name;
    std::string description;
    std::string license;
    uint64_t size_bytes = 0; // about, until it is installed
    bool is_installed = false;
};

// The recognisers in the folder "asr" of the models folder.
class SpeechModels {
public:
    // A newer place and digest of a file, as the maker's signed catalogue names them.
    struct Published {
        std::string download_url;
        std::string sha256;
    };
    using FindPublished = std::function<std::optional<Published>(std::string_view entry_id)>;
    using OnProgress = std::function<void(uint64_t done_bytes, uint64_t total_bytes)>;

    SpeechModels(); // in the user's models folder, from the public hub
    SpeechModels(std::filesystem::path models_folder, std::string hub, FindPublished = {});

    std::vector<SpeechModel> list() const;
    // Downloads what is missing of a recogniser. ErrorCode::Busy while a program does so already.
    Result<void> install(net::HttpClient&, std::string_view id, OnProgress const& = {}, std::stop_token = {}) const;
    Result<void> remove(std::string_view id) const; // also what no other recogniser needs then

    bool has(AsrEngine) const;
    std::vector<SpeechModelEntry> catalog() const;
    // A file of the catalogue, once it is known to be as it was when it came.
    Result<std::filesystem::path> verified(std::string_view entry_id) const;
    std::filesystem::path const& folder() const { return m_folder; }

private:
    std::filesystem::path m_folder;
    std::string m_hub;
    FindPublished m_find_published;
};

} // namespace vembra::speech
