#include "base/base64.h"

#include <sodium.h>

namespace vembra {

static constexpr int VARIANT = sodium_base64_VARIANT_ORIGINAL;

std::string base64_encode(ByteView bytes)
{
    std::string text(sodium_base64_encoded_len(bytes.size(), VARIANT), '\0');
    sodium_bin2base64(text.data(), text.size(), bytes.data(), bytes.size(), VARIANT);
    text.pop_back(); // the zero behind it
    return text;
}

std::optional<Bytes> base64_decode(std::string_view text)
{
    if (text.empty())
        return Bytes();
    Bytes bytes(text.size());
    size_t size = 0;
    char const* end = nullptr;
    if (sodium_base642bin(bytes.data(), bytes.size(), text.data(), text.size(), nullptr, &size, &end, VARIANT) != 0
        || end != text.data() + text.size())
        return {};
    bytes.resize(size);
    return bytes;
}

} // namespace vembra
