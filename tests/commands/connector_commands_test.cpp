#include "commands/registry.h"
#include "connectors/credentials.h"
#include "daemon/capture/connected_services.h"
#include "daemon/runtime/runtime_state.h"
#include "net/http_client.h"
#include "records/record.h"
#include "storage/program/settings.h"
#include "storage/storage.h"
#include "storage/vaults/vault_profiles.h"
#include "support/http_server.h"
#include "support/in_parallel.h"
#include "support/kept_events.h"
#include "support/stopped_clock.h"
#include "support/temporary_home.h"

#include <fmt/format.h>
#include <fstream>
#include <future>
#include <gmock/gmock.h>
#include <nlohmann/json.hpp>

using namespace vembra;
using connectors::ConnectorKind;
using testing::AllOf;
using testing::HasSubstr;
using testing::Not;
using Json = nlohmann::json;

namespace {
// A program whose services are all one server on this machine.
struct ConnectorCommands : testing::Test {
    Json call(std::string_view command, Json const& arguments = Json::object())
    {
        auto const answered = commands::registry().call({*daemon, events}, command, arguments.dump());
        return answered ? Json::parse(*answered) : Json(answered.error().message);
    }
    Json connect(std::string const& kind, Json const& secret)
    {
        return call("configure_connector",
            {{"kind", kind}, {"secret", secret.is_string() ? secret.get<std::string>() : secret.dump()}});
    }
    Json sync(std::string const& kind) { return call("sync_connector", {{"kind", kind}}); }
    Json status(ConnectorKind kind) { return call("list_connectors_status")[size_t(kind)]; }
    // The text of all that a question leads to.
    std::string found_for(std::string const& question)
    {
        return call("hybrid_rag_search", {{"query", question}, {"vaultId", "personal"}, {"limit", 8}}).dump();
    }
    // An issue or a pull request of the code host.
    static Json entry(int number, std::string const& text, std::string const& changed)
    {
        return {{"number", number}, {"title", "Ferry times " + std::to_string(number)}, {"state", "open"},
            {"body", text}, {"html_url", "https://github.com/ann/notes/issues/" + std::to_string(number)},
            {"updated_at", changed}};
    }
    void connect_code_host()
    {
        connect("github", {{"accessToken", "ghp_secret"}, {"workspaceName", "ann/notes"}});
        service.set("/repos/ann/notes/pulls", {.body = "[]"});
        service.set("/repos/ann/notes/issues", {.body = "[]"});
    }

    std::shared_ptr<daemon::DaemonRuntimeState> start()
    {
        std::string const url = service.url();
        return daemon::DaemonRuntimeState::open({.database = home.path() / "data" / "vembra.db"}, clock,
            {.client = {},
                .endpoints = {.github = url,
                    .notion = url,
                    .linear = url,
                    .atlassian = url,
                    .slack = url,
                    .google = url,
                    .microsoft = url,
                    .account_portal = url}})
            .value();
    }

    test::TemporaryHome home;
    test::HttpServer service;
    test::KeptEvents events;
    test::StoppedClock clock {1'798'800'000'000}; // 1 January 2027, 10:40
    std::shared_ptr<daemon::DaemonRuntimeState> daemon = start();
};
} // namespace

TEST_F(ConnectorCommands, an_issue_of_a_code_host_answers_a_question)
{
    EXPECT_EQ(sync("github"), "Connector Github is not configured yet.");
    connect_code_host();
    EXPECT_EQ(status(ConnectorKind::Github)["detail"], "ann/notes");
    constexpr char QUESTION[] = "When does the evening ferry leave?";

    Json issue = entry(7, "The evening ferry leaves at 19:40.", "2027-01-01T10:00:00Z");
    issue["title"] = "No times in a private window"; // is no private window
    service.set("/repos/ann/notes/issues", {.body = Json {issue}.dump()});
    EXPECT_EQ(sync("github"), 1);
    EXPECT_THAT(found_for(QUESTION), HasSubstr("19:40"));
    EXPECT_EQ(sync("github"), 0);

    service.set("/repos/ann/notes/issues",
        {.body = Json {entry(7, "The evening ferry leaves at 20:15.", "2027-01-02T10:00:00Z")}.dump()});
    EXPECT_EQ(sync("github"), 1);
    EXPECT_THAT(found_for(QUESTION), AllOf(HasSubstr("20:15"), Not(HasSubstr("19:40"))));
    EXPECT_EQ(status(ConnectorKind::Github)["items"], 1);

    service.set("/repos/ann/notes/issues", {.body = "[]"});
    EXPECT_EQ(sync("github"), 1);
    EXPECT_THAT(found_for(QUESTION), Not(HasSubstr("20:15")));
}

TEST_F(ConnectorCommands, times_are_compared_whatever_their_zone_and_whoever_tells_nonsense)
{
    connect_code_host();
    auto const issues = [&](std::vector<Json> const& entries) {
        service.set("/repos/ann/notes/issues", {.body = Json(entries).dump()});
        return sync("github");
    };
    Json const first = entry(1, "One", "2027-01-01T09:00:00Z"), odd = entry(2, "Two", "zzzz");
    EXPECT_EQ(issues({odd, first}), 2);
    EXPECT_EQ(issues({entry(3, "Three", "2027-01-01T10:00:00Z"), odd, first}), 1);

    connect("jira", {{"accessToken", "t"}, {"cloudId", "c1"}});
    auto const tickets = [&](std::vector<std::pair<std::string, std::string>> const& changes) {
        Json answer = {{"issues", Json::array()}};
        for (auto const& [key, updated] : changes)
            answer["issues"].push_back({{"key", key}, {"fields", {{"summary", key}, {"updated", updated}}}});
        service.set("/ex/jira/c1/rest/api/3/search/jql", {.body = answer.dump()});
        return sync("jira");
    };
    EXPECT_EQ(tickets({{"OPS-1", "2027-01-01T18:00:00.000+0900"}}), 1);
    EXPECT_EQ(tickets({{"OPS-2", "2027-01-01T05:00:00.000-0500"}, {"OPS-1", "2027-01-01T04:00:00.000-0500"}}), 1);
}

