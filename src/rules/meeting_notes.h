#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace vembra::rules {

std::string minutes_and_seconds(int64_t offset_ms); // "03:12", also "75:00"

// A line of the notes that the user wrote in a meeting. "- 03:12 Ann buys rope" also tells when.
struct KeyNote {
    std::string text;
    std::optional<int64_t> offset_ms; // from the meeting's start

    bool operator==(KeyNote const&) const = default;
};
std::vector<KeyNote> key_notes(std::string_view markdown);

// What was made of a meeting, once a speaker in it has another name. Who is only spoken of keeps theirs.
std::string with_speaker_renamed(std::string text, std::string_view from, std::string_view to);

} // namespace vembra::rules
