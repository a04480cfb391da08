#include "sync/kept_here.h"

#include "records/record.h"
#include "storage/databases/connection.h"
#include "storage/program/settings.h"

#include <algorithm>

namespace vembra::sync {

using storage::Connection;

// Stamps in their order: behind the first, the third and so on the user only read, until the one that follows it.
using Turns = std::vector<std::string>;

static std::string turns_setting(VaultId const& vault)
{
    return "sync_turns_" + vault.text();
}

static Result<Turns> load_turns(Connection& db, VaultId const& vault)
{
    auto const stored = TRY(storage::get_setting(db, turns_setting(vault)));
    return stored ? records::deserialize<Turns>(*stored).value_or(Turns()) : Turns();
}

static bool is_reading(Turns const& turns)
{
    return turns.size() % 2 == 1;
}

static std::string_view node_of(std::string_view stamp)
{
    return stamp.substr(std::min(stamp.size(), stamp.rfind(':')));
}

Result<KeptHere> KeptHere::load(Connection& db, VaultId const& vault)
{
    KeptHere kept;
    kept.m_turns = TRY(load_turns(db, vault));
    if (!kept.m_turns.empty())
        kept.m_node = node_of(kept.m_turns.back());
    return kept;
}

bool KeptHere::has(std::string_view stamp) const
{
    auto const turns = std::ranges::count_if(m_turns, [&](std::string const& turn) { return turn < stamp; });
    return turns % 2 == 1 && node_of(stamp) == m_node;
}

Result<void> note_turn_to_writing(Connection& db, VaultId const& vault)
{
    Turns turns = TRY(load_turns(db, vault));
    if (!is_reading(turns)) { // since the beginning, or since what was sent last
        auto const sent = TRY(db.one<std::optional<std::string>>(
            "SELECT MAX(last_exported_hlc) FROM sync_outbound_cursors WHERE vault_id = ?1", vault.text()));
        turns.push_back(std::max(sent.value_or(""), turns.empty() ? "" : turns.back()));
    }
    turns.push_back(TRY(db.stamp()));
    return storage::set_setting(db, turns_setting(vault), records::serialize(turns));
}

Result<void> note_turn_to_reading(Connection& db, VaultId const& vault)
{
    Turns turns = TRY(load_turns(db, vault));
    if (is_reading(turns))
        return {};
    turns.push_back(TRY(db.stamp()));
    return storage::set_setting(db, turns_setting(vault), records::serialize(turns));
}

} // namespace vembra::sync
