#include "connectors/new_item.h"

#include "base/text.h"
#include "base/time.h"
#include "connectors/service.h"
#include "formats/xml_reader.h"
#include "net/json_request.h"
#include "net/url.h"

#include <algorithm>
#include <fmt/format.h>

namespace vembra::connectors {

using net::Json;
using net::part_at;
using net::text_at;

static Wording wording(std::string_view what, std::string_view refused = {})
{
    return {fmt::format("{} failed: ", what), fmt::format("{} HTTP ", refused.empty() ? what : refused),
        fmt::format("{} JSON: ", what)};
}

// The service has taken it, and doesn't say what it made of it.
static Error unclear(ConnectorKind service)
{
    return {ErrorCode::Network,
        fmt::format(
            "{} didn't say whether it was created. Look there before you send it again.", names_of(service).called)};
}

static std::optional<std::string> address_at(Json const& answer, char const* pointer)
{
    std::string address = web_address(text_at(answer, pointer));
    return address.empty() ? std::nullopt : std::optional(std::move(address));
}

static Result<std::string> repository_of(Session const& session, NewItem const& item)
{
    std::string_view const chosen =
        item.place.empty() ? blank_if_missing(session.credentials().workspace_name) : std::string_view(item.place);
    if (chosen.empty())
        return fail(ErrorCode::Invalid, "GitHub target repository (owner/repo) is required");
    auto const [owner, name] = TRY(parse_github_repo(chosen));
    return owner + "/" + name;
}

static Result<CreatedItem> create_in_github(Session& session, NewItem const& item)
{
    std::string const repository = TRY(repository_of(session, item));
    size_t const colon = item.branches.find(':');
    std::string_view const branches = item.branches;
    std::string const head(text::trim(branches.substr(0, colon)));
    std::string const base(colon == branches.npos ? "" : text::trim(branches.substr(colon + 1)));
    bool const is_pull_request = !head.empty() && !base.empty();
    Json body = {{"title", item.title}, {"body", item.text}};
    if (is_pull_request)
        body.update({{"head", head}, {"base", base}, {"draft", true}});
    net::HttpRequest request = net::json_post(
        fmt::format("{}/repos/{}/{}", session.endpoints().github, repository, is_pull_request ? "pulls" : "issues"),
        body);
    request.headers.push_back({"User-Agent", "Vembra-Desktop/1.0"});
    request.headers.push_back({"Accept", "application/vnd.github+json"});
    Json const answer = TRY(session.ask(std::move(request), wording("GitHub write-back")));
    if (!part_at(answer, "/number").is_number())
        return fail(unclear(item.service));
    return CreatedItem {address_at(answer, "/html_url"), fmt::format("Created GitHub item in {}.", repository)};
}

static Result<CreatedItem> create_in_linear(Session& session, NewItem const& item)
{
    std::string team = item.place;
    if (team.empty())
        team = text_at(TRY(ask_linear(session, "{ teams(first: 1) { nodes { id } } }", {},
                           wording("Linear teams lookup", "Linear teams"))),
            "/data/teams/nodes/0/id");
    if (team.empty())
        return fail(ErrorCode::NotFound, "No accessible Linear team found for ticket creation");
    Json const answer = TRY(ask_linear(session,
        "mutation($input: IssueCreateInput!) { issueCreate(input: $input) { success issue { identifier url } } }",
        {{"input", {{"teamId", team}, {"title", item.title}, {"description", item.text}}}},
        wording("Linear issueCreate")));
    Json const& issue = part_at(answer, "/data/issueCreate/issue");
    if (std::string const reason = text_at(answer, "/errors/0/message"); issue.is_null() && !reason.empty())
        return fail("Linear issueCreate rejected: " + session.quoted(reason));
    std::string const identifier = text_at(issue, "/identifier");
    if (identifier.empty())
        return fail(unclear(item.service));
    return CreatedItem {address_at(issue, "/url"), fmt::format("Created Linear issue {}.", identifier)};
}

// The service reads "<!channel>" as a call to everybody, and "<address|words>" as a link that shows other words.
static Result<CreatedItem> create_in_slack(Session& session, NewItem const& item)
{
    if (item.place.empty())
        return fail(ErrorCode::Invalid, "Slack channel_id is required to post follow-up.");
    Json const answer = TRY(session.ask(net::json_post(session.endpoints().slack + "/api/chat.postMessage",
                                            {{"channel", item.place}, {"text", formats::escape_xml(item.text)}}),
        wording("Slack postMessage", "Slack")));
    if (!part_at(answer, "/ok").is_boolean())
        return fail(unclear(item.service));
    if (part_at(answer, "/ok") != true) {
        std::string const error = session.quoted(text_at(answer, "/error"));
        return fail(fmt::format("Slack chat.postMessage error: {}", error.empty() ? "unknown" : error));
    }
    std::string const time = text_at(answer, "/ts");
    return CreatedItem {time.empty() ? std::nullopt : std::optional(slack_link(session, item.place, time)),
        fmt::format("Posted Slack follow-up to {}.", item.place)};
}

static Result<CreatedItem> create_in_jira(Session& session, NewItem const& item)
{
    JiraSite const site = TRY(resolve_cloud_workspace(session, item.site));
    std::string project = item.place;
    if (project.empty())
        project = text_at(TRY(ask_jira(session, {.url = site.api + "/rest/api/3/project/search?maxResults=1"},
                              wording("Jira project lookup"))),
            "/values/0/key");
    if (project.empty())
        return fail(ErrorCode::Invalid, "Jira project key (teamOrProject) is required.");
    Json paragraphs = Json::array(); // one for each line: a text has no line ends there
    for (std::string_view const line : text::lines(item.text)) {
        Json const text = {{"type", "text"}, {"text", line}};
        if (!text::trim(line).empty())
            paragraphs.push_back({{"type", "paragraph"}, {"content", Json::array({text})}});
    }
    Json const fields = {{"project", {{"key", project}}}, {"summary", item.title}, {"issuetype", {{"name", "Task"}}},
        {"description", {{"type", "doc"}, {"version", 1}, {"content", std::move(paragraphs)}}}};
    Json const answer = TRY(ask_jira(
        session, net::json_post(site.api + "/rest/api/3/issue", {{"fields", fields}}), wording("Jira issue creation")));
    std::string const key = text_at(answer, "/key");
    if (key.empty())
        return fail(unclear(item.service));
    return CreatedItem {site.address.empty() ? "jira://" + key : fmt::format("{}/browse/{}", site.address, key),
        fmt::format("Created Jira issue {}.", key)};
}

// The service takes pieces of at most 2,000 characters, and a list of at most 100.
static Json notion_blocks(std::string_view text)
{
    constexpr size_t LONGEST_PIECE = 2000, MOST_PIECES = 100;
    Json blocks = Json::array();
    while (!text.empty()) {
        Json pieces = Json::array();
        while (!text.empty() && pieces.size() < MOST_PIECES) {
            std::string_view const piece = text::first_chars(text, LONGEST_PIECE);
            pieces.push_back({{"type", "text"}, {"text", {{"content", piece}}}});
            text.remove_prefix(piece.size());
        }
        blocks.push_back(
            {{"object", "block"}, {"type", "paragraph"}, {"paragraph", {{"rich_text", std::move(pieces)}}}});
    }
    return blocks;
}

static Result<CreatedItem> create_in_notion(Session& session, NewItem const& item)
{
    auto const ask = [&](std::string_view path, Json const& body, Wording const& wording) {
        net::HttpRequest request = net::json_post(fmt::format("{}{}", session.endpoints().notion, path), body);
        request.headers.push_back({"Notion-Version", "2022-06-28"});
        return session.ask(std::move(request), wording);
    };
    std::string parent = item.place;
    if (parent.empty())
        parent =
            text_at(TRY(ask("/v1/search", {{"filter", {{"property", "object"}, {"value", "page"}}}, {"page_size", 1}},
                        wording("Notion parent search"))),
                "/results/0/id");
    if (parent.empty())
        return fail(ErrorCode::Invalid, "Notion parent_page_id is required to create a page.");
    Json const title = {{"text", {{"content", text::first_chars(item.title, 2000)}}}};
    Json const answer = TRY(ask("/v1/pages",
        {{"parent", {{"page_id", parent}}}, {"properties", {{"title", {{"title", Json::array({title})}}}}},
            {"children", notion_blocks(item.text)}},
        wording("Notion page creation")));
    if (text_at(answer, "/id").empty())
        return fail(unclear(item.service));
    return CreatedItem {address_at(answer, "/url"), "Created Notion page."};
}

static Result<CreatedItem> create(Session& session, NewItem const& item)
{
    switch (item.service) {
    case ConnectorKind::Github:
        return create_in_github(session, item);
    case ConnectorKind::Linear:
        return create_in_linear(session, item);
    case ConnectorKind::Slack:
        return create_in_slack(session, item);
    case ConnectorKind::Jira:
        return create_in_jira(session, item);
    case ConnectorKind::Notion:
        return create_in_notion(session, item);
    default:
        return fail(ErrorCode::Invalid, fmt::format("Nothing can be written to {}", names_of(item.service).called));
    }
}

Result<CreatedItem> create_item(Session& session, NewItem const& item)
{
    auto created = create(session, item);
    if (!created && created.error().code == ErrorCode::Unreadable)
        return fail(unclear(item.service));
    return created;
}

// Services change blanks and marks of what they are given.
static std::string only_words(std::string_view text)
{
    return text::join(text::alphanumeric_runs(text), " ");
}

Result<std::optional<CreatedItem>> find_created_item(Session& session, NewItem const& item, int64_t since_ms)
{
    constexpr int64_t CLOCKS_DIFFER_MS = 2 * MINUTE_MS;
    bool const is_message = item.service == ConnectorKind::Slack;
    std::string const text = only_words(item.text), title = only_words(item.title);
    if (text.empty())
        return std::nullopt; // it would be found in everything
    std::string const earliest = text_of_change(item.service, since_ms - CLOCKS_DIFFER_MS);
    auto const sources = TRY(sources_of(item.service, session, item.site.empty() ? item.place : item.site));
    for (Source const& source : sources) {
        for (SyncedItem const& there : TRY(source.read("", "")).items) {
            if (there.changed < earliest)
                continue; // the same was written there before, too
            // Messages are short, and part of many others. Theirs begins behind a line about it.
            std::string_view const content = there.content;
            bool const is_same = is_message
                ? only_words(content.substr(std::min(content.find("\n\n"), content.size()))) == text
                : text::contains(only_words(there.title), title) && text::contains(only_words(content), text);
            if (is_same)
                return CreatedItem {there.url, fmt::format("It is in {} already.", names_of(item.service).called)};
        }
    }
    return std::nullopt;
}

} // namespace vembra::connectors