TEST_F(ConnectorCommands, a_message_that_was_there_before_is_not_the_one_that_is_sent)
{
    connect("slack", "xoxb-1");
    Json const history = {{"ok", true},
        {"messages",
            {{{"ts", "1798799990.000100"}, {"text", "No, the book is gone."}},
                {{"ts", "1798700000.000100"}, {"text", "The notes are up."}}}}};
    service.set("/api/conversations.history", {.body = history.dump()});
    service.set("/api/chat.postMessage", {.status = 502});
    for (char const* const text : {"The notes are up.", "The book", "\U0001F44D"}) {
        Json const request = {{"kind", "slack_follow_up"}, {"vaultId", "personal"}, {"title", "x"}, {"content", text},
            {"channelId", "C1"}, {"confirmExecute", true}};
        EXPECT_THAT(call("execute_writeback", {{"req", request}}).dump(), HasSubstr("502")) << text;
    }
}

TEST_F(ConnectorCommands, what_the_user_erases_stays_away)
{
    connect_code_host();
    service.set("/repos/ann/notes/issues", {.body = Json {entry(7, "A secret party", "2027-01-01T10:00:00Z")}.dump()});
    ASSERT_EQ(sync("github"), 1);
    VaultId const organisation("org:acme"); // whose vault is open doesn't matter
    ASSERT_TRUE(storage::upsert_vault_profile(daemon->storage(), {.vault_id = organisation.text()}));
    daemon->switch_vault(organisation);
    EXPECT_EQ(call("preview_connector_items", {{"kind", "github"}})["documents"].size(), 1u);
    ASSERT_TRUE(call("forget_connector_items", {{"kind", "github"}}).is_array());
    daemon->switch_vault({});
    EXPECT_EQ(sync("github"), 1); // it is still connected
    ASSERT_TRUE(call("gdpr_purge_data", {{"projectName", "ann/notes"}}).is_object());
    EXPECT_EQ(sync("github"), 0);
    service.set("/repos/ann/notes/issues", {.body = Json {entry(8, "A party", "2027-01-02T10:00:00Z")}.dump()});
    EXPECT_EQ(sync("github"), 1);
    call("add_privacy_rule", {{"kind", "urlDomain"}, {"pattern", "github.com"}, {"purgeExisting", true}});
    EXPECT_EQ(sync("github"), 0);
    EXPECT_EQ(status(ConnectorKind::Github)["items"], 0);
}

TEST_F(ConnectorCommands, a_service_that_was_away_for_a_week_leaves_no_gap)
{
    connect_code_host();
    service.set("/repos/ann/notes/issues", {.body = Json {entry(1, "one", "2027-01-01T10:00:01Z")}.dump()});
    ASSERT_EQ(sync("github"), 1);

    service.set("/repos/ann/notes/issues", {.status = 503});
    EXPECT_EQ(sync("github"), "GitHub HTTP 503 Service Unavailable");
    EXPECT_THAT(status(ConnectorKind::Github)["problem"].get<std::string>(), HasSubstr("can't be reached"));

    // Forty issues since, on three pages, and the second page fails the first time.
    bool is_broken = true;
    service.answer_with("/repos/ann/notes/issues", [&](std::string const& request) -> test::HttpServer::Answer {
        int const page = request[request.find("&page=") + 6] - '0';
        if (page == 2 && std::exchange(is_broken, false))
            return {.status = 500};
        Json entries = Json::array();
        for (int number = 41 - 15 * (page - 1); number > 0 && entries.size() < 15; --number)
            entries.push_back(entry(number, "text", "2027-01-01T10:00:" + std::to_string(number + 10) + "Z"));
        return {.body = entries.dump()};
    });
    for (int number = 1; number <= 41; ++number)
        service.set(fmt::format("/repos/ann/notes/issues/{}", number), {.body = "{}"});
    EXPECT_EQ(sync("github"), "GitHub HTTP 500 Internal Server Error");
    EXPECT_EQ(sync("github"), 41 - 15);
    EXPECT_EQ(status(ConnectorKind::Github)["items"], 41);
}

