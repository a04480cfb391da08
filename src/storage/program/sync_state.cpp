#include "storage/program/sync_state.h"

#include "base/text.h"
#include "storage/databases/connection.h"

#include <fmt/format.h>

namespace vembra::storage::sync {

Result<std::optional<std::string>> max_local_hlc(Connection& db)
{
    struct {
        char const* table;
        char const* stamp = "hlc_timestamp";
    } constexpr TABLES[] = {
        {"sync_oplog"},
        {"activity_sessions"},
        {"focus_blocks"},
        {"chat_threads"},
        {"chat_messages"},
        {"document_artifacts"},
        {"document_chunks_v2"},
        {"work_actions"},
        {"kg_entities", "updated_at_hlc"},
        {"kg_relations"},
        {"decisions_and_notes", "updated_at_hlc"},
        {"semantic_facts"},
        {"procedural_memories"},
        {"meetings"},
        {"sync_tombstones"},
    };
    // What is shorter than a stamp is none. An index gives each table's greatest at once.
    static std::string const sql = [&] {
        std::vector<std::string> greatest;
        for (auto const& [table, stamp] : TABLES)
            greatest.push_back(fmt::format("SELECT MAX({0}) AS stamp FROM {1} WHERE length({0}) >= 25", stamp, table));
        return fmt::format("SELECT MAX(stamp) FROM ({})", text::join(greatest, " UNION ALL "));
    }();
    return db.one<std::optional<std::string>>(sql);
}

} // namespace vembra::storage::sync
