#pragma once

#include "base/result.h"

#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

namespace vembra::connectors {
struct NewItem;
}
namespace vembra::records {
class RecordTable;
struct EnumTexts;
} // namespace vembra::records

namespace vembra::daemon {

class DaemonRuntimeState;

// What can be made of a piece of the memory, for somebody else or another program.
enum class WriteBackKind : uint8_t {
    DraftPr,
    LinearTicket,
    SlackFollowUp,
    EmailFollowUp,
    StudyFlashcards,
    WeeklyAccomplishments,
    SaveObsidian,
    JiraIssue,
    NotionPage,
};
records::EnumTexts const& texts_of(WriteBackKind);

struct WriteBackRequest {
    WriteBackKind kind = WriteBackKind::DraftPr;
    std::string vault_id;
    std::optional<std::string> title;
    std::string content;
    std::vector<std::string> citations;
    std::optional<std::string> target_path; // Obsidian's folder, or branches: "head:base"
    std::optional<std::string> target_repo; // "owner/repo", or the address of a Jira site
    std::optional<std::string> target_project_key; // of Jira, or a team of Linear
    std::optional<std::string> parent_page_id;
    std::optional<std::string> channel_id;
    std::optional<std::string> target_id; // stands for each of the others that is missing
    bool confirm_execute = false;

    static records::RecordTable const& record();
};

struct WriteBackResponse {
    WriteBackKind kind = WriteBackKind::DraftPr;
    std::string formatted_markdown; // word for word what leaves, or would
    std::optional<std::string> target_uri;
    std::string message;
    std::string title; // leaves with it, where the service has titles

    static records::RecordTable const& record();
};

// Without a confirmation a text is only made, and nothing leaves this machine. With one, it is written once: a second
// confirmation of the same gives what the first has made, also when its answer got lost.
class WriteBacks {
public:
    Result<WriteBackResponse> run(DaemonRuntimeState&, WriteBackRequest, std::stop_token = {});

private:
    Result<WriteBackResponse> send(
        DaemonRuntimeState&, connectors::NewItem const&, WriteBackResponse draft, std::stop_token const&);

    std::mutex m_one_at_a_time;
    std::map<std::string, WriteBackResponse> m_made; // by a digest of what is written
};

} // namespace vembra::daemon
