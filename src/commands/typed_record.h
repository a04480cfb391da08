#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace vembra::commands {

// A decision or note that the user typed into the chat: "Record decision: SQLite - one file is enough".
struct TypedRecord {
    std::string category; // "note", "architecture" or "decision"
    std::string title;
    std::string body;

    bool operator==(TypedRecord const&) const = default;
};
std::optional<TypedRecord> parse_typed_record(std::string_view message);

} // namespace vembra::commands