// Where each answer has a few of many messages and the next one must be waited for, too.
TEST_F(ConnectorCommands, many_messages_come_with_a_pause_behind_each_page)
{
    connect("slack", "xoxb-1");
    service.set("/api/conversations.list", {.body = R"({"ok": true, "channels": [{"id": "C1", "name": "boats"}]})"});
    int count = 2, allowed = 1;
    service.answer_with("/api/conversations.history", [&](std::string const& request) -> test::HttpServer::Answer {
        if (allowed-- <= 0)
            return {.status = 429, .headers = "Retry-After: 30\r\n"};
        size_t const cursor = request.find("&cursor=");
        int const from = cursor == request.npos ? count : std::stoi(request.substr(cursor + 8));
        Json answer = {{"ok", true}, {"messages", Json::array()}, {"has_more", from > 3},
            {"response_metadata", {{"next_cursor", std::to_string(from - 3)}}}};
        for (int i = from; i > std::max(from - 3, 0); --i)
            answer["messages"].push_back(
                {{"ts", fmt::format("17987976{:02}.000100", i)}, {"text", fmt::format("No. {}", i)}});
        return {.body = answer.dump()};
    });
    EXPECT_EQ(sync("slack"), 2);
    count = 12;
    for (int kept : {5, 8, 11}) {
        allowed = 1;
        EXPECT_EQ(sync("slack"), 3);
        EXPECT_EQ(status(ConnectorKind::Slack)["items"], kept);
        count = 13; // one more comes meanwhile
    }
    allowed = 1;
    EXPECT_EQ(sync("slack"), 1);
    allowed = 2;
    EXPECT_EQ(sync("slack"), 1);
    EXPECT_EQ(status(ConnectorKind::Slack)["items"], 13);
}

TEST_F(ConnectorCommands, the_users_channels_are_found_among_many_others)
{
    connect("slack", "xoxb-1");
    service.answer_with("/api/conversations.list", [](std::string const& request) -> test::HttpServer::Answer {
        if (request.find("&cursor=p2") == request.npos)
            return {.body = R"({"ok": true, "channels": [{"id": "C1", "name": "all", "is_member": false}],
                "response_metadata": {"next_cursor": "p2"}})"};
        return {.body = R"({"ok": true, "channels": [{"id": "C2", "name": "boats", "is_member": true}]})"};
    });
    service.set("/api/conversations.history",
        {.body = R"({"ok": true, "messages": [{"ts": "1798797600.000100", "text": "The heron is back"}]})"});
    EXPECT_EQ(sync("slack"), 1);
    EXPECT_THAT(found_for("heron"), HasSubstr("#boats | Sender: member | Timestamp: 2027-01-01T10:00:00"));
}

TEST_F(ConnectorCommands, messages_read_as_they_are_shown_in_their_service)
{
    connect("slack", "xoxb-1");
    service.set("/api/conversations.list", {.body = R"({"ok": true, "channels": [{"id": "C1", "name": "boats"}]})"});
    Json const history = {{"ok", true},
        {"messages",
            {{{"ts", "1798799990.000100"},
                {"text",
                    "<!here> <@U7> put <https://b.org/a|the rope plan> of R&amp;D at <http://a.org|a.org>, "
                    "see <#C2|ropes> &lt;5"}}}}};
    service.set("/api/conversations.history", {.body = history.dump()});
    EXPECT_EQ(sync("slack"), 1);
    EXPECT_THAT(found_for("Where is the rope plan?"),
        HasSubstr("@here @U7 put the rope plan (https://b.org/a) of R&D at a.org, see #ropes <5"));
}

TEST_F(ConnectorCommands, whoever_signs_in_next_finds_all_that_is_theirs)
{
    auto const issue = [](int number, std::string const& changed) {
        return Json {{"identifier", fmt::format("A-{}", number)}, {"title", "Winch"}, {"updatedAt", changed}};
    };
    std::vector<Json> const anns {issue(1, "2027-01-01T10:00:00Z")};
    std::vector<Json> const bos {issue(2, "2026-12-01T10:00:00Z"), issue(3, "2026-11-01T10:00:00Z")};
    service.answer_with("/graphql", [&](std::string const& request) -> test::HttpServer::Answer {
        bool const is_ann = request.find("Bearer ann") != request.npos;
        return {.body = Json {{"data", {{"issues", {{"nodes", is_ann ? anns : bos}}}}}}.dump()};
    });
    connect("linear", "ann");
    EXPECT_EQ(sync("linear"), 1);
    connect("linear", "bo");
    EXPECT_EQ(sync("linear"), 2);

    // After everything was erased, only what changes comes again, and nothing names who the user worked with.
    connect_code_host();
    service.set("/repos/ann/notes/issues", {.body = Json {entry(7, "Ropes", "2027-01-01T10:39:00Z")}.dump()});
    EXPECT_EQ(sync("github"), 1);
    ASSERT_TRUE(call("crypto_shred_memory").is_object());
    auto const rows = daemon->storage().read(VaultId::personal(),
        [](storage::Connection& db) { return db.one<int64_t>("SELECT COUNT(*) FROM connector_sync_state"); });
    EXPECT_EQ(rows, 0);
    EXPECT_EQ(sync("github"), 0);
    service.set("/repos/ann/notes/issues", {.body = Json {entry(7, "Ropes", "2027-01-01T10:41:00Z")}.dump()});
    EXPECT_EQ(sync("github"), 1);
}

TEST_F(ConnectorCommands, nothing_comes_in_behind_the_erasure_of_everything)
{
    connect_code_host();
    std::promise<void> is_erased;
    service.answer_with("/repos/ann/notes/issues", [&](std::string const&) -> test::HttpServer::Answer {
        EXPECT_TRUE(call("crypto_shred_memory").is_object());
        is_erased.set_value();
        return {.body = Json {entry(7, "Ropes", "2027-01-01T10:39:00Z")}.dump()};
    });
    sync("github");
    is_erased.get_future().wait();
    EXPECT_EQ(status(ConnectorKind::Github)["items"], 0);
}

