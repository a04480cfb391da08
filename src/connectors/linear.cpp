#include "connectors/service.h"

#include "base/text.h"
#include "net/json_request.h"

#include <fmt/format.h>

namespace vembra::connectors {

using net::Json;
using net::part_at;
using net::text_at;

// Keys that somebody made by hand are sent as they are.
static std::string authorization(std::string_view token)
{
    token = text::trim(token);
    bool const is_complete = token.starts_with("lin_api_") || text::starts_with_ignoring_ascii_case(token, "bearer ");
    return is_complete ? std::string(token) : "Bearer " + std::string(token);
}

Result<Json> ask_linear(Session& session, std::string_view query, Json const& variables, Wording const& wording)
{
    net::HttpRequest request = net::json_post(session.endpoints().linear + "/graphql",
        variables.is_null() ? Json {{"query", query}} : Json {{"query", query}, {"variables", variables}});
    request.headers.push_back({"Authorization", authorization(session.credentials().access_token), true});
    return session.ask(std::move(request), wording);
}

static std::optional<SyncedItem> item_of(Json const& issue)
{
    std::string const id = text_at(issue, "/identifier"), title = text_at(issue, "/title");
    if (id.empty() || title.empty())
        return std::nullopt;
    std::string const state = text_at(issue, "/state/name");
    std::string content = fmt::format("Linear Issue {} ({}): {}", id, state.empty() ? "Open" : state, title);
    if (std::string const description = text_at(issue, "/description"); !text::trim(description).empty())
        content += fmt::format("\n\n{}", text::trim(description));
    return SyncedItem {
        .external_id = id,
        .title = fmt::format("{}: {}", id, title),
        .content = std::move(content),
        .url = web_address(text_at(issue, "/url")),
        .source_kind = records::DocumentSourceKind::StructuredData,
        .changed = text_at(issue, "/updatedAt"),
    };
}

static Result<Source::Page> read_issues(Session& session, std::string const& from)
{
    constexpr std::string_view QUERY =
        "query($after: String) { issues(first: 20, after: $after, orderBy: updatedAt) { nodes { id identifier title "
        "description url updatedAt state { name } } pageInfo { hasNextPage endCursor } } }";
    Json const answer =
        TRY(ask_linear(session, QUERY, {{"after", from.empty() ? Json() : Json(from)}}, wording_of_sync("Linear")));
    Json const& issues = part_at(answer, "/data/issues");
    if (std::string const error = text_at(answer, "/errors/0/message"); issues.is_null() && !error.empty())
        return fail("Linear sync failed: " + session.quoted(error));
    Source::Page page;
    for (Json const& issue : part_at(issues, "/nodes")) {
        if (auto item = item_of(issue))
            page.items.push_back(std::move(*item));
    }
    if (part_at(issues, "/pageInfo/hasNextPage") == true)
        page.next = text_at(issues, "/pageInfo/endCursor");
    return page;
}

Sources linear_sources(Session& session, std::string_view)
{
    return std::vector<Source> {{
        .read = [&session](std::string const& from, std::string const&) { return read_issues(session, from); },
        .has = [&session](std::string const& id) -> Result<bool> {
            Json const answer = TRY(ask_linear(session, "query($id: String!) { issue(id: $id) { id trashed } }",
                {{"id", id}}, wording_of_sync("Linear")));
            return part_at(answer, "/data/issue/trashed") != true;
        },
    }};
}

} // namespace vembra::connectors
