#include "vector/files.h"

#include "base/text.h"
#include "crypto/hash.h"
#include "crypto/labels.h"

#include <algorithm>
#include <array>
#include <fcntl.h>
#include <unistd.h>

namespace vembra::vector {

std::string file_safe_component(std::string_view name)
{
    constexpr size_t MOST_CHARS = 48;
    constexpr size_t DIGEST_DIGITS = 8;
    std::string result;
    bool changed = name.size() > MOST_CHARS;
    for (text::Character const character : text::characters(text::first_chars(name, MOST_CHARS))) {
        bool const safe = character.value < 0x80
            && (text::is_ascii_letter_or_digit(char(character.value)) || character.value == '_'
                || character.value == '-');
        result += safe ? char(character.value) : '_';
        changed |= !safe;
    }
    if (result.empty()) {
        result = "default";
        changed = true;
    }
    return changed ? result + "_" + crypto::blake3_hex(bytes_of(name)).substr(0, DIGEST_DIGITS) : result;
}

void secure_delete_file(std::filesystem::path const& path)
{
    std::error_code ignored;
    if (!std::filesystem::exists(path, ignored))
        return;
    uintmax_t left = std::filesystem::file_size(path, ignored);
    int const file = left > 0 && !ignored ? ::open(path.c_str(), O_WRONLY | O_NOFOLLOW | O_CLOEXEC) : -1;
    if (file >= 0) {
        static constexpr std::array<char, 65536> ZEROS {};
        while (left > 0) {
            ssize_t const written = ::write(file, ZEROS.data(), std::min<uintmax_t>(left, ZEROS.size()));
            if (written <= 0)
                break;
            left -= uintmax_t(written);
        }
        ::fsync(file);
        ::close(file);
    }
    std::filesystem::remove(path, ignored);
}

std::string embedded_text_digest(std::string_view text)
{
    return hex_encode(crypto::Blake3().update(crypto::labels::EMBEDDED_TEXT).update(text).finish());
}

} // namespace vembra::vector
