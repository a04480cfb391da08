#include "storage/program/sync_state.h"

#include "storage/databases/connection.h"

namespace vembra::storage::sync {

Result<std::optional<std::string>> max_local_hlc(Connection& db)
{
    // What is shorter than a stamp is none.
    return db.one<std::optional<std::string>>(R"(SELECT MAX(hlc_ts) FROM (
        SELECT MAX(hlc_timestamp) AS hlc_ts FROM sync_oplog WHERE length(hlc_timestamp) >= 25 UNION ALL
        SELECT MAX(hlc_timestamp) AS hlc_ts FROM activity_sessions WHERE length(hlc_timestamp) >= 25 UNION ALL
        SELECT MAX(hlc_timestamp) AS hlc_ts FROM focus_blocks WHERE length(hlc_timestamp) >= 25 UNION ALL
        SELECT MAX(hlc_timestamp) AS hlc_ts FROM chat_threads WHERE length(hlc_timestamp) >= 25 UNION ALL
        SELECT MAX(hlc_timestamp) AS hlc_ts FROM chat_messages WHERE length(hlc_timestamp) >= 25 UNION ALL
        SELECT MAX(hlc_timestamp) AS hlc_ts FROM document_artifacts WHERE length(hlc_timestamp) >= 25 UNION ALL
        SELECT MAX(hlc_timestamp) AS hlc_ts FROM document_chunks_v2 WHERE length(hlc_timestamp) >= 25 UNION ALL
        SELECT MAX(hlc_timestamp) AS hlc_ts FROM work_actions WHERE length(hlc_timestamp) >= 25 UNION ALL
        SELECT MAX(updated_at_hlc) AS hlc_ts FROM kg_entities WHERE length(updated_at_hlc) >= 25 UNION ALL
        SELECT MAX(hlc_timestamp) AS hlc_ts FROM kg_relations WHERE length(hlc_timestamp) >= 25 UNION ALL
        SELECT MAX(updated_at_hlc) AS hlc_ts FROM decisions_and_notes WHERE length(updated_at_hlc) >= 25 UNION ALL
        SELECT MAX(hlc_timestamp) AS hlc_ts FROM semantic_facts WHERE length(hlc_timestamp) >= 25 UNION ALL
        SELECT MAX(hlc_timestamp) AS hlc_ts FROM procedural_memories WHERE length(hlc_timestamp) >= 25
    ))");
}

} // namespace vembra::storage::sync
