#include "rules/meeting_notes.h"

#include "base/text.h"
#include "base/time.h"

#include <algorithm>
#include <fmt/format.h>

namespace vembra::rules {

std::string minutes_and_seconds(int64_t offset_ms)
{
    int64_t const seconds = std::max<int64_t>(offset_ms, 0) / SECOND_MS;
    return fmt::format("{:02}:{:02}", seconds / 60, seconds % 60);
}

static std::optional<int64_t> offset_of(std::string_view word)
{
    size_t const colon = word.find(':');
    if (colon < 2 || colon > 4 || word.size() != colon + 3)
        return std::nullopt;
    auto const minutes = text::number<uint32_t>(word.substr(0, colon));
    auto const seconds = text::number<uint32_t>(word.substr(colon + 1));
    if (!minutes || !seconds || *seconds >= 60)
        return std::nullopt;
    return *minutes * MINUTE_MS + *seconds * SECOND_MS;
}

static std::string_view without_bullet(std::string_view line)
{
    constexpr std::string_view BULLETS[] = {"-", "*", "•"};
    for (auto bullet = std::begin(BULLETS); bullet != std::end(BULLETS);) {
        if (line.starts_with(*bullet)) {
            line.remove_prefix(bullet->size());
            bullet = std::begin(BULLETS);
        } else {
            ++bullet;
        }
    }
    return text::trim(line);
}

std::vector<KeyNote> key_notes(std::string_view markdown)
{
    std::vector<KeyNote> notes;
    for (std::string_view const line : text::each_line(markdown)) {
        std::string_view rest = without_bullet(text::trim(line));
        std::string_view const whole = rest;
        auto const offset = offset_of(text::next_word(rest));
        std::string_view const said = offset ? text::trim(rest) : whole;
        if (!said.empty())
            notes.push_back({std::string(said), offset});
    }
    return notes;
}

std::string with_speaker_renamed(std::string text, std::string_view from, std::string_view to)
{
    constexpr std::string_view GIVEN_BY_PROGRAM = "Speaker ";
    constexpr std::pair<std::string_view, std::string_view> PLACES[] = {
        {"[", " @ "}, {"Source: ", " @ "}, {"(@", ")"}, {"**", "**: "}};
    for (auto const& [before, behind] : PLACES)
        text = text::replace_all(
            text, fmt::format("{}{}{}", before, from, behind), fmt::format("{}{}{}", before, to, behind));
    if (!from.starts_with(GIVEN_BY_PROGRAM)) // nobody else is called so
        return text;
    std::string renamed;
    for (size_t at = 0; at < text.size();) {
        size_t const found = std::min(text.find(from, at), text.size());
        size_t const end = std::min(found + from.size(), text.size());
        bool const is_other = end < text.size() && text::is_ascii_digit(text[end]); // "Speaker 12"
        renamed.append(text, at, found - at)
            .append(found == text.size() || is_other ? text.substr(found, end - found) : to);
        at = end;
    }
    return renamed;
}

} // namespace vembra::rules
