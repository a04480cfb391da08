#include "formats/image_size.h"

#include "formats/byte_order.h"

#include <charconv>
#include <cstdlib>

namespace vembra::formats {

// The size stands in the segment that starts the picture, behind others of any length.
static std::optional<ImageSize> jpeg_size(ByteView bytes)
{
    for (size_t at = 2; at + 9 <= bytes.size() && bytes[at] == 0xFF;) {
        uint8_t const marker = bytes[at + 1];
        if (marker == 0xFF) {
            ++at;
            continue;
        }
        bool const starts_picture =
            marker >= 0xC0 && marker <= 0xCF && marker != 0xC4 && marker != 0xC8 && marker != 0xCC;
        if (starts_picture)
            return ImageSize {big_endian(bytes, at + 7, 2), big_endian(bytes, at + 5, 2)};
        at += 2 + big_endian(bytes, at + 2, 2);
    }
    return std::nullopt;
}

static std::optional<ImageSize> webp_size(ByteView bytes)
{
    std::string_view const form = text_of(bytes.subspan(12, 4));
    if (form == "VP8 ")
        return ImageSize {little_endian(bytes, 26, 2) & 0x3FFF, little_endian(bytes, 28, 2) & 0x3FFF};
    if (form == "VP8L")
        return ImageSize {(little_endian(bytes, 21, 4) & 0x3FFF) + 1, (little_endian(bytes, 21, 4) >> 14 & 0x3FFF) + 1};
    return ImageSize {little_endian(bytes, 24, 3) + 1, little_endian(bytes, 27, 3) + 1};
}

// "P5", white space or comments, width, height
static std::optional<ImageSize> pnm_size(std::string_view text)
{
    uint32_t numbers[2] = {};
    size_t at = 2;
    for (uint32_t& number : numbers) {
        while (at < text.size() && (text[at] == '#' || text[at] <= ' '))
            at = text[at] == '#' ? std::min(text.find('\n', at), text.size()) : at + 1;
        auto const [end, error] = std::from_chars(text.data() + at, text.data() + text.size(), number);
        if (error != std::errc())
            return std::nullopt;
        at = size_t(end - text.data());
    }
    return ImageSize {numbers[0], numbers[1]};
}

std::optional<ImageSize> read_image_size(ByteView bytes)
{
    std::string_view const text = text_of(bytes);
    if (bytes.size() < 30)
        return std::nullopt;
    if (text.starts_with("\x89PNG"))
        return ImageSize {big_endian(bytes, 16, 4), big_endian(bytes, 20, 4)};
    if (text.starts_with("\xFF\xD8"))
        return jpeg_size(bytes);
    if (text.starts_with("GIF8"))
        return ImageSize {little_endian(bytes, 6, 2), little_endian(bytes, 8, 2)};
    if (text.starts_with("BM"))
        return ImageSize {uint32_t(std::abs(int64_t(int32_t(little_endian(bytes, 18, 4))))),
            uint32_t(std::abs(int64_t(int32_t(little_endian(bytes, 22, 4)))))};
    if (text.starts_with("RIFF") && text.substr(8, 4) == "WEBP")
        return webp_size(bytes);
    if (text[0] == 'P' && text[1] >= '1' && text[1] <= '6')
        return pnm_size(text);
    return std::nullopt;
}

} // namespace vembra::formats
