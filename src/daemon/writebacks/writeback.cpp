#include "daemon/writebacks/writeback.h"

#include "base/date_text.h"
#include "base/path_text.h"
#include "base/text.h"
#include "base/time.h"
#include "connectors/connectors.h"
#include "connectors/new_item.h"
#include "connectors/service.h"
#include "crypto/hash.h"
#include "daemon/runtime/runtime_state.h"
#include "daemon/writebacks/obsidian_note.h"
#include "llm/privacy/egress_gate.h"
#include "net/url.h"
#include "records/record.h"
#include "rules/personal_data.h"
#include "storage/activity/projects.h"
#include "storage/program/settings.h"
#include "storage/vaults/vault_profiles.h"

#include <fmt/format.h>

namespace vembra::daemon {

using connectors::ConnectorKind;
using records::field;

records::EnumTexts const& texts_of(WriteBackKind)
{
    static records::EnumTexts const texts {
        .names = {"draft_pr", "linear_ticket", "slack_follow_up", "email_follow_up", "study_flashcards",
            "weekly_accomplishments", "save_obsidian", "jira_issue", "notion_page"}};
    return texts;
}

records::RecordTable const& WriteBackRequest::record()
{
    using R = WriteBackRequest;
    static records::RecordTable const table("WriteBackRequest", "",
        {field(&R::kind, "kind"), field(&R::vault_id, "vault_id"), field(&R::title, "title"),
            field(&R::content, "content"), field(&R::citations, "citations").or_default(),
            field(&R::target_path, "target_path"), field(&R::target_repo, "target_repo"),
            field(&R::target_project_key, "target_project_key").or_read_as("teamOrProject"),
            field(&R::parent_page_id, "parent_page_id"),
            field(&R::channel_id, "channel_id").or_read_as("targetChannel"), field(&R::target_id, "target_id"),
            field(&R::confirm_execute, "confirm_execute").or_default()});
    return table;
}

records::RecordTable const& WriteBackResponse::record()
{
    using R = WriteBackResponse;
    static records::RecordTable const table("WriteBackResponse", "",
        {field(&R::kind, "kind"), field(&R::formatted_markdown, "formatted_markdown"),
            field(&R::target_uri, "target_uri"), field(&R::message, "message"), field(&R::title, "title")});
    return table;
}

namespace {
struct Form {
    std::string_view text; // {0} is the title, {1} the content, {2} the sources, {3} the projects
    std::string_view message;
    std::optional<ConnectorKind> service = {}; // that it can be written to
};
constexpr std::string_view TICKET = "### {0}\n\n{1}\n\n#### Acceptance Criteria\n- [ ] Verified in local vault{2}";
constexpr Form FORMS[] = {
    {"## Summary\n{1}{2}", "Draft PR description ready.", ConnectorKind::Github},
    {TICKET, "Linear ticket draft ready.", ConnectorKind::Linear},
    {"{1}{2}", "Slack follow-up formatted.", ConnectorKind::Slack},
    {"Subject: {0}\n\n{1}{2}", "Email follow-up draft ready."},
    {"# Study Flashcards: {0}\n\nQ: Key takeaway from {0}?\nA: {1}\n{2}", "Study flashcards generated."},
    {"# Weekly Accomplishments\n\n{1}\n\n### Active Projects\n{3}{2}", "Weekly accomplishments digest ready."},
    {"{1}{2}", "Obsidian Markdown note ready."},
    {TICKET, "Jira issue draft ready.", ConnectorKind::Jira},
    {"# {0}\n\n{1}{2}", "Notion page draft ready.", ConnectorKind::Notion},
};

std::string list_of_sources(std::vector<std::string> const& citations)
{
    return citations.empty() ? "" : "\n\nSources:\n- " + text::join(citations, "\n- ");
}

std::string list_of_projects(storage::Storage& storage, VaultId const& vault)
{
    constexpr size_t MOST = 5;
    auto const projects = storage.read(vault, [](storage::Connection& db, storage::ColumnCipher const& cipher) {
        return storage::list_projects(db, cipher);
    });
    std::vector<std::string> lines; // a digest without them still helps
    for (size_t i = 0; projects && i < std::min(projects->size(), MOST); ++i)
        lines.push_back(fmt::format("- **{}** ({} sessions)", (*projects)[i].name, (*projects)[i].session_count));
    return text::join(lines, "\n");
}

std::string today(int64_t now_ms)
{
    return date_text(TimeZone::local().civil(now_ms));
}

ObsidianNote note_of(WriteBackRequest const& request, std::string title, std::string body, int64_t now_ms)
{
    return {request.vault_id, request.target_project_key, today(now_ms), "vembra", std::move(title), std::move(body)};
}

Result<WriteBackResponse> save_note(
    DaemonRuntimeState& daemon, WriteBackRequest const& request, WriteBackResponse draft)
{
    std::string folder(connectors::blank_if_missing(request.target_path));
    if (folder.empty()) {
        auto const connected = TRY(connectors::load_oauth_bundle(daemon.storage(), ConnectorKind::Obsidian));
        folder = connected ? text::trim(connected->access_token) : "";
    }
    if (folder.empty())
        return fail(ErrorCode::Invalid, "Obsidian vault folder path is not configured.");
    std::error_code error;
    std::filesystem::path const path = path_of_text(folder);
    if (!path.is_absolute() || !std::filesystem::is_directory(path, error))
        return fail(ErrorCode::NotFound, "Obsidian vault folder does not exist: " + folder);
    draft.target_uri =
        text_of_path(TRY(write_obsidian_note(path, draft.title, draft.formatted_markdown, daemon.clock().now_ms())));
    draft.message = "Saved Obsidian note to " + *draft.target_uri;
    return draft;
}

connectors::NewItem item_of(WriteBackRequest const& request, WriteBackResponse const& draft, ConnectorKind service)
{
    auto const given = [](std::optional<std::string> const& text) {
        return std::string(connectors::blank_if_missing(text));
    };
    connectors::NewItem item {.service = service, .title = draft.title, .text = draft.formatted_markdown};
    switch (service) {
    case ConnectorKind::Github:
        item.place = given(request.target_repo);
        item.branches = given(request.target_path);
        break;
    case ConnectorKind::Slack:
        item.place = given(request.channel_id);
        break;
    case ConnectorKind::Notion:
        item.place = given(request.parent_page_id);
        break;
    default:
        item.place = given(request.target_project_key);
        item.site = service == ConnectorKind::Jira ? given(request.target_repo) : "";
    }
    return item;
}
} // namespace

Result<WriteBackResponse> WriteBacks::run(DaemonRuntimeState& daemon, WriteBackRequest request, std::stop_token stop)
{
    using enum WriteBackKind;
    storage::Storage& storage = daemon.storage();
    if (!connectors::blank_if_missing(request.target_id).empty()) {
        for (auto* target :
            {&request.target_path, &request.target_project_key, &request.parent_page_id, &request.channel_id}) {
            if (!*target)
                *target = request.target_id;
        }
    }
    VaultId const vault(request.vault_id);
    records::VaultProfile const profile = storage::vault_profile_in_force(storage, vault);
    bool const strict = profile.compliance_mode == ComplianceMode::HipaaStrict;
    Form const& form = FORMS[size_t(request.kind)];

    std::string_view title = connectors::blank_if_missing(request.title);
    if (title.empty())
        title = request.kind == SaveObsidian ? "Vembra Note" : "Vembra Write-Back";
    bool const leaves = form.service || request.kind == EmailFollowUp;
    auto const redacted = [&](std::string_view text) { // what stays on this machine is the user's own
        return leaves ? rules::redact_secrets_and_phi(text, strict) : rules::redact_own_text(text, strict);
    };
    WriteBackResponse draft {.kind = request.kind, .message = std::string(form.message)};
    draft.title = redacted(title);
    std::string const content = redacted(request.content);
    draft.formatted_markdown =
        fmt::format(fmt::runtime(form.text), draft.title, content, list_of_sources(request.citations),
            request.kind == WeeklyAccomplishments ? list_of_projects(storage, vault) : "");
    if (request.kind == SaveObsidian)
        draft.formatted_markdown = obsidian_note_text(
            note_of(request, draft.title, std::move(draft.formatted_markdown), daemon.clock().now_ms()));
    if (request.kind == EmailFollowUp)
        draft.target_uri =
            fmt::format("mailto:?subject={}&body={}", net::percent_encoded(draft.title), net::percent_encoded(content));
    if (form.service) { // what is shown is what would leave
        draft.title = TRY(llm::text_for_dispatch(storage, daemon.clock(), draft.title));
        draft.formatted_markdown = TRY(llm::text_for_dispatch(storage, daemon.clock(), draft.formatted_markdown));
    }
    if (!request.confirm_execute)
        return draft;
    if (request.kind == SaveObsidian)
        return save_note(daemon, request, std::move(draft));
    if (!form.service)
        return draft;
    TRY(llm::authorize_cloud_dispatch(storage, daemon.clock(), profile, draft.formatted_markdown));
    connectors::NewItem const item = item_of(request, draft, *form.service);
    return send(daemon, item, std::move(draft), stop);
}

// When each text was sent, by its digest. They are known to the next start, too: a program can end before the answer.
using Attempts = std::map<std::string, int64_t>;
static constexpr std::string_view ATTEMPTS = "write_back_attempts_v1";

static Result<Attempts> load_attempts(storage::Storage& storage)
{
    constexpr int64_t REMEMBERED_MS = 10 * MINUTE_MS;
    std::string const stored = TRY(storage::get_setting(storage, ATTEMPTS)).value_or("");
    Attempts attempts;
    for (std::string_view const line : text::lines(stored)) {
        size_t const end = std::min(line.find(' '), line.size());
        int64_t const time = text::number<int64_t>(line.substr(0, end)).value_or(0);
        if (storage.clock().now_ms() - time <= REMEMBERED_MS)
            attempts.emplace(line.substr(std::min(end + 1, line.size())), time);
    }
    return attempts;
}

static Result<void> save_attempts(storage::Storage& storage, Attempts const& attempts)
{
    std::string lines;
    for (auto const& [digest, time] : attempts)
        lines += fmt::format("{} {}\n", time, digest);
    return storage::set_setting(storage, ATTEMPTS, lines);
}

Result<WriteBackResponse> WriteBacks::send(
    DaemonRuntimeState& daemon, connectors::NewItem const& item, WriteBackResponse draft, std::stop_token const& stop)
{
    std::lock_guard const lock(m_one_at_a_time);
    storage::Storage& storage = daemon.storage();
    Attempts attempts = TRY(load_attempts(storage));
    std::erase_if(m_made, [&](auto const& one) { return !attempts.contains(one.first); });

    connectors::ConnectorOAuthBundle const credentials = TRY(daemon.connectors().load_fresh_credentials(item.service));
    connectors::Session session(daemon.connectors().outside(), daemon.clock(), credentials, stop);
    std::string const digest = crypto::blake3_hex(
        bytes_of(records::serialize(std::vector {std::string(connectors::names_of(item.service).name), item.title,
            item.text, item.place, item.branches, item.site})));
    auto const made = [&](connectors::CreatedItem created) {
        draft.target_uri = std::move(created.address);
        draft.message = std::move(created.message);
        m_made[digest] = draft;
        return draft;
    };
    if (auto const earlier = m_made.find(digest); earlier != m_made.end())
        return earlier->second;
    auto const [attempt, is_first] = attempts.emplace(digest, daemon.clock().now_ms());
    if (!is_first) {
        if (auto found = TRY(connectors::find_created_item(session, item, attempt->second)))
            return made(std::move(*found));
    }
    TRY(save_attempts(storage, attempts));
    auto created = connectors::create_item(session, item);
    if (created)
        return made(std::move(*created));
    if (created.error().code == ErrorCode::Network || created.error().code == ErrorCode::Cancelled) {
        // The answer got lost, and maybe only that.
        if (auto found = connectors::find_created_item(session, item, attempt->second); found && *found)
            return made(std::move(**found));
    } else {
        attempts.erase(attempt);
        (void)save_attempts(storage, attempts); // or the next time looks in vain whether it is there
    }
    return fail(created.error());
}

} // namespace vembra::daemon
