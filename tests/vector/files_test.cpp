#include "vector/files.h"

#include <gtest/gtest.h>

using namespace vembra::vector;

TEST(VectorFiles, names_become_file_names_that_stay_apart)
{
    EXPECT_EQ(file_safe_component("personal"), "personal");
    EXPECT_EQ(file_safe_component("org:abc"), "org_abc_52ecc62e");
    EXPECT_EQ(file_safe_component(""), "default_af1349b9");
    EXPECT_EQ(file_safe_component(std::string(48, 'a')), std::string(48, 'a'));
    std::string const cut = file_safe_component(std::string(49, 'a'));
    EXPECT_EQ(cut.substr(0, 49), std::string(48, 'a') + "_");
    EXPECT_EQ(cut.size(), 57u);
    EXPECT_EQ(file_safe_component("\u00e9" + std::string(3, 'b')).substr(0, 5), "_bbb_");
}

TEST(VectorFiles, the_digest_of_an_embedded_text_is_not_that_of_the_plain_text)
{
    EXPECT_EQ(embedded_text_digest("").substr(0, 8), "efc6ff27");
    EXPECT_NE(embedded_text_digest("A"), embedded_text_digest("a"));
}
