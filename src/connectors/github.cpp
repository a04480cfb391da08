#include "connectors/service.h"

#include "base/text.h"
#include "net/json_request.h"
#include "net/url.h"

#include <fmt/format.h>

namespace vembra::connectors {

using net::Json;
using net::text_at;

namespace {
struct Listing {
    std::string_view path;
    std::string_view short_name;
    std::string_view long_name;
};
constexpr Listing PULL_REQUESTS {"pulls", "PR", "GitHub Pull Request"};
constexpr Listing ISSUES {"issues", "Issue", "GitHub Issue"};

net::HttpRequest request(std::string url)
{
    return {.url = std::move(url),
        .headers = {{"User-Agent", "Vembra-Desktop/1.0"}, {"Accept", "application/vnd.github+json"}}};
}

std::optional<SyncedItem> item_of(Json const& entry, Listing const& listing, std::string const& repository)
{
    // The list of issues has the pull requests too.
    if (!entry.is_object() || (&listing == &ISSUES && entry.contains("pull_request")))
        return std::nullopt;
    uint64_t const number =
        entry.contains("number") && entry["number"].is_number_unsigned() ? entry["number"].get<uint64_t>() : 0;
    std::string const title(text::trim(text_at(entry, "/title")));
    if (number == 0 || title.empty())
        return std::nullopt;
    std::string const state = text_at(entry, "/state");
    std::string content = fmt::format("{} ({}): {}", listing.long_name, state.empty() ? "open" : state, title);
    if (std::string const body = text_at(entry, "/body"); !text::trim(body).empty())
        content += fmt::format("\n\n{}", text::trim(body));
    return SyncedItem {
        .external_id = fmt::format("{}#{}", repository, number),
        .title = fmt::format("{} #{}: {}", listing.short_name, number, title),
        .content = std::move(content),
        .url = web_address(text_at(entry, "/html_url")),
        .project = repository,
        .source_kind = records::DocumentSourceKind::Code,
        .changed = text_at(entry, "/updated_at"),
    };
}

Source source_of(Session& session, Listing const& listing, std::string const& repository)
{
    static constexpr size_t ON_A_PAGE = 15;
    std::string const base = net::join_url(session.endpoints().github, "/repos/" + repository);
    return {
        .name = fmt::format("{}/{}", repository, listing.path),
        .read = [&session, &listing, repository, base](
                    std::string const& from, std::string const&) -> Result<Source::Page> {
            int const page = text::number<int>(from).value_or(1);
            auto const entries =
                session.ask(request(fmt::format("{}/{}?state=all&per_page={}&sort=updated&direction=desc&page={}", base,
                                listing.path, ON_A_PAGE, page)),
                    wording_of_sync("GitHub"));
            Source::Page result;
            if (!entries && &listing == &ISSUES && entries.error().code == ErrorCode::NotFound)
                return result; // a repository can do without them
            if (!entries)
                return fail(entries.error());
            for (Json const& entry : *entries) {
                if (auto item = item_of(entry, listing, repository))
                    result.items.push_back(std::move(*item));
            }
            if (entries->size() >= ON_A_PAGE)
                result.next = std::to_string(page + 1);
            return result;
        },
    };
}
} // namespace

Sources github_sources(Session& session, std::string_view target)
{
    std::string_view const chosen = target.empty() ? blank_if_missing(session.credentials().workspace_name) : target;
    auto const [owner, name] = TRY(parse_github_repo(chosen));
    std::string const repository = owner + "/" + name;
    Source pull_requests = source_of(session, PULL_REQUESTS, repository);
    pull_requests.id_prefix = repository + "#";
    // Both are numbered together.
    pull_requests.has = [&session, repository](std::string const& external_id) -> Result<bool> {
        std::string_view const number = std::string_view(external_id).substr(repository.size() + 1);
        for (Listing const& listing : {ISSUES, PULL_REQUESTS}) {
            if (TRY(exists(session.ask(request(fmt::format("{}/repos/{}/{}/{}", session.endpoints().github, repository,
                                           listing.path, net::percent_encoded(number))),
                    wording_of_sync("GitHub")))))
                return true;
        }
        return false;
    };
    return std::vector {std::move(pull_requests), source_of(session, ISSUES, repository)};
}

} // namespace vembra::connectors
