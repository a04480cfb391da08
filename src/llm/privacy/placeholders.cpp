#include "llm/privacy/placeholders.h"

#include "base/hex.h"
#include "base/lists.h"
#include "base/secret_bytes.h"
#include "base/text.h"

#include <algorithm>
#include <fmt/format.h>
#include <span>

namespace vembra::llm {

static constexpr std::string_view BEGINNING = "[[VB_";

PlaceholderMap::PlaceholderMap()
    : m_session_id(hex_encode(SecretBytes::random(2).view()))
{
}

std::string PlaceholderMap::placeholder_for(std::string_view value)
{
    auto const known = m_placeholders.find(value);
    if (known != m_placeholders.end())
        return known->second;
    std::string placeholder = fmt::format("{}{}_{}]]", BEGINNING, m_session_id, m_placeholders.size() + 1);
    m_placeholders.emplace(value, placeholder);
    m_values.emplace(placeholder, value);
    return placeholder;
}

std::optional<std::string_view> PlaceholderMap::value_of(std::string_view placeholder) const
{
    auto const known = m_values.find(placeholder);
    return known == m_values.end() ? std::nullopt : std::optional<std::string_view>(known->second);
}

namespace {
// How each character of the beginning may be written.
constexpr char32_t BRACKETS[] = {U'[', 0xff3b};
constexpr char32_t VS[] = {U'V', U'v', 0xff36, 0xff56, 0x0474, 0x0475};
constexpr char32_t BS[] = {U'B', U'b', 0xff22, 0xff42, 0x0412};
constexpr char32_t UNDERSCORES[] = {U'_', 0xff3f};
constexpr std::span<char32_t const> LOOKALIKES[] = {BRACKETS, BRACKETS, VS, BS, UNDERSCORES};

constexpr text::CharacterRange INVISIBLE[] = {
    {0xad, 0xad}, {0x200b, 0x200f}, {0x202a, 0x202e}, {0x2060, 0x2064}, {0x2066, 0x2069}, {0xfeff, 0xfeff}};

// How many bytes of the text's front look like the beginning of a placeholder.
size_t lookalike_length(std::string_view text)
{
    size_t at = 0;
    for (std::span<char32_t const> const wanted : LOOKALIKES) {
        while (at > 0 && at < text.size() && text::is_in_any(text::character_at(text, at).value, INVISIBLE))
            at += text::character_at(text, at).length;
        if (at >= text.size() || !is_one_of(text::character_at(text, at).value, wanted))
            return 0;
        at += text::character_at(text, at).length;
    }
    return at;
}
} // namespace

std::string neutralize_placeholder_lookalikes(std::string_view text)
{
    std::string result;
    for (size_t at = 0; at < text.size();) {
        size_t const length = lookalike_length(text.substr(at));
        if (length > 0)
            result += "[_VB_";
        size_t const taken = length > 0 ? length : text::character_at(text, at).length;
        if (length == 0)
            result += text.substr(at, taken);
        at += taken;
    }
    return result;
}

std::string Rehydrator::take(std::string_view delta)
{
    constexpr size_t LONGEST = 32;
    std::string shown;
    m_pending += delta;
    std::string_view rest = m_pending;
    auto const release = [&](size_t count) {
        shown += rest.substr(0, count);
        rest.remove_prefix(count);
    };
    while (!rest.empty()) {
        release(std::min(rest.find('['), rest.size()));
        if (BEGINNING.starts_with(rest)) // or nothing is left
            break;
        if (!rest.starts_with(BEGINNING)) {
            release(1);
            continue;
        }
        std::string_view const window = rest.substr(0, text::char_boundary(rest, std::min(rest.size(), LONGEST)));
        size_t const end = window.find("]]", BEGINNING.size());
        size_t const inner = window.substr(0, end).find("[[", 2);
        if (inner != window.npos) {
            release(inner); // the outer one was none
        } else if (end != window.npos) {
            std::string_view const candidate = window.substr(0, end + 2);
            shown += m_map.value_of(candidate).value_or(candidate);
            rest.remove_prefix(candidate.size());
        } else if (rest.size() < LONGEST) {
            break;
        } else {
            release(BEGINNING.size());
        }
    }
    m_pending = std::string(rest);
    return shown;
}

std::string Rehydrator::finish()
{
    return std::exchange(m_pending, {});
}

std::string rehydrated(PlaceholderMap const& map, std::string_view text)
{
    Rehydrator rehydrator(map);
    std::string const shown = rehydrator.take(text);
    return shown + rehydrator.finish();
}

} // namespace vembra::llm
