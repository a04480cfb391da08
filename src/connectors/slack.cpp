#include "connectors/service.h"

#include "base/lists.h"
#include "base/pattern.h"
#include "base/text.h"
#include "base/time.h"
#include "formats/xml_reader.h"
#include "net/json_request.h"
#include "net/url.h"

#include <fmt/format.h>

namespace vembra::connectors {

using net::Json;
using net::part_at;
using net::text_at;

namespace {
struct Channel {
    std::string id;
    std::string label;
};
} // namespace

// The service answers 200 to what it refuses.
static Result<void> check(Session& session, Json const& answer, std::string_view prefix)
{
    if (part_at(answer, "/ok") != false)
        return {};
    std::string const reason = session.quoted(text_at(answer, "/error"));
    std::string message = fmt::format("{}{}", prefix, reason.empty() ? "unknown_slack_error" : reason);
    if (is_one_of(reason, {"invalid_auth", "not_authed", "token_expired", "token_revoked", "account_inactive"})) {
        session.note_refusal();
        return fail(ErrorCode::Locked, std::move(message));
    }
    if (is_one_of(reason, {"not_in_channel", "channel_not_found"}))
        return fail(ErrorCode::NotFound, std::move(message));
    return fail(reason == "ratelimited" ? ErrorCode::Busy : ErrorCode::Failed, std::move(message));
}

// "1767225600.000100". Messages are told apart and put in order by it.
static bool is_message_time(std::string_view text)
{
    static Pattern const form("[0-9]{10}\\.[0-9]{6}");
    return form.matches_all_of(text);
}

// "<https://example.org|the plan> of R&amp;D" reads "the plan (https://example.org) of R&D".
static std::string readable(std::string_view text)
{
    static Pattern const links("<([^<>|]+)(?:\\|([^<>]*))?>");
    std::string const plain = links.replace_all(text, [](Pattern::Match const& link) {
        std::string const to(link[1]), name(link[2]);
        if (to.starts_with('!')) // everybody
            return name.empty() ? "@" + to.substr(1) : name;
        if (name.empty() || to.ends_with(name))
            return name.empty() ? to : name;
        bool const is_somebody = to.starts_with('@') || to.starts_with('#'); // or a channel
        return is_somebody ? to.substr(0, 1) + name : fmt::format("{} ({})", name, to);
    });
    return formats::unescape_xml(plain).value_or(plain);
}

// The first that the user is in. Large workspaces have many others before them.
static Result<std::vector<Channel>> list_channels(Session& session)
{
    constexpr size_t MOST = 5, MOST_PAGES = 10;
    std::vector<Channel> channels;
    std::string next;
    for (size_t page = 0; page < MOST_PAGES && channels.size() < MOST && (page == 0 || !next.empty()); ++page) {
        Json const answer = TRY(
            session.ask({.url = fmt::format("{}/api/conversations.list?types=public_channel,private_channel"
                                            "&exclude_archived=true&limit=200{}{}",
                             session.endpoints().slack, next.empty() ? "" : "&cursor=", net::percent_encoded(next))},
                {"Slack conversations.list failed: ", "Slack HTTP ", "Slack JSON: "}));
        TRY(check(session, answer, "Slack API error: "));
        for (Json const& channel : part_at(answer, "/channels")) {
            std::string const id(text::trim(text_at(channel, "/id")));
            std::string const name(text::trim(text_at(channel, "/name")));
            if (!id.empty() && part_at(channel, "/is_member") != false && channels.size() < MOST)
                channels.push_back({id, "#" + (name.empty() ? id : name)});
        }
        next = text_at(answer, "/response_metadata/next_cursor");
    }
    return channels;
}

std::string slack_link(Session const& session, std::string_view channel, std::string_view message_time)
{
    std::string_view const workspace = blank_if_missing(session.credentials().workspace_url);
    return fmt::format("{}/archives/{}/p{}",
        workspace.starts_with("https://") ? text::trim_end_chars(workspace, "/") : session.endpoints().slack, channel,
        text::replace_all(message_time, ".", ""));
}

static Result<Source::Page> read_messages(Session& session, Channel const& channel, std::string const& from)
{
    std::string const url =
        fmt::format("{}/api/conversations.history?channel={}&limit=20{}{}", session.endpoints().slack,
            net::percent_encoded(channel.id), from.empty() ? "" : "&cursor=", net::percent_encoded(from));
    Json const answer = TRY(session.ask({.url = url},
        {fmt::format("Slack history failed for {}: ", channel.id), "Slack history HTTP ", "Slack history JSON: "}));
    Source::Page page;
    if (auto const checked = check(session, answer, "Slack conversations.history error: "); !checked) {
        if (checked.error().code == ErrorCode::NotFound)
            return page;
        return fail(checked.error());
    }
    for (Json const& message : part_at(answer, "/messages")) {
        std::string const time(text::trim(text_at(message, "/ts")));
        std::string const text(text::trim(readable(text_at(message, "/text"))));
        if (!is_message_time(time) || text.empty())
            continue;
        std::string const user = text_at(message, "/user");
        page.items.push_back({
            .external_id = channel.id + ":" + time,
            .title = fmt::format("Slack {}: {}", channel.label, text::first_chars(text, 64)),
            .content = fmt::format("Channel: {} | Sender: {} | Timestamp: {}\n\n{}", channel.label,
                user.empty() ? "member" : user,
                utc_text(SECOND_MS * text::number<int64_t>(time.substr(0, 10)).value_or(0)), text),
            .url = slack_link(session, channel.id, time),
            .project = std::string(text::trim_start_chars(channel.label, "#")),
            .source_kind = records::DocumentSourceKind::Transcript,
            .changed = time,
        });
    }
    if (part_at(answer, "/has_more") == true)
        page.next = text_at(answer, "/response_metadata/next_cursor");
    return page;
}

Sources slack_sources(Session& session, std::string_view target)
{
    std::vector<Channel> const channels =
        target.empty() ? TRY(list_channels(session)) : std::vector {Channel {std::string(target), std::string(target)}};
    std::vector<Source> sources;
    for (Channel const& channel : channels) {
        sources.push_back({
            .name = channel.id,
            .read = [&session, channel](
                        std::string const& from, std::string const&) { return read_messages(session, channel, from); },
            .id_prefix = channel.id + ":",
            .is_gapless = true,
        });
    }
    return sources;
}

} // namespace vembra::connectors
