#pragma once

#include "base/result.h"

#include <filesystem>
#include <string_view>

// What the files of the models are called.
namespace vembra::speech {

inline constexpr std::string_view VOICE_MODEL = "silero-vad-v5";
inline constexpr std::string_view SPEAKER_MODEL = "wespeaker-voxceleb-resnet34";
inline constexpr std::string_view MOONSHINE_ENCODER = "moonshine-v2-base";
inline constexpr std::string_view MOONSHINE_DECODER = "moonshine-v2-base-decoder";
inline constexpr std::string_view PARAKEET_ENCODER = "parakeet-tdt-0.6b-int8";
inline constexpr std::string_view PARAKEET_DECODER = "parakeet-tdt-0.6b-int8-decoder";
inline constexpr std::string_view WHISPER_ENCODER = "whisper-small-int8-encoder";
inline constexpr std::string_view WHISPER_DECODER = "whisper-small-int8-decoder";

// How tokens are written, in the folder of the models.
inline constexpr std::string_view MOONSHINE_WORDS = "moonshine_tokenizer.json";
inline constexpr std::string_view PARAKEET_WORDS = "parakeet_vocab.txt";
inline constexpr std::string_view WHISPER_WORDS = "whisper_tokenizer.json";

// The digest is 64 hexadecimal digits, with white space around them or not.
Result<void> verify_file_sha256(std::filesystem::path const&, std::string_view expected);

} // namespace vembra::speech
