#pragma once

#include "base/hex.h"

#include <optional>

namespace vembra::formats {

struct ImageSize {
    uint32_t width = 0;
    uint32_t height = 0;
};

// What a PNG, JPEG, GIF, BMP, WebP or PNM image says of its size, without unpacking it. A few bytes can claim billions
// of pixels.
std::optional<ImageSize> read_image_size(ByteView);

} // namespace vembra::formats
