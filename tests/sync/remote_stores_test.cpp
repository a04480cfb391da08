#include "base/text.h"
#include "support/answering_client.h"
#include "support/redirected_client.h"
#include "support/stopped_clock.h"
#include "support/webdav_server.h"
#include "sync/stores/google_drive.h"
#include "sync/stores/one_drive.h"
#include "sync/stores/s3.h"
#include "sync/stores/webdav.h"

#include <fmt/format.h>
#include <fstream>
#include <gmock/gmock.h>
#include <map>

namespace vembra::sync {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

static constexpr std::string_view SEGMENT = "seg_018bcfe56800_0002_a1b2c3d4__b00000001_0a1b2c3d.vbz";
static constexpr std::string_view SNAPSHOT = "snap_018bcfe56800_0002_a1b2c3d4.vbz";

// What rounds rely on, whatever lies behind it.
static void keeps_files_of_two_computers(SyncProvider& store)
{
    ASSERT_TRUE(store.is_ready());
    auto const nobody = store.list_devices("org:acme");
    ASSERT_TRUE(nobody) << nobody.error().message;
    EXPECT_THAT(*nobody, IsEmpty());
    EXPECT_THAT(store.list_segments("org:acme", "dev_b").value(), IsEmpty());

    Bytes every_byte(1000);
    for (size_t i = 0; i < every_byte.size(); ++i)
        every_byte[i] = uint8_t(i * 7);
    for (std::string_view name : {SEGMENT, SNAPSHOT, std::string_view("archive_key.json")}) {
        auto const kept = store.upload_segment("org:acme", "dev_b", name, bytes_of("old"));
        ASSERT_TRUE(kept) << kept.error().message;
    }
    ASSERT_TRUE(store.upload_segment("org:acme", "dev_b", SEGMENT, every_byte));
    ASSERT_TRUE(store.upload_segment("org:acme", "dev_a", SEGMENT, bytes_of("of another")));

    EXPECT_THAT(store.list_devices("org:acme").value(), ElementsAre("dev_a", "dev_b"));
    EXPECT_THAT(store.list_devices("personal").value(), IsEmpty());
    auto const segments = store.list_segments("org:acme", "dev_b").value();
    ASSERT_EQ(segments.size(), 2);
    EXPECT_EQ(segments[0].file_name, SNAPSHOT);
    EXPECT_EQ(segments[1].file_name, SEGMENT);
    EXPECT_EQ(segments[1].size, every_byte.size());
    EXPECT_EQ(store.download_segment("org:acme", "dev_b", SEGMENT).value(), every_byte);
    EXPECT_EQ(text_of(store.download_segment("org:acme", "dev_b", "archive_key.json").value()), "old");
    EXPECT_EQ(store.download_segment("org:acme", "dev_c", SEGMENT).error().code, ErrorCode::NotFound);
    EXPECT_EQ(store.download_segment("org:acme", "dev_b", "../x").error().code, ErrorCode::Invalid);

    for (int time = 0; time < 2; ++time)
        EXPECT_TRUE(store.delete_segment("org:acme", "dev_b", SEGMENT));
    EXPECT_EQ(store.list_segments("org:acme", "dev_b").value().size(), 1);
}

TEST(WebDavStore, a_real_server_keeps_the_files)
{
    test::WebDavServer const server;
    if (server.url().empty())
        GTEST_SKIP() << "There is no Apache on this machine";
    auto const client = std::make_shared<test::RedirectedClient>(server.url());
    WebDavSyncProvider store({"https://cloud.example.com/", "ann", WipedText("secret")}, client);
    keeps_files_of_two_computers(store);
    EXPECT_TRUE(std::filesystem::exists(server.files() / "vembra/org_acme/devices/dev_a" / SEGMENT));

    WebDavSyncProvider stranger({"https://cloud.example.com", "ann", WipedText("wr0ng")}, client);
    auto const refused = stranger.list_devices("org:acme");
    EXPECT_EQ(refused.error().code, ErrorCode::Locked);
    EXPECT_THAT(refused.error().message, Not(HasSubstr("wr0ng")));
}

TEST(WebDavStore, listings_of_other_servers_are_read)
{
    std::string listing = R"(<?xml version="1.0"?><multistatus xmlns="DAV:">
        <response><href>https://cloud.example.com/a%20b/vembra/personal/devices/dev_a/</href></response>
        <response><href>/a%20b/vembra/personal/devices/dev_a/snap_018bcfe56800_0002_a1b2c3d4.vbz</href>
            <propstat><prop><getcontentlength>many</getcontentlength></prop></propstat></response></multistatus>)";
    auto const client = std::make_shared<test::AnsweringClient>(
        [&](net::HttpRequest const&) { return net::HttpResponse {.status = 207, .body = listing}; });
    WebDavSyncProvider store({" https://cloud.example.com/a b// ", "ann"}, client);
    auto const segments = store.list_segments("personal", "dev_a").value();
    ASSERT_EQ(segments.size(), 1);
    EXPECT_EQ(segments[0].file_name, SNAPSHOT);
    EXPECT_EQ(segments[0].size, 0);
    EXPECT_EQ(client->requests[0].url, "https://cloud.example.com/a%20b/vembra/personal/devices/dev_a/");

