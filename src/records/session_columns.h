#pragma once

#include "base/hex.h"
#include "base/result.h"
#include "records/activity.h"

#include <deque>
#include <unordered_map>

// Sessions travel between devices as columns, because they say the same few texts again and again: each text stands
// once in a dictionary, and the columns hold its number there.
namespace vembra::records {

struct ColumnarSessions {
    std::vector<std::string> ids;
    std::vector<uint32_t> app_names;
    std::vector<uint32_t> exec_paths;
    Bytes categories; // by numbers of their own
    std::vector<uint32_t> window_titles;
    std::vector<uint32_t> project_names;
    std::vector<uint32_t> file_paths;
    std::vector<uint32_t> workspace_paths;
    std::vector<uint32_t> git_branches;
    std::vector<uint32_t> git_commit_hashes;
    std::vector<uint32_t> staged_commit_msgs;
    std::vector<uint32_t> prog_langs;
    std::vector<uint32_t> url_domains;
    std::vector<uint32_t> browser_urls;
    std::vector<bool> is_uwps;
    std::vector<int64_t> start_times;
    std::vector<int64_t> end_times;
    std::vector<int64_t> duration_seconds;
    std::vector<int64_t> idle_seconds;
    std::vector<std::string> hlc_timestamps; // empty for a session without one
    std::vector<uint32_t> origin_device_ids;
    std::vector<uint32_t> focus_block_ids;

    static RecordTable const& record();
};

class SessionDictionary {
public:
    SessionDictionary() { m_texts.emplace_back(); }
    uint32_t intern(std::string_view); // 0 for the empty text
    std::vector<std::string> texts() const { return {m_texts.begin(), m_texts.end()}; }

private:
    std::deque<std::string> m_texts;
    std::unordered_map<std::string_view, uint32_t> m_numbers;
};

ColumnarSessions encode_columnar_sessions(std::vector<ActivitySession> const&, SessionDictionary&);
// Optional texts that were empty come back absent. Columns of different lengths are refused.
Result<std::vector<ActivitySession>> decode_columnar_sessions(
    ColumnarSessions const&, std::vector<std::string> const& dictionary, std::string_view vault_id);

} // namespace vembra::records
