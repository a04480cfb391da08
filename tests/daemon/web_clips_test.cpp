#include "connectors/connectors.h"
#include "daemon/capture/web_clips.h"
#include "daemon/runtime/runtime_state.h"
#include "net/http_client.h"
#include "platform/loopback_port.h"
#include "platform/open_file.h"
#include "storage/documents/documents.h"
#include "storage/program/privacy_rules.h"
#include "support/in_parallel.h"
#include "support/loopback_client.h"
#include "support/temporary_home.h"

#include <arpa/inet.h>
#include <fmt/format.h>
#include <gmock/gmock.h>
#include <netinet/in.h>
#include <nlohmann/json.hpp>
#include <sys/fsuid.h>
#include <sys/socket.h>
#include <unistd.h>

using namespace vembra;
using Json = nlohmann::json;

namespace {
struct WebClips : testing::Test {
    Json clip(std::string const& body, std::vector<net::HttpHeader> headers = {}, std::string const& method = "POST")
    {
        if (std::ranges::none_of(headers, [](auto const& header) { return header.name == "Authorization"; }))
            headers.push_back({"Authorization", "Bearer " + token});
        auto const response = client->send({.url = fmt::format("http://127.0.0.1:{}/v1/clip", receiver->port()),
            .method = method,
            .headers = headers,
            .body = body});
        if (!response)
            return response.error().message;
        Json answer = response->body.empty() ? Json::object() : Json::parse(response->body, nullptr, false);
        answer["status"] = response->status;
        answer["origin"] = response->header("Access-Control-Allow-Origin");
        return answer;
    }
    static std::string page(std::string const& url, std::string const& text)
    {
        return Json {{"canonicalUrl", url}, {"title", "Ferries on bank holidays"}, {"extractedText", text}}.dump();
    }

    test::TemporaryHome home;
    std::shared_ptr<daemon::DaemonRuntimeState> daemon =
        daemon::DaemonRuntimeState::open({.database = home.path() / "data" / "vembra.db"}).value();
    std::string const token = daemon->connectors().pair_clipper().value();
    std::unique_ptr<daemon::ClipReceiver> receiver = std::make_unique<daemon::ClipReceiver>(*daemon, 0);
    std::shared_ptr<net::HttpClient> client = net::make_http_client();
};
} // namespace