    // Half a listing would look as if the other files were gone, and a page for people as if nothing was there.
    listing.resize(listing.find("<response><href>/a"));
    EXPECT_FALSE(store.list_segments("personal", "dev_a"));
    listing = "<html><body>Welcome</body></html>";
    EXPECT_FALSE(store.list_segments("personal", "dev_a"));
}

static S3Site example_site()
{
    return {"https://s3.example.com", "vembra-test", "auto", "AKIAIOSFODNN7EXAMPLE",
        WipedText("wJalrXUtnFEMI/K7MDENG/bPxRfiCYEXAMPLEKEY")};
}

// Amazon's own examples of signed requests.
TEST(S3Store, requests_are_signed_as_amazon_wants_it)
{
    int64_t const at_ms = TimeZone::utc().ms({2013, 5, 24});
    for (auto const& [query, signature] :
        {std::pair("lifecycle=", "fea454ca298b7da1c68078a5d1bdbfbbe0d65c699e0f91ac7a200a0136783543"),
            std::pair("max-keys=2&prefix=J", "34b48302e7b5fa45bde8084f4b7868a86f0a534bc59db6670ed5711ef69dc6f7")}) {
        EXPECT_EQ(
            sign_s3_request(example_site(), "us-east-1", "GET", "examplebucket.s3.amazonaws.com", "/", query, "", at_ms)
                .authorization,
            std::string("AWS4-HMAC-SHA256 Credential=AKIAIOSFODNN7EXAMPLE/20130524/us-east-1/s3/aws4_request, "
                        "SignedHeaders=host;x-amz-content-sha256;x-amz-date, Signature=")
                + signature);
    }
}

TEST(S3Store, the_region_that_the_store_names_is_used_from_then_on)
{
    auto const client = std::make_shared<test::AnsweringClient>([](net::HttpRequest const& request) {
        if (test::header_of(request, "Authorization").find("/eu-north-1/") == std::string_view::npos)
            return net::HttpResponse {.status = 400,
                .body = "<Error><Code>AuthorizationHeaderMalformed</Code><Region>eu-north-1</Region></Error>"};
        return net::HttpResponse {.status = 200};
    });
    S3SyncProvider store(example_site(), client);
    EXPECT_TRUE(store.upload_segment("personal", "dev_a", SEGMENT, bytes_of("x")));
    EXPECT_TRUE(store.upload_segment("personal", "dev_a", SEGMENT, bytes_of("x")));
    EXPECT_EQ(client->requests.size(), 3);
}

TEST(S3Store, listings_of_several_pages_are_whole)
{
    auto const client = std::make_shared<test::AnsweringClient>([](net::HttpRequest const& request) {
        bool const is_second = text::contains(request.url, "continuation-token=a%2Fb%3D&delimiter=%2F&list-type=2");
        return net::HttpResponse {.status = 200,
            .body = is_second ? "<ListBucketResult><IsTruncated>false</IsTruncated><CommonPrefixes><Prefix>"
                                "vembra/org_acme/devices/dev_a/</Prefix></CommonPrefixes></ListBucketResult>"
                              : "<ListBucketResult><IsTruncated>true</IsTruncated><CommonPrefixes><Prefix>"
                                "vembra/org_acme/devices/dev_b/</Prefix></CommonPrefixes>"
                                "<NextContinuationToken>a/b=</NextContinuationToken></ListBucketResult>"};
    });
    S3SyncProvider store(example_site(), client);
    EXPECT_THAT(store.list_devices("org:acme").value(), ElementsAre("dev_a", "dev_b"));
    EXPECT_EQ(client->requests.size(), 2);

    client->answer = [](net::HttpRequest const&) { return net::HttpResponse {.status = 403}; };
    EXPECT_EQ(store.list_devices("org:acme").error().code, ErrorCode::Locked);
}

