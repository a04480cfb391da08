#include "speech/models.h"

#include "base/hex.h"
#include "base/text.h"
#include "crypto/hash.h"
#include "net/download.h"
#include "net/endpoints.h"
#include "platform/data_folders.h"
#include "platform/files.h"
#include "speech/model_files.h"

#include <algorithm>
#include <fmt/format.h>

namespace fs = std::filesystem;

namespace vembra::speech {

std::string_view text_of(AsrEngine engine)
{
    switch (engine) {
    case AsrEngine::MoonshineV2:
        return "moonshine_v2";
    case AsrEngine::ParakeetTdt06b:
        return "parakeet_tdt_06b";
    case AsrEngine::WhisperCpp:
        break;
    }
    return "whisper_cpp";
}

namespace {
constexpr AsrEngine M = AsrEngine::MoonshineV2;
constexpr AsrEngine P = AsrEngine::ParakeetTdt06b;
constexpr AsrEngine W = AsrEngine::WhisperCpp;

struct File {
    std::string_view id; // none for a file of words
    std::string_view display_name;
    std::string_view file_name;
    std::string_view path; // on the hub
    std::string_view license;
    AsrEngine engine;
    bool is_for_all = false;
};
constexpr File FILES[] = {
    {VOICE_MODEL, "Silero VAD v5 (ONNX)", "silero_vad.onnx", "onnx-community/silero-vad/resolve/main/onnx/model.onnx",
        "MIT", M, true},
    // In 8 bits it understands nothing.
    {MOONSHINE_ENCODER, "Useful Sensors Moonshine v2 Base Encoder (ONNX)", "moonshine_v2_encoder_int8.onnx",
        "onnx-community/moonshine-base-ONNX/resolve/main/onnx/encoder_model.onnx", "MIT", M},
    {MOONSHINE_DECODER, "Useful Sensors Moonshine v2 Base Decoder INT8 (ONNX)", "moonshine_v2_decoder_int8.onnx",
        "onnx-community/moonshine-base-ONNX/resolve/main/onnx/decoder_model_merged_int8.onnx", "MIT", M},
    {PARAKEET_ENCODER, "NVIDIA Parakeet TDT 0.6B INT8 (ONNX)", "parakeet_tdt_0.6b_int8.onnx",
        "tarnoveki/parakeet-tdt-0.6b-v2-onnx/resolve/main/encoder-model.int8.onnx", "CC-BY-4.0", P},
    {PARAKEET_DECODER, "NVIDIA Parakeet TDT 0.6B INT8 Decoder Joint (ONNX)", "parakeet_decoder_joint_int8.onnx",
        "tarnoveki/parakeet-tdt-0.6b-v2-onnx/resolve/main/decoder_joint-model.int8.onnx", "CC-BY-4.0", P},
    {SPEAKER_MODEL, "WeSpeaker VoxCeleb ResNet34-LM (ONNX)", "wespeaker_resnet34.onnx",
        "Wespeaker/wespeaker-voxceleb-resnet34-LM/resolve/main/voxceleb_resnet34_LM.onnx", "Apache-2.0", M, true},
    {WHISPER_ENCODER, "Whisper Small Encoder INT8 (ONNX)", "whisper_small_encoder_int8.onnx",
        "onnx-community/whisper-small/resolve/main/onnx/encoder_model_int8.onnx", "Apache-2.0", W},
    {WHISPER_DECODER, "Whisper Small Decoder INT8 (ONNX)", "whisper_small_decoder_int8.onnx",
        "onnx-community/whisper-small/resolve/main/onnx/decoder_model_int8.onnx", "Apache-2.0", W},
    {"", "", MOONSHINE_WORDS, "onnx-community/moonshine-base-ONNX/resolve/main/tokenizer.json", "MIT", M},
    {"", "", PARAKEET_WORDS, "tarnoveki/parakeet-tdt-0.6b-v2-onnx/resolve/main/vocab.txt", "CC-BY-4.0", P},
    {"", "", WHISPER_WORDS, "onnx-community/whisper-small/resolve/main/tokenizer.json", "Apache-2.0", W},
};

struct Recogniser {
    AsrEngine engine;
    std::string_view display_name;
    std::string_view description;
    std::string_view license;
    uint64_t size_bytes;
};
constexpr Recogniser RECOGNISERS[] = {
    {M, "Moonshine", "English. The quickest, also on small machines.", "MIT", 155'000'000},
    {P, "Parakeet", "English. The most exact; needs 1 GB of memory.", "CC-BY-4.0", 690'000'000},
    {W, "Whisper", "Many languages. Needs a quick processor.", "Apache-2.0", 280'000'000},
};

bool is_file(fs::path const& path)
{
    std::error_code ignored;
    return fs::is_regular_file(path, ignored);
}

// Beside a downloaded file: what it was when it came.
fs::path digest_file(fs::path file)
{
    return file += ".sha256";
}
} // namespace

Result<void> verify_file_sha256(fs::path const& file, std::string_view expected)
{
    auto const digest = hex_decode(text::trim(expected));
    if (!digest || digest->size() != std::tuple_size_v<crypto::Digest>)
        return fail(ErrorCode::Invalid, "Expected a valid 64-character hex SHA-256 digest");
    crypto::Digest const found = TRY(crypto::sha256_file(file));
    if (!std::ranges::equal(found, *digest))
        return fail(ErrorCode::Unreadable,
            fmt::format("{} has changed: its SHA-256 digest should be {} and is {}", file.filename().string(),
                hex_encode(*digest), hex_encode(found)));
    return {};
}

SpeechModels::SpeechModels()
    : SpeechModels(platform::models_folder(), net::Endpoints().model_hub)
{
}

SpeechModels::SpeechModels(fs::path models_folder, std::string hub, FindPublished find_published)
    : m_folder(std::move(models_folder) / "asr")
    , m_hub(std::move(hub))
    , m_find_published(std::move(find_published))
{
}

std::vector<SpeechModelEntry> SpeechModels::catalog() const
{
    std::vector<SpeechModelEntry> entries;
    for (File const& file : FILES) {
        if (file.id.empty())
            continue;
        auto published = m_find_published ? m_find_published(file.id) : std::nullopt;
        if (!published)
            published = {fmt::format("{}/{}", m_hub, file.path), ""};
        entries.push_back({std::string(file.id), std::string(file.display_name), std::string(file.file_name),
            std::move(published->download_url), std::move(published->sha256), std::string(file.license), file.engine});
    }
    return entries;
}

bool SpeechModels::has(AsrEngine engine) const
{
    return std::ranges::all_of(FILES, [&](File const& file) {
        return file.is_for_all || file.engine != engine || is_file(m_folder / file.file_name);
    });
}

Result<fs::path> SpeechModels::verified(std::string_view entry_id) const
{
    auto const entries = catalog();
    auto const entry = std::ranges::find(entries, entry_id, &SpeechModelEntry::id);
    fs::path const file = m_folder / entry->file_name;
    if (!is_file(file))
        return fail(ErrorCode::NotFound, entry->file_name + " is missing");
    // A file that somebody laid there without a download has only the catalogue's digest, if that.
    auto const noted = TRY(platform::read_file(digest_file(file)));
    std::string const expected = noted ? std::string(noted->begin(), noted->end()) : entry->sha256;
    if (!expected.empty())
        TRY(verify_file_sha256(file, expected));
    return file;
}

std::vector<SpeechModel> SpeechModels::list() const
{
    std::vector<SpeechModel> models;
    for (Recogniser const& recogniser : RECOGNISERS) {
        models.push_back({std::string(text_of(recogniser.engine)), std::string(recogniser.display_name),
            std::string(recogniser.description), std::string(recogniser.license), recogniser.size_bytes,
            has(recogniser.engine)});
        if (!models.back().is_installed)
            continue;
        uint64_t size = 0;
        for (File const& file : FILES) {
            std::error_code error;
            auto const bytes = fs::file_size(m_folder / file.file_name, error);
            if (!error && (file.is_for_all || file.engine == recogniser.engine))
                size += bytes;
        }
        models.back().size_bytes = size;
    }
    return models;
}

static Result<Recogniser const*> find_recogniser(std::string_view id)
{
    auto const found = std::ranges::find_if(RECOGNISERS, [&](Recogniser const& r) { return text_of(r.engine) == id; });
    if (found == std::end(RECOGNISERS))
        return fail(ErrorCode::NotFound, fmt::format("There is no speech model \"{}\"", id));
    return found;
}

// The file gets its name only when it is whole and has the digest that was promised for it.
static Result<void> fetch(net::HttpClient& client, SpeechModelEntry const& entry, fs::path const& target,
    std::function<void(size_t)> const& on_bytes, std::stop_token stop)
{
    fs::path const part = target.string() + ".part";
    net::remove_beginnings(part.parent_path(), part.filename().string());
    net::HttpRequest const request {
        .url = entry.download_url,
        .time_limit = {}, // a slow line may take its time, as long as something comes
        .most_bytes = uint64_t(4) << 30,
        .on_body = [&](ByteView piece) -> Result<void> {
            on_bytes(piece.size());
            return {};
        },
    };
    net::HttpResponse const response = TRY(net::download(client, request, part, stop));
    if (!response.is_success())
        return fail(ErrorCode::Network, "HTTP " + net::status_text(response.status));
    std::string const digest = entry.sha256.empty() ? std::string(net::named_digest(response)) : entry.sha256;
    std::error_code error;
    // The files of words are small and have none.
    Result<void> fine = entry.id.empty() && digest.empty() ? Result<void>() : verify_file_sha256(part, digest);
    if (fine && !digest.empty())
        fine = platform::replace_file(digest_file(target), bytes_of(digest));
    if (!fine) {
        fs::remove(part, error);
        return fine;
    }
    fs::rename(part, target, error);
    if (error)
        return fail(ErrorCode::Io, error.message());
    return {};
}

Result<void> SpeechModels::install(
    net::HttpClient& client, std::string_view id, OnProgress const& on_progress, std::stop_token stop) const
{
    Recogniser const& recogniser = *TRY(find_recogniser(id));
    TRY(platform::create_folders(m_folder));
    auto const lock = platform::FileLock::acquire(m_folder / ".download.lock", std::chrono::milliseconds(0));
    if (!lock)
        return fail(lock.error().code == ErrorCode::Busy
                ? Error(ErrorCode::Busy, "A speech model is being downloaded already")
                : lock.error());

    auto const entries = catalog();
    uint64_t done = 0;
    uint64_t told = 0;
    for (File const& file : FILES) {
        if ((!file.is_for_all && file.engine != recogniser.engine) || is_file(m_folder / file.file_name))
            continue;
        auto const known = std::ranges::find(entries, file.id, &SpeechModelEntry::id);
        SpeechModelEntry entry;
        if (known != entries.end())
            entry = *known;
        else
            entry.download_url = fmt::format("{}/{}", m_hub, file.path);
        auto const on_bytes = [&](size_t bytes) {
            done += bytes;
            if (on_progress && done - told >= recogniser.size_bytes / 200)
                on_progress(told = done, std::max(done, recogniser.size_bytes));
        };
        if (auto const fetched = fetch(client, entry, m_folder / file.file_name, on_bytes, stop); !fetched)
            return fail(fetched.error().prefixed(fmt::format("{}: ", file.file_name)));
    }
    if (on_progress && done > 0)
        on_progress(done, done);
    return {};
}

Result<void> SpeechModels::remove(std::string_view id) const
{
    AsrEngine const engine = TRY(find_recogniser(id))->engine;
    bool const is_last = std::ranges::none_of(
        RECOGNISERS, [&](Recogniser const& other) { return other.engine != engine && has(other.engine); });
    for (File const& file : FILES) {
        if (file.is_for_all ? !is_last : file.engine != engine)
            continue;
        for (fs::path const& path : {m_folder / file.file_name, digest_file(m_folder / file.file_name)}) {
            std::error_code error;
            fs::remove(path, error);
            if (error)
                return fail(ErrorCode::Io, error.message());
        }
    }
    return {};
}

} // namespace vembra::speech
