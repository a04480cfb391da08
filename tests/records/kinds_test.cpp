#include "records/app_category.h"
#include "records/auth_provider.h"
#include "records/chat.h"
#include "records/embedding_target_kind.h"

#include <gtest/gtest.h>

using namespace vembra::records;

TEST(Kinds, stored_names_read_back_and_everyday_words_are_understood)
{
    for (int i = 0; i <= int(AppCategory::General); ++i)
        EXPECT_EQ(parse_app_category(name_of(AppCategory(i))), AppCategory(i));
    for (int i = 0; i <= int(EmbeddingTargetKind::Meeting); ++i)
        EXPECT_EQ(parse_embedding_target_kind(name_of(EmbeddingTargetKind(i))), EmbeddingTargetKind(i));

    EXPECT_EQ(parse_app_category(" Engineering\u00a0"), AppCategory::Coding);
    EXPECT_EQ(parse_app_category("UI/UX"), AppCategory::Design);
    for (char const* other : {"Other", "", "coding!", "\u00c9MAIL"})
        EXPECT_EQ(parse_app_category(other), AppCategory::General) << other;

    EXPECT_EQ(parse_auth_provider(" Okta_SAML"), AuthProvider::Saml);
    EXPECT_EQ(parse_auth_provider("github"), AuthProvider::EmailMagicLink);
    EXPECT_EQ(parse_model_tier(" BYOK_Cloud "), ModelTier::ByokCloud);
    EXPECT_EQ(parse_model_tier("extractive"), ModelTier::OfflineExtractive);

    EXPECT_EQ(parse_embedding_target_kind(" focus_block "), EmbeddingTargetKind::FocusBlock);
    for (char const* other : {"FocusBlock", "DOCUMENTCHUNK", "DECISION"})
        EXPECT_EQ(parse_embedding_target_kind(other), EmbeddingTargetKind::Session) << other;
}
