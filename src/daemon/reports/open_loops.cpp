#include "daemon/reports/open_loops.h"

#include "base/lists.h"
#include "base/text.h"
#include "records/record.h"
#include "storage/knowledge/decisions.h"
#include "storage/meetings/meetings.h"

#include <algorithm>

namespace vembra::daemon {

records::RecordTable const& OpenLoopItem::record()
{
    using I = OpenLoopItem;
    using records::field;
    static records::RecordTable const table("OpenLoopItem", "",
        {
            field(&I::id, "id"),
            field(&I::title, "title"),
            field(&I::owner, "owner"),
            field(&I::source_kind, "source_kind"),
            field(&I::project_name, "project_name"),
            field(&I::created_at_ms, "created_at_ms"),
        });
    return table;
}

static std::string unless_blank(std::string const& text, std::string_view otherwise)
{
    return text::trim(text).empty() ? std::string(otherwise) : text;
}

Result<std::vector<OpenLoopItem>> collect_open_loops(storage::Storage& storage, VaultId const& vault, size_t limit)
{
    constexpr size_t MOST_NOTES = 500; // plain notes must not hide what is owed
    std::vector<OpenLoopItem> items;
    for (records::DecisionOrNote const& note : TRY(storage::list_decisions(storage, vault, std::nullopt, MOST_NOTES))) {
        if (is_one_of(note.category, {"open_loop", "task", "commitment"}))
            items.push_back({note.id, unless_blank(note.title, note.content), "You", "decision", note.project_name,
                note.created_at});
    }
    TRY(storage.read(vault, [&](storage::Connection& db, storage::ColumnCipher const& cipher) -> Result<bool> {
        for (records::MeetingActionItemRecord const& action : TRY(storage::list_open_action_items(db, cipher, limit))) {
            if (!text::trim(action.description).empty())
                items.push_back({action.id, action.description,
                    unless_blank(action.owner_label.value_or(""), "Unassigned"), "meeting",
                    TRY(storage::project_of_meeting(db, vault, action.meeting_id)), action.created_at_ms});
        }
        return true;
    }));
    std::ranges::stable_sort(items, std::greater(), &OpenLoopItem::created_at_ms);
    items.resize(std::min(items.size(), limit));
    return items;
}

} // namespace vembra::daemon