// As much of Google's interface as the program speaks, with its habit to keep files of one name side by side.
class Drive {
public:
    net::HttpResponse operator()(net::HttpRequest const& request)
    {
        if (test::header_of(request, "Authorization") != "Bearer t0ken")
            return {.status = 401, .body = std::string(test::header_of(request, "Authorization"))};
        std::string const path = net::parse_url(request.url)->path;
        std::string const id(text::file_name(path));
        if (request.method == "POST") {
            size_t const name = request.body.find("\"name\":\"") + 8;
            size_t const content = request.body.find("octet-stream\r\n\r\n") + 16;
            std::string const key = std::to_string(++m_last);
            m_files[key] = {request.body.substr(name, request.body.find('"', name) - name),
                request.body.substr(content, request.body.rfind("\r\n--", request.body.size() - 3) - content)};
            return {.status = 200, .body = "{\"id\":\"" + key + "\"}"};
        }
        if (id == "files") {
            std::string list;
            for (auto const& [key, file] : m_files)
                list +=
                    fmt::format(R"({}{{"id":"{}","name":"{}","size":"{}","createdTime":"2026-01-01T00:00:{:0>2}Z"}})",
                        list.empty() ? "" : ",", key, file.first, file.second.size(), key);
            return {.status = 200, .body = "{\"files\":[" + list + "],\"nextPageToken\":\" \"}"};
        }
        if (!m_files.contains(id))
            return {.status = 404};
        if (request.method == "DELETE")
            return {.status = m_files.erase(id) ? 204 : 404};
        return {.status = 200, .body = m_files[id].second};
    }

    size_t files() const { return m_files.size(); }

private:
    std::map<std::string, std::pair<std::string, std::string>> m_files;
    int m_last = 10;
};

TEST(GoogleDriveStore, files_are_replaced_although_google_keeps_both)
{
    Drive drive;
    auto const client = std::make_shared<test::AnsweringClient>([&](net::HttpRequest const& r) { return drive(r); });
    GoogleDriveSyncProvider store("https://drive.test", "t0ken", client);
    keeps_files_of_two_computers(store);
    EXPECT_EQ(drive.files(), 3);

    // Another computer replaces a file whose place is known here.
    GoogleDriveSyncProvider other("https://drive.test", "t0ken", client);
    ASSERT_TRUE(other.upload_segment("org:acme", "dev_b", "archive_key.json", bytes_of("new")));
    EXPECT_EQ(text_of(store.download_segment("org:acme", "dev_b", "archive_key.json").value()), "new");
    // A vault's name may hold what separates the names.
    ASSERT_TRUE(store.upload_segment("space:a__b", "dev_a", SEGMENT, bytes_of("x")));
    EXPECT_THAT(store.list_devices("space:a__b").value(), ElementsAre("dev_a"));

    store.set_access_token("0ld");
    auto const refused = store.list_devices("org:acme");
    EXPECT_EQ(refused.error().code, ErrorCode::Locked);
    EXPECT_THAT(refused.error().message, Not(HasSubstr("0ld")));
    size_t const asked = client->requests.size();
    store.set_access_token(" ");
    EXPECT_FALSE(store.is_ready());
    EXPECT_EQ(store.list_devices("org:acme").error().code, ErrorCode::Locked);
    EXPECT_EQ(client->requests.size(), asked);
}

TEST(OneDriveStore, nobody_but_microsoft_gets_the_token)
{
    std::string next = "https://graph.test/next";
    auto const client = std::make_shared<test::AnsweringClient>([&](net::HttpRequest const& request) {
        bool const has_token = test::header_of(request, "Authorization") == "Bearer t0ken";
        EXPECT_EQ(has_token, request.url.starts_with("https://graph.test/")) << request.url;
        if (request.url.ends_with(":/content"))
            return net::HttpResponse {.status = 302, .headers = {{"Location", "https://content.test/x"}}};
        if (request.url == "https://content.test/x")
            return net::HttpResponse {.status = 200, .body = "here"};
        if (request.url.ends_with("/next"))
            return net::HttpResponse {.status = 200, .body = R"({"value":[{"id":"2","name":"dev_a"}]})"};
        return net::HttpResponse {.status = 200,
            .body = R"({"value":[{"id":"1","name":"dev_b","size":5}],"@odata.nextLink":")" + next + "\"}"};
    });
    OneDriveSyncProvider store("https://graph.test", "t0ken", client);
    EXPECT_EQ(text_of(store.download_segment("org:acme", "dev_a", SEGMENT).value()), "here");
    EXPECT_EQ(client->requests[0].url,
        "https://graph.test/v1.0/me/drive/special/approot:/Vembra/org_acme/devices/dev_a/" + std::string(SEGMENT)
            + ":/content");
    EXPECT_THAT(store.list_devices("org:acme").value(), ElementsAre("dev_a", "dev_b"));
    next = "https://graph.test.example.com/next";
    EXPECT_THAT(store.list_devices("org:acme").value(), ElementsAre("dev_b"));

    client->answer = [](net::HttpRequest const&) { return net::HttpResponse {.status = 404}; };
    EXPECT_THAT(store.list_segments("org:acme", "dev_a").value(), IsEmpty());
    EXPECT_TRUE(store.delete_segment("org:acme", "dev_a", SEGMENT));
}

} // namespace vembra::sync
