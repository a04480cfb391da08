#include "speech/token_words.h"

#include "base/hex.h"
#include "base/text.h"
#include "platform/files.h"

#include <array>
#include <bit>
#include <fmt/format.h>
#include <nlohmann/json.hpp>

namespace fs = std::filesystem;

namespace vembra::speech {

static constexpr int64_t MOST_TOKENS = 1 << 20;

static Result<std::string> read(fs::path const& path)
{
    auto const content = TRY(platform::read_file(path));
    if (!content)
        return fail(ErrorCode::NotFound, path.filename().string() + " is missing");
    return std::string(content->begin(), content->end());
}

static Failure unreadable(fs::path const& path, std::string_view cause)
{
    return fail(ErrorCode::Unreadable, fmt::format("{}: {}", path.filename().string(), cause));
}

void TokenWords::add(int64_t token, std::string piece)
{
    if (token < 0 || token >= MOST_TOKENS)
        throw std::runtime_error("a token has an impossible number");
    if (size_t(token) >= m_pieces.size())
        m_pieces.resize(size_t(token) + 1);
    m_pieces[size_t(token)] = std::move(piece);
}

// Printable bytes are themselves, the others follow one after the other from U+0100 on.
static std::string bytes_of_letters(std::string_view piece)
{
    static std::array<int, 0x100 + 68> const bytes = [] {
        std::array<int, 0x100 + 68> result;
        result.fill(-1);
        size_t next = 0x100;
        for (int byte = 0; byte < 0x100; ++byte) {
            bool const is_printable = (byte > 0x20 && byte < 0x7f) || (byte > 0xa0 && byte != 0xad);
            result[is_printable ? size_t(byte) : next++] = byte;
        }
        return result;
    }();
    std::string result;
    for (auto const& character : text::characters(piece)) {
        if (character.value < bytes.size() && bytes[character.value] >= 0)
            result += char(bytes[character.value]);
    }
    return result;
}

static std::string bytes_of_piece(std::string_view piece)
{
    if (piece.size() == 6 && piece.starts_with("<0x") && piece.ends_with(">")) {
        if (auto const byte = hex_decode(piece.substr(3, 2)))
            return std::string(1, char(byte->front()));
    }
    std::string result;
    for (auto const& character : text::characters(piece)) {
        if (character.value == U'▁')
            result += ' ';
        else
            result += piece.substr(character.at, character.length);
    }
    return result;
}

Result<TokenWords> TokenWords::load_json(fs::path const& path, Spelling spelling)
{
    std::string const content = TRY(read(path));
    try {
        auto const json = nlohmann::json::parse(content);
        TokenWords words;
        for (auto const& [piece, token] : json.at("model").at("vocab").items())
            words.add(token, spelling == Spelling::ByteLetters ? bytes_of_letters(piece) : bytes_of_piece(piece));
        for (auto const& added : json.at("added_tokens"))
            words.add(added.at("id"), added.at("special").get<bool>() ? "" : added.at("content").get<std::string>());
        return words;
    } catch (std::exception const& error) {
        return unreadable(path, error.what());
    }
}

Result<TokenWords> TokenWords::load_list(fs::path const& path)
{
    std::string const content = TRY(read(path));
    try {
        TokenWords words;
        for (std::string_view const line : text::lines(content)) {
            size_t const blank = line.rfind(' ');
            auto const token = text::number<int64_t>(line.substr(std::min(blank + 1, line.size())));
            if (blank == line.npos || !token)
                return unreadable(path, "a line has no number");
            std::string_view const piece = line.substr(0, blank);
            words.add(*token, piece.starts_with('<') && piece.ends_with('>') ? "" : bytes_of_piece(piece));
        }
        return words;
    } catch (std::exception const& error) {
        return unreadable(path, error.what());
    }
}

std::string TokenWords::text(std::span<int64_t const> tokens) const
{
    std::string bytes;
    for (int64_t const token : tokens) {
        if (token >= 0 && size_t(token) < m_pieces.size())
            bytes += m_pieces[size_t(token)];
    }
    return std::string(text::trim(text::repaired(bytes)));
}

size_t greatest(std::span<float const> numbers)
{
    // The order in which numbers without a value have a place too.
    auto const rank = [](float number) {
        auto const bits = std::bit_cast<int32_t>(number);
        return bits < 0 ? bits ^ 0x7fff'ffff : bits;
    };
    size_t best = 0;
    for (size_t i = 1; i < numbers.size(); ++i) {
        if (rank(numbers[i]) >= rank(numbers[best]))
            best = i;
    }
    return best;
}

} // namespace vembra::speech
