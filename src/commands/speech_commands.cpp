#include "commands/meeting_commands.h"
#include "commands/registry.h"
#include "daemon/runtime/runtime_state.h"
#include "platform/data_folders.h"
#include "platform/sound.h"
#include "speech/models.h"

// What a meeting hears with on this machine: its sound, and the models that write down what is said.
namespace vembra::commands {

using records::field;
using records::RecordTable;

struct AudioPreflightStatus {
    bool ready = false;
    std::string capture_mode;
    bool has_loopback_endpoint = false;
    bool has_microphone_endpoint = false;
    std::optional<std::string> render_device_name;
    std::optional<std::string> capture_device_name;
    std::optional<std::string> detail;

    static RecordTable const& record()
    {
        using A = AudioPreflightStatus;
        static RecordTable const table("AudioPreflightStatus", "",
            {field(&A::ready, "ready"), field(&A::capture_mode, "capture_mode"),
                field(&A::has_loopback_endpoint, "has_loopback_endpoint"),
                field(&A::has_microphone_endpoint, "has_microphone_endpoint"),
                field(&A::render_device_name, "render_device_name"),
                field(&A::capture_device_name, "capture_device_name"), field(&A::detail, "detail")});
        return table;
    }
};

struct OfferedSpeechModel : speech::SpeechModel {
    static RecordTable const& record()
    {
        using M = OfferedSpeechModel;
        static RecordTable const table("SpeechModel", "",
            {field(&M::id, "id"), field(&M::display_name, "display_name"), field(&M::description, "description"),
                field(&M::license, "license"), field(&M::size_bytes, "size_bytes"),
                field(&M::is_installed, "is_installed")});
        return table;
    }
};

RecordTable const& SpeechModelProgress::record()
{
    using P = SpeechModelProgress;
    static RecordTable const table("SpeechModelProgress", "",
        {field(&P::id, "id"), field(&P::done_bytes, "done_bytes"), field(&P::total_bytes, "total_bytes")});
    return table;
}

namespace {
Result<AudioPreflightStatus> get_audio_preflight_status(Context const&)
{
    auto const devices = platform::sound_devices().value_or(platform::SoundDevices());
    bool const is_ready = devices.output || devices.microphone;
    AudioPreflightStatus status {.ready = is_ready,
        .capture_mode = devices.output ? "pipewire" : "mic_only",
        .has_loopback_endpoint = devices.output.has_value(),
        .has_microphone_endpoint = devices.microphone.has_value(),
        .render_device_name = devices.output,
        .capture_device_name = devices.microphone,
        .detail = {}};
    if (!is_ready)
        status.detail = "No active playback or microphone audio endpoints detected.";
    return status;
}

speech::SpeechModels speech_models(Context const& context)
{
    llm::LlmBridge& bridge = context.daemon.llm();
    return {platform::models_folder(), bridge.endpoints().model_hub,
        [&bridge](std::string_view id) -> std::optional<speech::SpeechModels::Published> {
            auto const entry = bridge.catalogue().find(id);
            if (!entry || entry->kind != "onnx_asr")
                return std::nullopt;
            return speech::SpeechModels::Published {entry->download_url, entry->sha256_hex};
        }};
}

Result<std::vector<OfferedSpeechModel>> get_speech_models(Context const& context)
{
    std::vector<OfferedSpeechModel> offered;
    for (speech::SpeechModel& model : speech_models(context).list())
        offered.push_back({std::move(model)});
    return offered;
}

Result<void> install_speech_model(Context const& context, std::string id)
{
    return speech_models(context).install(
        context.daemon.llm().client(), id,
        [&](uint64_t done_bytes, uint64_t total_bytes) {
            context.emit("speech-model-progress", SpeechModelProgress {id, done_bytes, total_bytes});
        },
        context.stop);
}

Result<void> remove_speech_model(Context const& context, std::string id)
{
    return speech_models(context).remove(id);
}
} // namespace

void add_speech_commands(CommandRegistry& commands)
{
    commands.add("get_audio_preflight_status", "Audio preflight", {}, get_audio_preflight_status);
    commands.add("get_speech_models", "Get speech models", {}, get_speech_models);
    commands.add("install_speech_model", "Install speech model", {"id"}, install_speech_model);
    commands.add("remove_speech_model", "Remove speech model", {"id"}, remove_speech_model);
}

} // namespace vembra::commands
