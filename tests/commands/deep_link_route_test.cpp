#include "commands/deep_link_route.h"

#include <gtest/gtest.h>

namespace vembra::commands {
using namespace links;

struct LinkCase {
    std::string link;
    DeepLinkRoute route;
};

TEST(DeepLinkRoute, leads_where_the_link_says)
{
    AuthCallback const callback {
        .code = "a b", .state = "conn.2", .error = {}, .error_description = {}, .provider = {}};
    LinkCase const cases[] = {
        {"vembra://auth/verify?token=t", AuthVerify()},
        {"vembra:/auth/verify?token=t", AuthVerify()},
        {"vembra:auth/verify", Unknown {"", "auth/verify"}},
        {"vembra://verify", AuthVerify()},
        {"vembra://auth/callback?code=x&STATE=1&desktop_state=conn.2&code=+a+b+&code=&error=", callback},
        {"vembra://vault/import-byok?bundle=&bundle=%20k%2B1%20", VaultImportByok {"k+1"}},
        {"vembra://vault/import-byok", Unknown {"vault", "/import-byok"}},
        {"vembra://vault/import-byok?bundle=" + std::string(32'768, 'k'), VaultImportByok {std::string(32'768, 'k')}},
        {"vembra://vault/import-byok?bundle=" + std::string(32'769, 'k'), Unknown {"vault", "/import-byok"}},
        {"vembra://vault/org:team1/meetings/m1", VaultMeeting {"org:team1", "m1"}},
        {"vembra://vault/personal/Decisions/d%C3%A91", VaultDecision {"personal", "dé1"}},
        {"vembra://meetings/m1", VaultMeeting {"personal", "m1"}},
        {" VEMBRA://Tab/Graph ", Tab {"knowledge"}},
        {"vembra://tab/docs#top", Tab {"documents"}},
        {"vembra://tab/unknown", Unknown {"tab", "/unknown"}},
        {"vembra://compliance", Tab {"compliance"}},
        {"vembra://project/%20Pressed%20Gardens", Project {"Pressed Gardens"}},
        {"vembra://documents/", Documents()},
        {"vembra://workstream", Workstream()},
        {"vembra://decisions", Decisions()},
    };
    for (auto const& [link, expected] : cases) {
        auto const found = route_deep_link(link);
        ASSERT_TRUE(found) << link;
        EXPECT_TRUE(*found == expected) << link;
    }
}

TEST(DeepLinkRoute, errors_keep_what_the_link_carries_to_themselves)
{
    EXPECT_EQ(route_deep_link("file:///C:/notes.txt?key=secret").error().message,
        "Unsupported URI scheme 'file': file:///C:/notes.txt");
    EXPECT_EQ(route_deep_link("notes?key=secret").error().message,
        "Invalid vembra:// URI 'notes': relative URL without a base");
}

} // namespace vembra::commands