TEST_F(ConnectorCommands, an_answer_can_do_no_harm)
{
    connect("notion", "token-1");
    service.set("/v1/search", {.body = R"({"results": [{"id": "p", "url": "https://notion.so/p"}]})"});
    std::string const deep(300'000, '[');
    service.set("/v1/blocks/p/children",
        {.body = R"({"results": [{"type": "x", "x": )" + deep + std::string(deep.size(), ']') + "}]}"});
    EXPECT_EQ(sync("notion"), 1);
    // Each block has blocks below it, for ever.
    int asked = 0;
    for (char const* const id : {"p", "b"})
        service.answer_with(
            fmt::format("/v1/blocks/{}/children", id), [&](std::string const&) -> test::HttpServer::Answer {
                ++asked;
                return {.body = R"({"results": [{"id": "b", "type": "paragraph", "has_children": true},
                {"id": "b", "type": "paragraph", "has_children": true}], "has_more": true, "next_cursor": "n"})"};
            });
    sync("notion");
    EXPECT_LE(asked, 200);

    connect("slack", "token-2");
    service.set("/api/conversations.list", {.body = R"({"ok": false, "error": "no\n\u202etoken-2"})"});
    EXPECT_EQ(sync("slack"), "Slack API error: no …");
}

TEST_F(ConnectorCommands, a_repository_may_get_another_name_and_do_without_issues)
{
    connect_code_host();
    service.set("/repos/ann/notes/pulls", {.status = 301, .headers = "Location: /repositories/1/pulls\r\n"});
    service.set("/repositories/1/pulls", {.body = Json {entry(7, "Ropes", "2027-01-01T10:00:00Z")}.dump()});
    service.set("/repos/ann/notes/issues", {.status = 410});
    EXPECT_EQ(sync("github"), 1);
    EXPECT_EQ(status(ConnectorKind::Github)["problem"], nullptr);
    test::HttpServer elsewhere;
    service.set("/repos/ann/notes/pulls",
        {.status = 301, .headers = "Location: " + elsewhere.url("/repositories/1/pulls") + "\r\n"});
    EXPECT_EQ(sync("github"), "GitHub HTTP 301 Moved Permanently");
    EXPECT_EQ(elsewhere.requests(), 0); // nobody else gets the token
}

TEST_F(ConnectorCommands, a_refused_token_is_told_and_never_seen)
{
    connect_code_host();
    service.set("/repos/ann/notes/issues", {.status = 401, .body = "ghp_secret"});
    EXPECT_EQ(sync("github"), "GitHub HTTP 401 Unauthorized");
    EXPECT_THAT(status(ConnectorKind::Github)["problem"].get<std::string>(), HasSubstr("Connect it again"));
    int const asked = service.requests();
    clock.ms += DAY_MS;
    daemon::fetch_from_services(*daemon);
    EXPECT_EQ(service.requests(), asked); // or the account may be locked

    std::string const stored = storage::get_setting(daemon->storage(), "connector_secret_v1:Github").value().value();
    EXPECT_THAT(stored, testing::MatchesRegex("[0-9a-f]+"));
    EXPECT_THAT(stored, Not(HasSubstr(hex_encode(bytes_of("ghp_secret")))));
    EXPECT_THAT(call("list_connectors_status").dump(), Not(HasSubstr("ghp_secret")));
    EXPECT_EQ(call("disconnect_connector", {{"kind", "github"}})[2]["configured"], false);
}

TEST_F(ConnectorCommands, a_token_that_ends_is_renewed_once)
{
    std::atomic<int> renewals = 0;
    service.answer_with("/api/connectors/oauth/refresh", [&](std::string const& request) -> test::HttpServer::Answer {
        EXPECT_THAT(request, AllOf(HasSubstr("\"refreshToken\":\"first\""), Not(HasSubstr("Authorization"))));
        ++renewals;
        return {.body = R"({"accessToken": "new", "refreshToken": "second", "expiresIn": 3600})"};
    });
    int64_t const now = clock.ms / 1000;
    connect("notion", {{"accessToken", "old"}, {"refreshToken", "first"}, {"expiresAtUnix", now + 121}});
    EXPECT_EQ(daemon->connectors().load_fresh_credentials(ConnectorKind::Notion)->access_token, "old");
    connect("notion", {{"accessToken", "old"}, {"refreshToken", "first"}, {"expiresAtUnix", now + 119}});
    test::in_parallel(8, [&](size_t) {
        EXPECT_EQ(daemon->connectors().load_fresh_credentials(ConnectorKind::Notion)->access_token, "new");
    });
    EXPECT_EQ(renewals, 1);
}

// A service that answers one channel a minute, and 15 messages each time.
TEST_F(ConnectorCommands, a_chat_that_wants_pauses_is_read_channel_by_channel)
{
    connect("slack", "xoxb-1");
    service.set("/api/conversations.list",
        {.body = R"({"ok": true, "channels": [{"id": "C1", "name": "boats"}, {"id": "C2", "name": "birds"}]})"});
    int allowed = 1;
    auto messages = [](std::string const& text) {
        return Json {{"ok", true},
            {"messages",
                {{{"ts", "1798797600.000200"}, {"text", text}}, {{"ts", "1798797600.000100"}, {"text", "Hello"}}}}};
    };
    Json boats = messages("The heron boat is leaking");
    service.answer_with("/api/conversations.history", [&](std::string const& request) -> test::HttpServer::Answer {
        if (allowed-- <= 0)
            return {.status = 429, .headers = "Retry-After: 30\r\n"};
        return {
            .body =
                (request.find("channel=C1") == request.npos ? messages("A heron stood on the pier") : boats).dump()};
    });
    EXPECT_EQ(sync("slack"), 2);
    EXPECT_THAT(found_for("heron"), AllOf(HasSubstr("leaking"), Not(HasSubstr("pier"))));
    // It comes by itself, whatever may be noted of the desktop.
    call("set_content_capture_mode", {{"mode", "metadataOnly"}});
    allowed = 1;
    EXPECT_TRUE(daemon->connectors().due().empty());
    clock.ms += 31 * SECOND_MS;
    daemon::fetch_from_services(*daemon);
    EXPECT_THAT(found_for("heron"), AllOf(HasSubstr("leaking"), HasSubstr("pier")));

    // What is changed or deleted there changes and goes here.
    boats["messages"] = {{{"ts", "1798797600.000200"}, {"text", "The heron boat is dry"}}};
    boats["messages"].push_back({{"ts", "1798797600.000000"}, {"text", "Ahoy"}});
    allowed = 2;
    clock.ms += HOUR_MS;
    EXPECT_EQ(sync("slack"), 3);
    EXPECT_THAT(found_for("heron"), AllOf(HasSubstr("dry"), Not(HasSubstr("leaking"))));
    // What makes no sense erases nothing.
    boats["messages"] = {{{"ts", "0"}, {"text", "x"}}};
    allowed = 2;
    EXPECT_EQ(sync("slack"), 0);
    EXPECT_THAT(found_for("heron"), HasSubstr("dry"));
    allowed = 0;
    EXPECT_EQ(sync("slack"), "Slack history HTTP 429 Too Many Requests");
}

TEST_F(ConnectorCommands, each_service_is_read_in_its_own_way)
{
    connect("notion", "secret_1");
    service.set("/v1/search", {.body = R"({"results": [{"id": "p1", "url": "https://notion.so/p1",
        "last_edited_time": "2027-01-01T10:00:00.000Z", "properties": {"Name": {"type": "title",
        "title": [{"plain_text": "Kite "}, {"plain_text": "plans"}]}}}]})"});
    service.set("/v1/blocks/p1/children", {.body = R"({"results": [
        {"id": "b1", "type": "heading_2", "heading_2": {"rich_text": [{"plain_text": "Plan"}]}},
        {"id": "b2", "type": "to_do", "to_do": {"checked": true, "rich_text": [{"plain_text": "Buy kite silk"}]},
         "has_children": true}, {"id": "b3", "type": "paragraph", "paragraph": {"rich_text": []}},
        {"id": "b4", "type": "divider", "divider": {}}, {"id": "b6", "type": "table_row", "table_row":
         {"cells": [[{"plain_text": "silk"}], [{"plain_text": "7 euros"}]]}}]})"});
    service.set("/v1/blocks/b2/children", {.body = R"({"results": [{"id": "b5", "type": "bulleted_list_item",
        "bulleted_list_item": {"rich_text": [{"plain_text": "the red one"}]}}]})"});
    EXPECT_EQ(sync("notion"), 1);
    EXPECT_THAT(found_for("kite silk"),
        AllOf(HasSubstr("Kite plans"), HasSubstr("[x] Buy"), HasSubstr("- the red one"), HasSubstr("silk | 7 euros")));

    connect("linear", "lin_api_1");
    service.answer_with("/graphql", [&](std::string const& request) -> test::HttpServer::Answer {
        EXPECT_THAT(request, HasSubstr("\r\nAuthorization: lin_api_1\r\n"));
        return {.body = R"({"data": {"issues": {"nodes": [{"identifier": "ENG-1", "title": "Mend the winch",
            "description": "It squeaks", "url": "https://linear.app/ENG-1", "updatedAt": "2027", "state": {"name": "Todo"}}]}}})"};
    });
    EXPECT_EQ(sync("linear"), 1);
    EXPECT_THAT(found_for("winch"), HasSubstr("squeaks"));

    connect(
        "jira", {{"accessToken", "ann@example.org:key"}, {"cloudId", "c1"}, {"workspaceUrl", "https://ann.example/"}});
    service.answer_with(
        "/ex/jira/c1/rest/api/3/search/jql", [&](std::string const& request) -> test::HttpServer::Answer {
            EXPECT_THAT(request, HasSubstr("\r\nAuthorization: Basic YW5uQGV4YW1wbGUub3JnOmtleQ==\r\n"));
            EXPECT_THAT(request, HasSubstr("jql=project%20%3D%20%22OPS%22%20ORDER%20BY%20updated%20DESC&"));
            return {
                .body =
                    R"({"issues": [{"key": "OPS-1", "fields": {"summary": "Lamp room", "updated": "2027", "description":
            {"type": "doc", "content": [{"type": "paragraph", "content": [
                {"type": "mention", "attrs": {"text": "@Ann"}}, {"type": "hardBreak"}, {"type": "text", "text": "The lantern flickers since "},
                {"type": "date", "attrs": {"timestamp": "1798761600000"}}]}]}}}]})"};
        });
    EXPECT_EQ(call("sync_connector", {{"kind", "jira"}, {"targetOverride", "O\"P\\S"}}), 1);
    EXPECT_THAT(found_for("lantern"),
        AllOf(
            HasSubstr("https://ann.example/browse/OPS-1"), HasSubstr("@Ann\\nThe lantern flickers since 2027-01-01")));
}

