#pragma once

#include "base/time.h"
#include "records/activity.h"

namespace vembra::test {

// Somebody wrote in an editor.
inline records::ActivitySession writing(int64_t start_ms, int64_t seconds, std::string title,
    std::optional<std::string> project = {}, std::optional<std::string> folder = {})
{
    records::ActivitySession session;
    session.id = "s" + std::to_string(start_ms);
    session.app_name = "gedit";
    session.app_category = records::AppCategory::Writing;
    session.window_title = std::move(title);
    session.project_name = std::move(project);
    session.workspace_path = std::move(folder);
    session.start_time = start_ms;
    session.end_time = start_ms + seconds * SECOND_MS;
    session.duration_seconds = seconds;
    return session;
}

} // namespace vembra::test
