#include "vector/files.h"

#include <gtest/gtest.h>

using namespace vembra::vector;

TEST(VectorFiles, the_digest_of_an_embedded_text_is_not_that_of_the_plain_text)
{
    EXPECT_EQ(embedded_text_digest("").substr(0, 8), "efc6ff27");
    EXPECT_NE(embedded_text_digest("A"), embedded_text_digest("a"));
}