TEST_F(ConnectorCommands, meetings_of_both_calendars_stand_in_the_day)
{
    connect("google_calendar", "g");
    connect("outlook_calendar", "o");
    auto const at = [&](int minutes) { // as both services write it
        CivilTime const time = civil_from_utc_ms(clock.ms + minutes * MINUTE_MS);
        char text[32];
        std::snprintf(
            text, sizeof text, "%04d-%02d-%02dT%02d:%02d:00", time.year, time.month, time.day, time.hour, time.minute);
        return std::string(text);
    };
    service.set("/calendar/v3/calendars/primary/events",
        {.body = Json {{"items",
                           {{{"id", "1"}, {"summary", "Boat\n\u202e talk"}, {"hangoutLink", "file:///bin/sh"},
                                {"start", {{"dateTime", at(2) + "Z"}}}, {"end", {{"dateTime", at(30) + "Z"}}},
                                {"attendees", {{{"displayName", "Bo"}}, {{"email", "cy@example.org"}}}}},
                               {{"id", "2"}, {"summary", "Holiday"}, {"start", {{"date", "2027-01-01"}}}}}}}
                     .dump()});
    service.set("/v1.0/me/calendarView",
        {.body = Json {{"value",
                           {{{"id", "3"}, {"subject", "Lamp talk"}, {"start", {{"dateTime", at(5) + ".0000000"}}}},
                               {{"id", "5"}, {"subject", "Called off"}, {"isCancelled", true},
                                   {"start", {{"dateTime", at(5)}}}},
                               {{"id", "4"}, {"subject", "Free"}, {"isAllDay", true},
                                   {"start", {{"dateTime", "2027-01-01T00:00:00"}}}}}}}
                     .dump()});
    EXPECT_EQ(sync("google_calendar"), 1);
    EXPECT_EQ(sync("outlook_calendar"), 1);
    Json const meetings = call("get_day", {{"timeMs", clock.ms.load()}})["meetings"];
    ASSERT_EQ(meetings.size(), 2u);
    EXPECT_EQ(meetings[0]["meetingUrl"], nullptr); // strangers send invitations, too
    EXPECT_EQ(meetings[0]["attendees"], Json({"Bo", "cy@example.org"}));
    EXPECT_EQ(meetings[1]["endMs"].get<int64_t>() - meetings[1]["startMs"].get<int64_t>(), 30 * MINUTE_MS);
    EXPECT_EQ(call("get_morning_brief")["upcomingMeeting"]["title"], "Boat talk");

    // One guest is forbidden and forgotten, and stays away.
    auto const rule = call("add_privacy_rule",
        {{"kind", "titleKeyword"}, {"pattern", "cy@example.org"}, {"purgeExisting", true}})["customRules"][0]["id"];
    EXPECT_EQ(call("get_day", {{"timeMs", clock.ms.load()}})["meetings"].size(), 1u);
    EXPECT_EQ(sync("google_calendar"), 0);
    EXPECT_EQ(call("get_day", {{"timeMs", clock.ms.load()}})["meetings"].size(), 1u);
    call("remove_privacy_rule", {{"ruleId", rule}});
    EXPECT_EQ(sync("google_calendar"), 1);

    clock.ms += 40 * MINUTE_MS; // what is over stays in the day, what was cancelled goes
    service.set("/calendar/v3/calendars/primary/events", {.body = R"({"items": []})"});
    EXPECT_EQ(sync("google_calendar"), 0);
    EXPECT_EQ(call("get_day", {{"timeMs", clock.ms.load()}})["meetings"].size(), 2u);
    Json const put_off = {{"id", "1"}, {"summary", "Boat talk"}, {"start", {{"dateTime", at(60) + "Z"}}}};
    service.set("/calendar/v3/calendars/primary/events", {.body = Json {{"items", {put_off}}}.dump()});
    EXPECT_EQ(sync("google_calendar"), 1);
    service.set("/calendar/v3/calendars/primary/events", {.body = R"({"error": {"code": 500}})"});
    EXPECT_EQ(sync("google_calendar"), "Calendar JSON: the answer has no events");
    EXPECT_EQ(call("get_day", {{"timeMs", clock.ms.load()}})["meetings"].size(), 2u);
    call("forget_connector_items", {{"kind", "google_calendar"}});
    EXPECT_EQ(call("get_day", {{"timeMs", clock.ms.load()}})["meetings"].size(), 1u);
}

