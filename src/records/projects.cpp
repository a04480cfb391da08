#include "records/projects.h"

#include "records/record.h"

namespace vembra::records {

// The columns are those of the listing's own query.
RecordTable const& ProjectRecord::record()
{
    using P = ProjectRecord;
    static RecordTable const table("ProjectRecord", "",
        {
            field(&P::id, "id"),
            field(&P::name, "name"),
            field(&P::root_path, "root_path"),
            field(&P::git_remote, "git_remote"),
            field(&P::last_branch, "last_branch"),
            field(&P::color_hex, "color_hex"),
            field(&P::session_count, "session_count"),
            field(&P::total_duration_seconds, "total_duration_seconds"),
            field(&P::neural_metadata_json, "neural_metadata_json").encrypted(),
        });
    return table;
}

RecordTable const& ProjectIntelligenceRecord::record()
{
    using P = ProjectIntelligenceRecord;
    static RecordTable const table("ProjectIntelligenceRecord", "project_intelligence",
        {
            field(&P::project_id, "project_id"),
            field(&P::project_name, "project_name"),
            field(&P::vault_id, "vault_id"),
            field(&P::domain, "domain"),
            field(&P::primary_objective, "primary_objective"),
            field(&P::executive_summary, "executive_summary").encrypted(),
            field(&P::active_focus_state, "active_focus_state").encrypted(),
            field(&P::tech_stack_json, "tech_stack_json"),
            field(&P::components_json, "components_json"),
            field(&P::methodologies_json, "methodologies_json"),
            field(&P::recent_achievements_json, "recent_achievements_json"),
            field(&P::next_steps_json, "next_steps_json"),
            field(&P::suggested_questions_json, "suggested_questions_json"),
            field(&P::raw_metadata_json, "raw_metadata_json").encrypted(),
            field(&P::updated_at_ms, "updated_at_ms"),
            field(&P::hlc_timestamp, "hlc_timestamp").as_stamp(),
            field(&P::architecture_summary, "architecture_summary").encrypted(),
            field(&P::technologies_json, "technologies_json"),
            field(&P::key_modules_json, "key_modules_json"),
        });
    return table;
}

} // namespace vembra::records
