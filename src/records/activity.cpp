#include "records/activity.h"

#include "base/text.h"
#include "records/record.h"

namespace vembra::records {

static int parse_work_action_kind(std::string_view text)
{
    static constexpr std::string_view SHORT_NAMES[] = {"read", "edit", "git", "viewport"};
    std::string const wanted = text::lower(text::trim(text));
    for (int kind = 0; kind < 4; ++kind) {
        if (wanted == work_action_kind_as_str(WorkActionKind(kind)) || wanted == SHORT_NAMES[kind])
            return kind;
    }
    return int(WorkActionKind::ReadDocument);
}

EnumTexts const& texts_of(WorkActionKind)
{
    static EnumTexts const texts {
        .names = {"readDocument", "editedFile", "gitDiff", "viewportCapture"},
        .columns = {"read_document", "edited_file", "git_diff", "viewport_capture"},
        .from_column = parse_work_action_kind,
    };
    return texts;
}

std::string_view work_action_kind_as_str(WorkActionKind kind)
{
    return enum_column(texts_of(kind), int(kind));
}

RecordTable const& WorkAction::record()
{
    using A = WorkAction;
    static RecordTable const table("WorkAction", "work_actions",
        {
            field(&A::action_id, "action_id"),
            field(&A::session_id, "session_id").on_update(Update::KeepIfMissing),
            field(&A::artifact_id, "artifact_id").on_update(Update::KeepIfMissing),
            field(&A::vault_id, "vault_id").on_update(Update::Keep),
            field(&A::action_kind, "action_kind").on_update(Update::Keep),
            field(&A::summary, "summary").encrypted(),
            field(&A::lines_added, "lines_added"),
            field(&A::lines_removed, "lines_removed"),
            field(&A::timestamp_ms, "timestamp_ms"),
            field(&A::hlc_timestamp, "hlc_timestamp").as_stamp().on_update(Update::Keep),
            field(&A::diff_patch, "diff_patch").encrypted().on_update(Update::KeepIfMissing),
        });
    return table;
}

RecordTable const& ActivitySession::record()
{
    using S = ActivitySession;
    static RecordTable const table("ActivitySession", "activity_sessions",
        {
            field(&S::id, "id"),
            field(&S::vault_id, "vault_id"),
            field(&S::origin_device_id, "origin_device_id").on_update(Update::KeepIfMissing),
            field(&S::hlc_timestamp, "hlc_timestamp").as_stamp().on_update(Update::KeepIfMissing),
            field(&S::focus_block_id, "focus_block_id").on_update(Update::KeepIfMissing),
            field(&S::app_name, "app_name"),
            field(&S::executable_path, "executable_path"),
            field(&S::app_category, "app_category"),
            field(&S::window_title, "window_title").encrypted(),
            field(&S::project_name, "project_name"),
            field(&S::file_path, "file_path").encrypted(),
            field(&S::workspace_path, "workspace_path"),
            field(&S::git_branch, "git_branch"),
            field(&S::git_commit_hash, "git_commit_hash"),
            field(&S::staged_commit_message, "staged_commit_message"),
            field(&S::programming_language, "programming_language"),
            field(&S::url_domain, "url_domain"),
            field(&S::browser_url, "browser_url").encrypted(),
            field(&S::is_uwp, "is_uwp"),
            field(&S::start_time, "start_time"),
            field(&S::end_time, "end_time"),
            field(&S::duration_seconds, "duration_seconds"),
            field(&S::idle_seconds, "idle_seconds"),
        });
    return table;
}

RecordTable const& FocusBlock::record()
{
    using B = FocusBlock;
    static RecordTable const table("FocusBlock", "focus_blocks",
        {
            field(&B::id, "id"),
            field(&B::vault_id, "vault_id").on_update(Update::Keep),
            field(&B::project_name, "project_name"),
            field(&B::workspace_path, "workspace_path"),
            field(&B::git_branch, "git_branch"),
            field(&B::app_category, "app_category"),
            field(&B::dominant_app, "dominant_app"),
            field(&B::window_titles, "window_titles").as_json_text().or_default(),
            field(&B::touched_files, "touched_files").as_json_text().or_default(),
            field(&B::session_ids, "session_ids").as_json_text().or_default(),
            field(&B::session_count, "session_count"),
            field(&B::micro_switches_absorbed, "micro_switches_absorbed"),
            field(&B::start_time, "start_time"),
            field(&B::end_time, "end_time"),
            field(&B::duration_seconds, "duration_seconds"),
            field(&B::idle_seconds, "idle_seconds"),
            field(&B::summary_text, "summary_text").encrypted(),
            field(&B::embedded, "embedded").without_column().or_default(),
            field(&B::origin_device_id, "origin_device_id"),
            field(&B::hlc_timestamp, "hlc_timestamp").as_stamp(),
            field(&B::updated_at_ms, "updated_at_ms").without_json(),
        });
    return table;
}

} // namespace vembra::records
