#pragma once

#include <cstdint>
#include <string_view>

namespace vembra::records {
struct EnumTexts;
}

namespace vembra::connectors {

// What can be connected, in the order in which it is shown.
enum class ConnectorKind : uint8_t {
    GoogleCalendar,
    OutlookCalendar,
    Github,
    Obsidian,
    Notion,
    Linear,
    Jira,
    Slack,
    Mv3Clipper,
};
inline constexpr int KINDS = int(ConnectorKind::Mv3Clipper) + 1;
records::EnumTexts const& texts_of(ConnectorKind);

struct KindNames {
    std::string_view name; // "google_calendar", in commands and in what is stored
    std::string_view label; // as the list of all kinds has it
    std::string_view variant; // in the names of settings
    std::string_view provider; // as the account portal calls it
    std::string_view called; // by people
};
KindNames const& names_of(ConnectorKind);

} // namespace vembra::connectors
