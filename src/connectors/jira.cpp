#include "connectors/service.h"

#include "base/base64.h"
#include "base/lists.h"
#include "base/text.h"
#include "net/json_request.h"
#include "net/url.h"

#include <fmt/format.h>

namespace vembra::connectors {

using net::Json;
using net::part_at;
using net::text_at;

// Tokens that somebody made by hand are sent with his address: "ann@example.org:token".
static std::optional<net::HttpHeader> authorization(std::string_view token)
{
    if (!text::contains(token.substr(0, token.find(':')), '@') || !text::contains(token, ':'))
        return std::nullopt;
    return net::HttpHeader {"Authorization", "Basic " + base64_encode(bytes_of(token)), true};
}

Result<Json> ask_jira(Session& session, net::HttpRequest request, Wording const& wording)
{
    request.headers.push_back({"Accept", "application/json"});
    if (auto header = authorization(text::trim(session.credentials().access_token)))
        request.headers.push_back(std::move(*header));
    return session.ask(std::move(request), wording);
}

static Result<Json> ask(Session& session, std::string url, Wording const& wording = wording_of_sync("Jira"))
{
    return ask_jira(session, {.url = std::move(url)}, wording);
}

static std::string without_end_slashes(std::string_view address)
{
    return std::string(text::trim_end_chars(address, "/"));
}

Result<JiraSite> resolve_cloud_workspace(Session& session, std::string_view target)
{
    ConnectorOAuthBundle const& credentials = session.credentials();
    std::string const gateway = session.endpoints().atlassian + "/ex/jira/";
    std::string_view const stored = blank_if_missing(credentials.workspace_url);
    std::string_view const cloud_id = blank_if_missing(credentials.cloud_id);
    if (target.starts_with("https://")) {
        std::string const site = TRY(validate_jira_workspace_url(target));
        return JiraSite {site, site};
    }
    if (!cloud_id.empty())
        return JiraSite {
            gateway + net::percent_encoded(cloud_id), validate_jira_workspace_url(stored).value_or(std::string())};
    if (stored.starts_with("https://")) {
        std::string const site = TRY(validate_jira_workspace_url(stored));
        return JiraSite {site, site};
    }
    Json const workspaces = TRY(ask(session, session.endpoints().atlassian + "/oauth/token/accessible-resources",
        {"Jira accessible-resources lookup failed: ", "Jira accessible-resources HTTP ",
            "Jira accessible-resources JSON: "}));
    for (Json const& workspace : workspaces) {
        if (std::string const id(text::trim(text_at(workspace, "/id"))); !id.empty())
            return JiraSite {
                gateway + net::percent_encoded(id), without_end_slashes(web_address(text_at(workspace, "/url")))};
    }
    return fail(ErrorCode::NotFound, "No accessible Jira Cloud workspace found for this account");
}

// The text of a rich document, a paragraph a line.
static void append_plain_text(Json const& node, std::string& text, int depth = 0)
{
    constexpr int DEEPEST = 100;
    for (char const* const words : {"/text", "/attrs/text", "/attrs/url"}) // of people, states and links, too
        text += text_at(node, words);
    if (auto const day_ms = text::number<int64_t>(text_at(node, "/attrs/timestamp")))
        text += utc_text(*day_ms).substr(0, std::string_view("2026-03-04").size());
    if (Json const& content = part_at(node, "/content"); content.is_array() && depth < DEEPEST) {
        for (Json const& child : content)
            append_plain_text(child, text, depth + 1);
    }
    if (is_one_of(text_at(node, "/type"), {"paragraph", "heading", "listItem", "blockquote", "codeBlock", "hardBreak"}))
        text += '\n';
}

// The service tells times in the zone of the user's profile, which changes with summer and with travels.
static std::string changed_at(Json const& issue)
{
    std::string told = text_at(issue, "/fields/updated");
    auto const time = moment(told);
    return time ? utc_text(*time) : std::move(told);
}

static std::optional<SyncedItem> item_of(Json const& issue, JiraSite const& site)
{
    std::string const key(text::trim(text_at(issue, "/key")));
    std::string const summary(text::trim(text_at(issue, "/fields/summary")));
    if (key.empty() || summary.empty())
        return std::nullopt;
    std::string description = text_at(issue, "/fields/description");
    append_plain_text(part_at(issue, "/fields/description"), description);
    std::string_view const status = text::trim(text_at(issue, "/fields/status/name"));
    std::string const project(text::trim(text_at(issue, "/fields/project/key")));
    std::string content = fmt::format("Jira Issue {} ({}): {}", key, status.empty() ? "Open" : status, summary);
    if (!text::trim(description).empty())
        content += fmt::format("\n\n{}", text::trim(description));
    return SyncedItem {
        .external_id = key,
        .title = fmt::format("{}: {}", key, summary),
        .content = std::move(content),
        .url = site.address.empty() ? "jira://" + key : fmt::format("{}/browse/{}", site.address, key),
        .project = project.empty() ? std::nullopt : std::optional(project),
        .source_kind = records::DocumentSourceKind::StructuredData,
        .changed = changed_at(issue),
    };
}

// Without any restriction the service refuses the search.
static std::string query_for(std::string_view project)
{
    if (project.empty() || project.starts_with("https://"))
        return "updated >= -30d ORDER BY updated DESC";
    std::string key(project);
    std::erase_if(key, [](char c) { return c == '"' || c == '\\'; });
    return fmt::format("project = \"{}\" ORDER BY updated DESC", key);
}

Sources jira_sources(Session& session, std::string_view target)
{
    JiraSite const site = TRY(resolve_cloud_workspace(session, target));
    std::string const search =
        fmt::format("{}/rest/api/3/search/jql?jql={}&maxResults=20&fields=summary,status,description,updated,project",
            site.api, net::percent_encoded(query_for(target)));
    return std::vector<Source> {{
        .name = target.starts_with("https://") ? "" : std::string(target),
        .read = [&session, site, search](std::string const& from, std::string const&) -> Result<Source::Page> {
            Json const answer =
                TRY(ask(session, search + (from.empty() ? "" : "&nextPageToken=" + net::percent_encoded(from))));
            Source::Page page;
            for (Json const& issue : part_at(answer, "/issues")) {
                if (auto item = item_of(issue, site))
                    page.items.push_back(std::move(*item));
            }
            page.next = text_at(answer, "/nextPageToken");
            return page;
        },
        // An issue that can't be seen any more is gone only if its project can be seen.
        .has = [&session, site](std::string const& key) -> Result<bool> {
            auto const has = [&](std::string_view kind, std::string_view id) {
                return exists(
                    ask(session, fmt::format("{}/rest/api/3/{}/{}", site.api, kind, net::percent_encoded(id))));
            };
            return TRY(has("issue", key)) || !TRY(has("project", key.substr(0, key.rfind('-'))));
        },
    }};
}

} // namespace vembra::connectors
