#include "rag/query/answer_constraints.h"
#include "rag/query/grounding_mode.h"

#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::rag;

TEST(GroundingMode, depends_on_whose_knowledge_is_asked_for)
{
    using enum GroundingMode;
    ScopeDirectives none;
    ScopeDirectives today;
    today.start_ms = 1;
    struct Case {
        char const* question;
        ScopeDirectives const& scope;
        GroundingMode strict;
        GroundingMode hybrid; // when reasoning is allowed
    };
    Case const cases[] = {
        {"What is a monad?", none, GeneralAssistant, HybridVaultReasoning},
        {"Compare my notes on X and Y", none, VaultGrounded, HybridVaultReasoning},
        {"what about it", today, VaultGrounded, VaultGrounded},
        {"Which document is about monads?", none, VaultGrounded, VaultGrounded},
        {"mystery novels", none, GeneralAssistant, HybridVaultReasoning},
        {"my vs code settings", none, VaultGrounded, VaultGrounded},
        {"my vs code settings vs defaults", none, VaultGrounded, HybridVaultReasoning},
    };
    for (Case const& one : cases) {
        EXPECT_EQ(decide_grounding_mode(one.question, one.scope, false), one.strict) << one.question;
        EXPECT_EQ(decide_grounding_mode(one.question, one.scope, true), one.hybrid) << one.question;
    }
}

TEST(AnswerConstraints, the_latest_wish_counts_and_exclusions_add_up)
{
    ConversationConstraints wishes;
    update_conversation_constraints("Summarise the launch without pricing, and don't mention Bob.", wishes);
    EXPECT_EQ(wishes.exclusions, (std::vector<std::string> {"Bob", "pricing"}));
    update_conversation_constraints("In one sentence for my manager, as a table, exclude PRICING", wishes);
    update_conversation_constraints("Give me 3 bullets, under 5 bullets at most", wishes);
    EXPECT_EQ(wishes,
        (ConversationConstraints {
            {"Bob", "pricing"}, "concise manager update", "at most 5 bullet points", AnswerFormat::BulletList}));
}
