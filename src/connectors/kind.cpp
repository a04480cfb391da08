#include "connectors/kind.h"

#include "records/record.h"

namespace vembra::connectors {

static constexpr KindNames NAMES[KINDS] = {
    {"google_calendar", "Google Calendar", "GoogleCalendar", "google", "Google Calendar"},
    {"outlook_calendar", "Outlook Calendar", "OutlookCalendar", "microsoft", "Outlook Calendar"},
    {"github", "GitHub / GitLab", "Github", "github", "GitHub"},
    {"obsidian", "Obsidian Live Sync", "Obsidian", "obsidian", "Obsidian"},
    {"notion", "Notion", "Notion", "notion", "Notion"},
    {"linear", "Linear", "Linear", "linear", "Linear"},
    {"jira", "Jira", "Jira", "jira", "Jira"},
    {"slack", "Slack", "Slack", "slack", "Slack"},
    {"mv3_clipper", "Browser Clipper (MV3)", "Mv3Clipper", "mv3_clipper", "Your browser"},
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
