#include "connectors/kind.h"

#include "records/record.h"

namespace vembra::connectors {

static constexpr KindNames NAMES[KINDS] = {
    {"google_calendar", "Google Calendar", "GoogleCalendar", "google"},
    {"outlook_calendar", "Outlook Calendar", "OutlookCalendar", "microsoft"},
    {"github", "GitHub / GitLab", "Github", "github"},
    {"obsidian", "Obsidian Live Sync", "Obsidian", "obsidian"},
    {"notion", "Notion", "Notion", "notion"},
    {"linear", "Linear", "Linear", "linear"},
    {"jira", "Jira", "Jira", "jira"},
    {"slack", "Slack", "Slack", "slack"},
    {"mv3_clipper", "Browser Clipper (MV3)", "Mv3Clipper", "mv3_clipper"},
};

KindNames const& names_of(ConnectorKind kind)
{
    return NAMES[size_t(kind)];
}

records::EnumTexts const& texts_of(ConnectorKind)
{
    static records::EnumTexts const texts = [] {
        records::EnumTexts result;
        for (KindNames const& kind : NAMES)
            result.names.push_back(kind.name);
        return result;
    }();
    return texts;
}

} // namespace vembra::connectors
