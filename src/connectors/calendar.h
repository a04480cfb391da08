#pragma once

#include "base/result.h"
#include "connectors/kind.h"
#include "records/vault_id.h"

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace vembra::records {
class RecordTable;
}
namespace vembra::storage {
class Storage;
}

namespace vembra::connectors {

class Session;

enum class CalendarProvider : uint8_t { Google, Outlook };
records::EnumTexts const& texts_of(CalendarProvider);

// A meeting. Calendars have no documents: what is planned lies sealed in the settings, a list for each vault.
struct CalendarEventRecord {
    std::string event_id;
    CalendarProvider provider = CalendarProvider::Google;
    std::string title;
    int64_t start_ms = 0;
    int64_t end_ms = 0;
    std::vector<std::string> attendees;
    std::optional<std::string> meeting_url;

    static records::RecordTable const& record();
    bool operator==(CalendarEventRecord const&) const = default;
};

// By their beginnings. Those of the last day stay, too.
Result<std::vector<CalendarEventRecord>> calendar_events(storage::Storage&, VaultId const&);

bool is_kept_out(CalendarEventRecord const&); // whose title or guests the user has forbidden
// Takes over the coming week of one calendar. Gives the number of its events that are new or changed.
Result<uint64_t> fetch_events(storage::Storage&, VaultId const&, Session&, CalendarProvider);
// For good: no copy of the settings tells of them either.
Result<void> forget_events(
    storage::Storage&, VaultId const&, std::function<bool(CalendarEventRecord const&)> const& is_unwanted);

} // namespace vembra::connectors
