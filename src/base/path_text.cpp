#include "base/path_text.h"

#include "base/text.h"

#include <fmt/format.h>

namespace vembra {

static constexpr char32_t REPLACEMENT = 0xfffd;

std::string text_of_path(std::filesystem::path const& path)
{
    std::string const& bytes = path.native();
    std::string result;
    for (auto const& [character, at, length] : text::characters(bytes)) {
        if (character != REPLACEMENT) {
            result.append(bytes, at, length);
            continue;
        }
        for (size_t i = at; i < at + length; ++i) {
            text::append(result, REPLACEMENT);
            result += fmt::format("{:02X}", uint8_t(bytes[i]));
        }
    }
    return result;
}

std::filesystem::path path_of_text(std::string_view text)
{
    std::string bytes;
    for (size_t at = 0; at < text.size();) {
        text::Character const next = text::character_at(text, at);
        auto const byte = next.value == REPLACEMENT && text.size() >= at + next.length + 2
            ? text::number<uint8_t>(text.substr(at + next.length, 2), 16)
            : std::nullopt;
        if (byte)
            bytes += char(*byte);
        else
            bytes.append(text, at, next.length);
        at += next.length + (byte ? 2 : 0);
    }
    return bytes;
}

} // namespace vembra
