#include "meetings/note.h"

#include <gmock/gmock.h>
#include <unicode/locid.h>

using namespace vembra;
using namespace vembra::meetings;
using testing::ElementsAre;

static constexpr int64_t FRIDAY = 1'798'797'600'000; // 1 January 2027, 10:00 UTC

TEST(MeetingNote, tells_as_decided_and_promised_what_somebody_has_decided_and_promised)
{
    Conversation conversation {.title = "Roof", .notes = {{"TODO: read the report", {}}}};
    for (std::string_view const text : {
             "We agreed not to paint it.",
             "We haven't decided about the budget. It will rain.",
             "Have we agreed on the price?",
             "Our relationship with the tiler is good.",
             "Bob will buy rope tomorrow.",
             "We will send the offer.",
             "Ann, you will call the museum.",
             "The report will be ready on Monday.",
         })
        conversation.utterances.push_back({.speaker_label = "Greta", .text = std::string(text)});
    Outcome const outcome = outcome_by_words(conversation, FRIDAY, TimeZone::utc());
    ASSERT_EQ(outcome.decisions.size(), 1u);
    EXPECT_EQ(outcome.decisions[0].text, "We agreed not to paint it.");
    std::vector<std::string> owners;
    for (ActionItem const& item : outcome.action_items)
        owners.push_back(item.text.substr(0, 6) + ": " + item.owner.value_or("?"));
    EXPECT_THAT(owners, ElementsAre("TODO: : ?", "Bob wi: Bob", "We wil: Greta", "Ann, y: ?", "The re: Greta"));
}

TEST(MeetingNote, knows_the_days_of_this_machines_language)
{
    icu::Locale const before = icu::Locale::getDefault();
    UErrorCode status = U_ZERO_ERROR;
    icu::Locale::setDefault(icu::Locale::getGermany(), status);
    std::pair<std::string_view, std::optional<int64_t>> const cases[] = {
        {"Seil kaufen", std::nullopt},
        {"Seil kaufen bis Mittwoch", 5},
        {"heute Seil kaufen", 0},
        {"nächste Woche Seil kaufen", 7},
        {"Seil kaufen bis 12. Januar", 11},
        {"buy rope by January 3", 2},
        {"buy rope by 3 January", 2},
        {"buy rope on Thursday", 6},
        {"buy the rope of 30 December", std::nullopt},
        {"buy 12 ropes", std::nullopt},
    };
    for (auto const& [text, days] : cases) {
        Conversation const conversation {.notes = {{"[ ] " + std::string(text), {}}}};
        Outcome const outcome = outcome_by_words(conversation, FRIDAY, TimeZone::utc());
        ASSERT_EQ(outcome.action_items.size(), 1u);
        auto const due = outcome.action_items[0].due_at_ms;
        EXPECT_EQ(due ? std::optional((*due - FRIDAY) / DAY_MS) : std::nullopt, days) << text;
    }
    icu::Locale::setDefault(before, status);
}