TEST_F(ConnectorCommands, notes_are_the_files_that_they_are)
{
    std::filesystem::path const folder = home.path() / "notes";
    std::filesystem::create_directories(folder / ".obsidian");
    std::ofstream(folder / ".obsidian/hidden.md") << "A hidden puffin";
    std::ofstream(folder / "Birds.md") << "# Birds\n\nThe puffin nests in May.\n";
    std::ofstream(home.path() / "outside.md") << "An outside puffin";
    std::filesystem::create_symlink(home.path() / "outside.md", folder / "link.md");
    EXPECT_EQ(call("sync_connector", {{"kind", "obsidian"}}), "Connector Obsidian is not configured yet.");
    connect("obsidian", folder.string());
    call("ingest_document_path", {{"filePath", (folder / "Birds.md").string()}});
    EXPECT_EQ(sync("obsidian"), 0); // it is there already
    EXPECT_EQ(status(ConnectorKind::Obsidian)["items"], 1);
    EXPECT_THAT(found_for("puffin"), AllOf(HasSubstr("May"), Not(HasSubstr("hidden")), Not(HasSubstr("outside"))));

    std::ofstream(folder / "Birds.md") << "# Birds\n\nThe puffin nests in June.\n";
    EXPECT_EQ(sync("obsidian"), 1);
    EXPECT_THAT(found_for("puffin"), AllOf(HasSubstr("June"), Not(HasSubstr("May"))));

    // Its time tells nothing of a folder's new name, or of a drive that is away for a while.
    std::filesystem::create_directory(folder / "Sea");
    std::ofstream(folder / "Sea/Gulls.md") << "# Gulls\n\nA gull took the sandwich.\n";
    EXPECT_EQ(sync("obsidian"), 1);
    std::filesystem::rename(folder / "Sea", folder / "Coast");
    EXPECT_EQ(sync("obsidian"), 0);
    EXPECT_THAT(found_for("sandwich"), HasSubstr("Coast/Gulls.md"));
    std::filesystem::rename(folder, home.path() / "away");
    std::filesystem::create_directory(folder);
    EXPECT_THAT(sync("obsidian").get<std::string>(), HasSubstr("Obsidian vault folder is empty: "));
    std::filesystem::remove(folder);
    std::filesystem::rename(home.path() / "away", folder);
    EXPECT_EQ(sync("obsidian"), 0);
    EXPECT_THAT(found_for("sandwich"), HasSubstr("took"));
    std::filesystem::remove_all(folder / "Coast");
    EXPECT_EQ(sync("obsidian"), 1);
    std::filesystem::remove(folder / "Birds.md");
    EXPECT_EQ(sync("obsidian"), 1);
    EXPECT_THAT(found_for("puffin"), Not(HasSubstr("June")));
    std::filesystem::remove_all(folder);
    EXPECT_THAT(sync("obsidian").get<std::string>(), HasSubstr("Obsidian vault folder does not exist: "));
}

