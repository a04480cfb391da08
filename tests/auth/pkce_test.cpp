#include "auth/pkce.h"

#include "crypto/hash.h"

#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::auth::pkce;

TEST(Pkce, the_challenge_belongs_to_the_verifier_and_nothing_comes_twice)
{
    // The example that the standard prints.
    EXPECT_EQ(base64url_encode(crypto::sha256(bytes_of("dBjftJeZ4CVP-mB92K27uhbUJU1p1r_wW1gFWFOEjXk"))),
        "E9Melhoa2OwvFrEMTJguCHaoeK1t8URWbuGJSstw-cM");
    for (auto const& [plain, encoded] : {std::pair("", ""), {"a", "YQ"}, {"ab", "YWI"}, {"abc", "YWJj"}})
        EXPECT_EQ(base64url_encode(bytes_of(plain)), encoded);

    PkcePair const first = generate_pkce_pair();
    PkcePair const second = generate_pkce_pair();
    EXPECT_EQ(first.code_challenge, base64url_encode(crypto::sha256(bytes_of(first.code_verifier))));
    EXPECT_EQ(first.code_challenge_method, "S256");
    EXPECT_EQ(first.code_verifier.size(), 43);
    EXPECT_EQ(first.state.size(), 22);
    EXPECT_NE(first.code_verifier, second.code_verifier);
    EXPECT_NE(first.state, second.state);
}
