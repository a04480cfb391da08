#include "net/public_hosts.h"

#include "base/text.h"
#include "support/http_server.h"

#include <gmock/gmock.h>

using namespace vembra;
using namespace vembra::net;
using testing::HasSubstr;

TEST(PublicHosts, only_https_to_a_public_host_is_an_address_of_a_storage)
{
    for (std::string_view address : {" https://cloud.example.com/dav ", "https://8.8.8.8:8443/", "https://[2600::1]/x",
             "https://11.0.0.1/", "https://172.32.0.1/", "https://localhost.example.com/", "https://localstorage.com/"})
        EXPECT_TRUE(validate_remote_url(address)) << address;

    for (std::string_view address : {"", " ", "cloud.example.com", "http://cloud.example.com/", "file:///etc/passwd",
             "https://ann@cloud.example.com/", "https://ann:secret@cloud.example.com/", "https://127.0.0.1/",
             "https://10.1.2.3/", "https://169.254.169.254/", "https://172.16.0.1/", "https://100.64.0.1/",
             "https://0.0.0.0/", "https://255.255.255.255/", "https://[::1]/", "https://[::]/", "https://[fd00::1]/",
             "https://[fe80::1]/", "https://[::ffff:192.168.1.1]/", "https://[::10.0.0.1]/", "https://2130706433/",
             "https://0x7f.1/", "https://LocalHost./", "https://nas.local/", "https://a.internal/", "https://metadata/",
             "https://instance-data/"}) {
        auto const url = validate_remote_url(address);
        ASSERT_FALSE(url) << address;
        EXPECT_EQ(url.error().code, ErrorCode::Invalid);
        EXPECT_FALSE(text::contains(url.error().message, "secret"));
    }
}

TEST(PublicHosts, names_that_lead_into_a_private_network_are_refused)
{
    struct Inner : HttpClient {
        Result<HttpResponse> send(HttpRequest const& request, std::stop_token) override
        {
            requests.push_back(request);
            return HttpResponse {.status = 200};
        }
        std::vector<HttpRequest> requests;
    };
    auto const inner = std::make_shared<Inner>();
    std::vector<std::string> answer = {"93.184.216.34", "2606:2800:220:1::1"};
    auto const client = make_public_client(inner, [&](std::string const& host) -> Result<std::vector<std::string>> {
        EXPECT_EQ(host, "cloud.example.com");
        return answer;
    });
    HttpRequest const request {.url = "https://cloud.example.com/x"};
    ASSERT_TRUE(client->send(request));
    EXPECT_EQ(inner->requests.at(0).addresses, answer);

    answer.push_back("192.168.1.1");
    EXPECT_THAT(client->send(request).error().message, HasSubstr("resolving to restricted IP 192.168.1.1"));
    answer.clear();
    EXPECT_THAT(client->send(request).error().message, HasSubstr("no addresses"));
    EXPECT_FALSE(client->send({.url = "http://cloud.example.com/x"}));
    EXPECT_EQ(inner->requests.size(), 1);
}

TEST(PublicHosts, the_addresses_that_were_looked_at_are_those_that_are_asked)
{
    test::HttpServer server;
    server.set("/x", {.body = "here"});
    std::string const port = parse_url(server.url())->port;
    HttpRequest request {.url = "http://no-such-host.example:" + port + "/x"};
    request.addresses = {"127.0.0.1"};
    EXPECT_EQ(make_http_client()->send(request).value().body, "here");
}