TEST_F(ConnectorCommands, old_notes_come_in_with_their_folder_and_what_was_erased_stays_away)
{
    std::filesystem::path const folder = home.path() / "notes", old = home.path() / "Old";
    std::filesystem::create_directories(folder);
    std::filesystem::create_directory(old);
    std::ofstream(old / "Storks.md") << "# Storks\n\nThe stork left in autumn.\n";
    std::ofstream(folder / "Terns.md") << "# Terns\n\nA tern dives.\n";
    connect("obsidian", folder.string());
    EXPECT_EQ(sync("obsidian"), 1);
    std::filesystem::rename(old, folder / "Old");
    EXPECT_EQ(sync("obsidian"), 1);
    EXPECT_THAT(found_for("stork"), HasSubstr("autumn"));
    std::ofstream(folder / "Old/Owls.md") << "# Owls\n\nAn owl by day.\n";
    EXPECT_EQ(sync("obsidian"), 1);

    // The erasure has the time of this clock, and files that of the disk's.
    clock.ms = system_clock().now_ms() + 1;
    while (system_clock().now_ms() <= clock.ms + 20)
        std::this_thread::yield();
    ASSERT_TRUE(call("crypto_shred_memory").is_object());
    EXPECT_EQ(sync("obsidian"), 0);
    std::ofstream(folder / "Old/Gulls.md") << "# Gulls\n\nA gull took the sandwich.\n";
    EXPECT_EQ(sync("obsidian"), 1);
    EXPECT_THAT(found_for("stork owl gull"), AllOf(HasSubstr("sandwich"), Not(HasSubstr("autumn"))));
    std::filesystem::rename(folder / "Old", folder / "Older");
    EXPECT_EQ(sync("obsidian"), 0);
}

TEST_F(ConnectorCommands, a_sign_in_in_the_browser_connects_once)
{
    connectors::SignIns& sign_ins = daemon->sign_ins();
    std::string const address = sign_ins.begin(daemon->connectors(), " GCal ").value();
    EXPECT_THAT(address,
        AllOf(HasSubstr("/api/connectors/oauth/authorize?provider=google_calendar&state=conn.google_calendar."),
            HasSubstr("&redirect_uri=vembra%3A%2F%2Fauth%2Fcallback")));
    size_t const at = address.find("state=") + 6;
    std::string const state = address.substr(at, address.find('&', at) - at);
    service.answer_with("/api/connectors/oauth/exchange", [&](std::string const& request) -> test::HttpServer::Answer {
        EXPECT_THAT(request, AllOf(HasSubstr("\"code\":\"c1\""), HasSubstr("\"codeVerifier\":\"")));
        return {.body = R"({"accessToken": "t", "expiresIn": 3600, "workspaceName": "Ann"})"};
    });
    EXPECT_EQ(sign_ins.finish(daemon->connectors(), {state, "c1", {}}).value(), ConnectorKind::GoogleCalendar);
    EXPECT_EQ(status(ConnectorKind::GoogleCalendar)["detail"], "Ann");
    constexpr char USED[] = "Connector OAuth state was missing, expired, or already used.";
    EXPECT_EQ(sign_ins.finish(daemon->connectors(), {state, "c1", {}}).error().message, USED);

    std::vector<std::string> states;
    for (int i = 0; i < 17; ++i) {
        clock.ms += 1;
        std::string const begun = sign_ins.begin(daemon->connectors(), "slack").value();
        states.push_back(begun.substr(begun.find("conn."), begun.find("&code_ch") - begun.find("conn.")));
    }
    EXPECT_EQ(sign_ins.finish(daemon->connectors(), {states[0], "c", {}}).error().message, USED);
    EXPECT_EQ(sign_ins.finish(daemon->connectors(), {states[1], {}, "access_denied"}).error().message,
        "Connector authorization rejected: access_denied");
    clock.ms += 10 * MINUTE_MS;
    EXPECT_EQ(sign_ins.finish(daemon->connectors(), {states[2], "c", {}}).error().message, USED);
}

