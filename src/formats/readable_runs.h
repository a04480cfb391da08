#pragma once

#include "base/hex.h"

#include <string>
#include <vector>

// The last resort for files that no reader understands: runs of bytes that read like text.
namespace vembra::formats {

std::vector<std::string> scan_8bit_runs(ByteView); // ASCII and UTF-8

enum class ByteOrder : uint8_t { Little, Big };
std::vector<std::string> scan_utf16_runs(ByteView, ByteOrder);

// Bytes of any kind, taken for UTF-16, are often Chinese characters. Whether a run of text looks like a language.
bool is_plausible_text(std::string_view run);

} // namespace vembra::formats
