#include "rules/passphrase.h"

#include <gmock/gmock.h>

using namespace vembra;
using ::testing::HasSubstr;

TEST(Passphrase, says_what_it_lacks)
{
    struct {
        char const* passphrase;
        char const* lacks; // nothing when it will do
    } const cases[] = {
        {"Kaimauer-12", "at least 12 characters"},
        {"  Kaimauer-12  ", "at least 12 characters"},
        {"Fähre-Kai12", "at least 12 characters"}, // 12 bytes
        {"Kaimauer-123", nullptr},
        {"aB1aB1aB1aB1aB1aB1", "6 distinct"},
        {"ferry to pier4", "3 character classes"},
        {"fähre am kai 4", nullptr}, // "ä" counts as a sign
        {"straßenbahnäö12", nullptr},
        {"ferry pier four", "3 character classes"},
        {"ferry to pier four", nullptr},
        {"abcdefgabcdefgabcdefg", "3 character classes"},
    };
    for (auto const& [passphrase, lacks] : cases) {
        auto const checked = rules::check_passphrase(passphrase);
        EXPECT_EQ(checked.has_value(), !lacks) << passphrase;
        EXPECT_THAT(checked ? "" : checked.error().message, HasSubstr(lacks ? lacks : "")) << passphrase;
    }
}
