#include "daemon/care/sync_rounds.h"

#include "auth/accounts.h"
#include "daemon/care/sync_provider.h"
#include "daemon/runtime/runtime_state.h"
#include "daemon/runtime/session_state.h"
#include "storage/vaults/archive_keys.h"
#include "support/answering_client.h"
#include "support/kept_events.h"
#include "support/stopped_clock.h"
#include "support/temporary_home.h"

#include <algorithm>
#include <gmock/gmock.h>

using namespace vembra;

TEST(SyncRounds, begin_by_the_schedule_of_a_vault_that_is_shared)
{
    test::TemporaryHome const home;
    test::StoppedClock clock;
    auto const daemon = daemon::DaemonRuntimeState::open({.database = home.path() / "data/vembra.db"}, clock).value();
    auto const last_round = [&] {
        daemon->sync_rounds().keep_schedule();
        daemon->sync_rounds().wait();
        return daemon->sync_rounds().engine().state({}).last_sync_time_ms;
    };
    daemon->sync_rounds().keep_schedule();
    clock.ms += HOUR_MS;
    EXPECT_FALSE(last_round()) << "nobody shares it";

    ASSERT_TRUE(storage::put_archive_key_under_passphrase(daemon->storage(), {}, "four ferries at the pier"));
    ASSERT_TRUE(daemon::sync::save_sync_configuration(
        *daemon, records::SyncProviderKind::LocalFileSystem, (home.path() / "shared").string()));
    EXPECT_FALSE(last_round());
    clock.ms += 15 * MINUTE_MS - 1;
    EXPECT_FALSE(last_round());
    clock.ms += 1;
    EXPECT_TRUE(last_round());
}

TEST(SyncRounds, a_cloud_drive_is_asked_as_the_account_that_is_signed_in)
{
    test::TemporaryHome const home;
    ::setenv("GOOGLE_CLIENT_ID", "desktop", true);
    ::setenv("GOOGLE_CLIENT_SECRET", "hush", true);
    int asked = 0;
    auto const client = std::make_shared<test::AnsweringClient>([&](net::HttpRequest const& request) {
        ++asked;
        if (request.url.ends_with("/token"))
            return net::HttpResponse {.status = 200, .body = R"({"access_token": "fresh"})"};
        bool const is_known = std::ranges::any_of(
            request.headers, [](net::HttpHeader const& header) { return header.value == "Bearer fresh"; });
        return net::HttpResponse {.status = is_known ? 200 : 401, .body = R"({"id": "1", "files": []})"};
    });
    auto const daemon = daemon::DaemonRuntimeState::open(
        {.database = home.path() / "data/vembra.db"}, system_clock(), {.client = client})
                            .value();
    ASSERT_TRUE(storage::put_archive_key_under_passphrase(daemon->storage(), {}, "four ferries at the pier"));
    ASSERT_TRUE(daemon::sync::save_sync_configuration(*daemon, records::SyncProviderKind::GoogleDrive, std::nullopt));
    test::KeptEvents nobody;
    auto const round = [&] { return daemon->sync_rounds().run_now(nobody); };
    EXPECT_EQ(round().error().code, ErrorCode::Locked) << "nobody is signed in";
    EXPECT_EQ(asked, 0);

    ASSERT_TRUE(auth::manager::save_auth_account(daemon->storage(),
        {.account_id = "google:1", .provider = records::AuthProvider::Google, .email = "ada@example.org"},
        auth::oidc::TokenResponse {.access_token = "expired", .refresh_token = "renews"}));
    auto const done = round();
    EXPECT_TRUE(done) << done.error().message;

    ASSERT_TRUE(daemon::sign_out(*daemon));
    asked = 0;
    EXPECT_EQ(round().error().code, ErrorCode::Locked);
    EXPECT_EQ(asked, 0);

    // Somebody else's drive doesn't get the memory before that is chosen.
    ASSERT_TRUE(auth::manager::save_auth_account(daemon->storage(),
        {.account_id = "google:2", .provider = records::AuthProvider::Google, .email = "bo@example.org"},
        auth::oidc::TokenResponse {.access_token = "fresh"}));
    EXPECT_THAT(round().error().message, testing::HasSubstr("the drive of another account"));
    EXPECT_EQ(asked, 0);
    ASSERT_TRUE(daemon::sync::save_sync_configuration(*daemon, records::SyncProviderKind::GoogleDrive, std::nullopt));
    EXPECT_TRUE(round());
    ::unsetenv("GOOGLE_CLIENT_ID");
    ::unsetenv("GOOGLE_CLIENT_SECRET");
}