TEST_F(WebClips, come_from_the_paired_extension_only)
{
    std::string const good = page("https://example.org/ferries", "Ask ann@harbour.org.\u200b password: hunter2hunter2");
    Json const kept = clip(good, {{"Origin", "chrome-extension://abc"}});
    EXPECT_EQ(kept["status"], 200);
    EXPECT_EQ(kept["origin"], "chrome-extension://abc");
    EXPECT_EQ(kept["chunks"], 1);
    EXPECT_EQ(clip(good)["artifactId"], kept["artifactId"]);
    auto const stored =
        storage::load_artifact_chunks_v2(daemon->storage(), kept["artifactId"].get<std::string>()).value();
    ASSERT_EQ(stored.size(), 1u);
    EXPECT_TRUE(stored[0].raw_text.starts_with("Ask ann@harbour.org. "));
    EXPECT_THAT(stored[0].raw_text, testing::Not(testing::HasSubstr("hunter2")));

    struct {
        int status;
        std::string body;
        std::vector<net::HttpHeader> headers = {};
        std::string method = "POST";
    } const refused[] = {
        {401, good, {{"Authorization", "Bearer " + token.substr(0, 63)}}},
        {403, good, {{"Host", "evil.example"}}},
        {403, good, {{"Origin", "https://evil.example"}}},
        {403, good, {{"Origin", "null"}}},
        {403, good, {{"Origin", "chrome-extension://"}}},
        {405, "", {}, "GET"},
        {400, "{}"},
        {400, "nonsense"},
        {400, page("https://example.org", " \u200b\ue000 ")},
        {413, page("https://example.org", std::string(262'144, 'a'))},
        {413, page("https://example.org", std::string(3'000'000, 'a'))},
        {403, page("file:///etc/passwd", "root")},
        {403, page("example.org", "no scheme")},
        {403, page("https://www.paypal.com/activity", "money")},
    };
    for (auto const& [status, body, headers, method] : refused)
        EXPECT_EQ(clip(body, headers, method)["status"], status) << body.substr(0, 80);
    EXPECT_EQ(clip("", {{"Origin", "moz-extension://x"}, {"Authorization", ""}}, "OPTIONS")["status"], 204);

    storage::add_privacy_rule(daemon->storage(), rules::PrivacyRuleKind::UrlDomain, "example.org", 1).value();
    ASSERT_TRUE(daemon->privacy_gate().load_rules());
    EXPECT_EQ(clip(good)["error"], "Blocked by user custom privacy rules");
    daemon->connectors().pair_clipper().value();
    EXPECT_EQ(clip(good)["status"], 401);
    // Nobody reads what a stranger sends, who could keep others waiting with it.
    test::LoopbackClient stranger(receiver->port());
    stranger.send("POST /v1/clip HTTP/1.1\r\nHost: localhost\r\nContent-Length: 9\r\n\r\n");
    EXPECT_THAT(stranger.read("\r\n\r\n"), testing::StartsWith("HTTP/1.1 401 "));
}

TEST_F(WebClips, are_named_without_what_controls_a_terminal)
{
    Json const page = {{"canonicalUrl", "https://example.org/\u001b[2Jfer\nries"},
        {"title", "Fer\u0007ries\nat \u001bnight"}, {"extractedText", "The last one leaves at nine."}};
    Json const kept = clip(page.dump());
    EXPECT_EQ(kept["status"], 200);
    auto const stored = storage::list_document_artifacts(daemon->storage(), VaultId::personal(), 1).value();
    ASSERT_EQ(stored.size(), 1u);
    EXPECT_EQ(stored[0].file_path_or_url, "https://example.org/[2Jferries");
    EXPECT_EQ(stored[0].title, "Ferries at night");
}

TEST_F(WebClips, wait_until_another_program_lets_go_of_the_port)
{
    auto const problem = [&] { return daemon->connectors().statuses(VaultId::personal()).back().problem; };
    uint16_t const port = receiver->port();
    daemon::ClipReceiver const second(*daemon, port, std::chrono::milliseconds(5));
    EXPECT_EQ(second.port(), 0);
    EXPECT_THAT(problem().value_or(""), testing::HasSubstr(std::to_string(port)));
    receiver.reset();
    while (second.port() == 0)
        std::this_thread::yield();
    EXPECT_EQ(problem(), std::nullopt);
}

TEST_F(WebClips, whoever_hands_them_over_learns_that_another_user_gets_them)
{
    if (::getuid() != 0)
        return; // nobody else can listen for another user
    ::setfsuid(4001); // of this thread
    platform::OpenFile const socket(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    ::setfsuid(0);
    uint16_t const port = platform::free_loopback_port().value();
    sockaddr_in address {.sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(INADDR_LOOPBACK)}};
    ASSERT_EQ(::bind(socket.get(), reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
    ASSERT_EQ(::listen(socket.get(), 1), 0);
    daemon::ClipReceiver const mine(*daemon, port);
    EXPECT_THAT(daemon->connectors().statuses(VaultId::personal()).back().problem.value_or(""),
        testing::HasSubstr("What you hand over now goes to them"));
}

TEST_F(WebClips, two_hundred_at_once_leave_the_program_well)
{
    std::atomic<int> kept = 0;
    test::in_parallel(200, [&](size_t i) {
        std::string const good =
            page(fmt::format("https://example.org/{}", i), fmt::format("Page {} tells of boats.", i));
        if (i % 4 == 0) {
            kept += clip(good)["status"] == 200;
        } else if (i % 4 == 1) { // breaks off in the middle
            test::LoopbackClient(receiver->port())
                .send(fmt::format(
                    "POST /v1/clip HTTP/1.1\r\nHost: localhost\r\nContent-Length: {}\r\n\r\n{{", good.size()));
        } else if (i % 4 == 2) {
            test::LoopbackClient(receiver->port()).send("\x16\x03\x01 no HTTP at all\r\n\r\n");
        } else {
            clip(std::string(100'000, '['));
        }
    });
    EXPECT_EQ(kept, 50);
    EXPECT_EQ(storage::list_document_artifacts(daemon->storage(), VaultId::personal(), 500)->size(), 50u);
}
