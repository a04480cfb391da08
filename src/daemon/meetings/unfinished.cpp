#include "daemon/meetings/unfinished.h"

#include "records/record.h"
#include "storage/program/settings.h"
#include "storage/storage.h"

namespace vembra::daemon {

static constexpr std::string_view SETTING = "unfinished_meetings_v1";

records::RecordTable const& UnfinishedMeeting::record()
{
    using U = UnfinishedMeeting;
    using records::field;
    static records::RecordTable const table("UnfinishedMeeting", "",
        {field(&U::vault_id, "vault_id"), field(&U::meeting_id, "meeting_id"), field(&U::seen_at_ms, "seen_at_ms")});
    return table;
}

static Result<std::vector<UnfinishedMeeting>> read(storage::Connection& system)
{
    auto const stored = TRY(storage::get_setting(system, SETTING));
    return stored ? records::deserialize<std::vector<UnfinishedMeeting>>(*stored)
                  : Result<std::vector<UnfinishedMeeting>>();
}

Result<std::vector<UnfinishedMeeting>> unfinished_meetings(storage::Storage& storage)
{
    return storage.read_system(read);
}

static Result<void> replace(
    storage::Storage& storage, std::string_view meeting_id, std::vector<UnfinishedMeeting> const& by)
{
    return storage.write_system([&](storage::Connection& system) -> Result<void> {
        std::vector<UnfinishedMeeting> all = TRY(read(system));
        std::erase_if(all, [&](UnfinishedMeeting const& one) { return one.meeting_id == meeting_id; });
        all.insert(all.end(), by.begin(), by.end());
        return storage::set_setting(system, SETTING, records::serialize(all));
    });
}

Result<void> note_unfinished(storage::Storage& storage, UnfinishedMeeting const& meeting)
{
    return replace(storage, meeting.meeting_id, {meeting});
}

Result<void> note_finished(storage::Storage& storage, std::string_view meeting_id)
{
    return replace(storage, meeting_id, {});
}

} // namespace vembra::daemon