TEST_F(ConnectorCommands, what_goes_out_was_shown_and_is_written_once)
{
    connect("github", {{"accessToken", "t"}, {"workspaceName", "ann/notes"}});
    Json request = {{"kind", "draft_pr"}, {"vaultId", "personal"}, {"title", "Winch"},
        {"content", "Grease it. password: hunter2hunter2 ann@harbour.org"}, {"citations", {"a", "b"}}};
    int const before = service.requests();
    Json const draft = call("execute_writeback", {{"req", request}});
    EXPECT_EQ(service.requests(), before);
    EXPECT_THAT(draft["formattedMarkdown"].get<std::string>(),
        AllOf(HasSubstr("Grease it."), Not(HasSubstr("hunter2")), Not(HasSubstr("ann@"))));
    EXPECT_TRUE(draft["formattedMarkdown"].get<std::string>().ends_with("\n\nSources:\n- a\n- b"));

    // The issue is made, and the answer gets lost.
    std::vector<Json> made;
    bool loses_answer = true;
    service.set("/repos/ann/notes/pulls", {.body = "[]"});
    service.answer_with("/repos/ann/notes/issues", [&](std::string const& asked) -> test::HttpServer::Answer {
        if (asked.starts_with("GET"))
            return {.body = Json(made).dump()};
        Json issue = Json::parse(asked.substr(asked.find("\r\n\r\n")));
        EXPECT_EQ(issue["body"], draft["formattedMarkdown"]);
        EXPECT_EQ(issue["title"], draft["title"]);
        issue.update({{"number", 1}, {"html_url", "https://github.com/ann/notes/issues/1"},
            {"updated_at", "2027-01-01T10:40:00Z"}});
        made.push_back(issue);
        if (std::exchange(loses_answer, false))
            return {.status = 502};
        return {.status = 201, .body = issue.dump()};
    });
    request["confirmExecute"] = true;
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(call("execute_writeback", {{"req", request}})["targetUri"], "https://github.com/ann/notes/issues/1");
    EXPECT_EQ(made.size(), 1u);
    daemon.reset(); // as if it had ended before anybody was told
    daemon = start();
    EXPECT_EQ(call("execute_writeback", {{"req", request}})["message"], "It is in GitHub already.");
    EXPECT_EQ(made.size(), 1u);

    // Nobody knows what became of it.
    service.answer_with("/repos/ann/notes/issues", [&](std::string const& asked) -> test::HttpServer::Answer {
        return {.body = asked.starts_with("GET") ? Json(made).dump() : "{}"};
    });
    request["title"] = "Rope";
    EXPECT_THAT(call("execute_writeback", {{"req", request}}).get<std::string>(),
        HasSubstr("didn't say whether it was created"));

    // Nobody is called and no link hides where it leads: the words arrive as they were shown.
    connect("slack", "xoxb-1");
    service.answer_with("/api/chat.postMessage", [&](std::string const& asked) -> test::HttpServer::Answer {
        EXPECT_THAT(asked, HasSubstr("&lt;!channel&gt; a &amp; b"));
        return {.body = R"({"ok": true, "ts": "1.2"})"};
    });
    Json const message = {{"kind", "slack_follow_up"}, {"vaultId", "personal"}, {"content", "<!channel> a & b"},
        {"channelId", "C1"}, {"confirmExecute", true}};
    EXPECT_EQ(call("execute_writeback", {{"req", message}})["formattedMarkdown"], "<!channel> a & b");

    connect("jira", {{"accessToken", "t"}, {"cloudId", "c1"}, {"workspaceUrl", "https://ann.example"}});
    service.answer_with("/ex/jira/c1/rest/api/3/issue", [&](std::string const& asked) -> test::HttpServer::Answer {
        Json const issue = Json::parse(asked.substr(asked.find("\r\n\r\n")));
        EXPECT_EQ(issue["fields"]["description"]["content"][1]["content"][0]["text"], "It squeaks.");
        EXPECT_EQ(issue["fields"]["description"]["content"][2]["content"][0]["text"], "Grease it.");
        return {.body = R"({"key": "OPS-7"})"};
    });
    Json const ticket = {{"kind", "jira_issue"}, {"vaultId", "personal"}, {"content", "It squeaks.\n\nGrease it."},
        {"teamOrProject", "OPS"}, {"confirmExecute", true}};
    EXPECT_EQ(call("execute_writeback", {{"req", ticket}})["targetUri"], "https://ann.example/browse/OPS-7");

    // A mail leaves, too.
    request["kind"] = "email_follow_up";
    EXPECT_THAT(call("execute_writeback", {{"req", request}})["targetUri"].get<std::string>(),
        AllOf(testing::StartsWith("mailto:"), Not(HasSubstr("harbour.org"))));

    // A note is the user's own, and never takes another one's place.
    request.update({{"kind", "save_obsidian"}, {"title", "a/b:c"}, {"targetPath", home.path().string()}});
    Json const note = call("execute_writeback", {{"req", request}});
    EXPECT_THAT(note["targetUri"].get<std::string>(), testing::EndsWith("/Vembra/a-b-c.md"));
    EXPECT_THAT(
        note["formattedMarkdown"].get<std::string>(), AllOf(HasSubstr("ann@harbour.org"), Not(HasSubstr("hunter2"))));
    EXPECT_THAT(call("execute_writeback", {{"req", request}})["targetUri"].get<std::string>(),
        testing::EndsWith("/Vembra/a-b-c 2.md"));
}
