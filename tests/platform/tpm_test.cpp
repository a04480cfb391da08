#include "platform/tpm.h"

#include "support/software_tpm.h"

#include <gtest/gtest.h>

using namespace vembra;

TEST(Tpm, opens_only_what_it_has_wrapped_itself)
{
    test::SoftwareTpm const one, other;
    auto const tpm = one.tpm(), stranger = other.tpm();
    if (!tpm || !stranger)
        GTEST_SKIP() << "there is no swtpm";
    SecretBytes const key = SecretBytes::random(32);
    for (int i = 0; i < 5; ++i) { // it has room for three keys
        Bytes const wrapped = tpm->wrap(key.view()).value();
        EXPECT_EQ(tpm->unwrap(wrapped).value(), key);
        EXPECT_EQ(stranger->unwrap(wrapped).error().code, ErrorCode::Unreadable);
    }
    EXPECT_EQ(tpm->public_key().value(), tpm->public_key().value());
    EXPECT_NE(tpm->public_key().value(), stranger->public_key().value());
    EXPECT_EQ(tpm->unwrap(bytes_of("nonsense")).error().code, ErrorCode::Unreadable);
}
