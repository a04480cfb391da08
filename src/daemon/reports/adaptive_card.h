#pragma once

#include "daemon/reports/reports.h"
#include "records/activity.h"

#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

// The forms of reports that other programs read.
namespace vembra::daemon {

// Sections of facts, as Microsoft Teams shows them.
class AdaptiveCard {
public:
    using Facts = std::vector<std::pair<std::string, std::string>>; // title and value
    enum class Accent { No, Yes };

    AdaptiveCard(std::string_view title, std::string_view subtitle);
    ~AdaptiveCard();
    void add(std::string_view heading, Facts const&, Accent = Accent::No);
    enum class Keys { AsGiven, Sorted };
    std::string text(Keys) const;

private:
    struct Body;
    std::unique_ptr<Body> m_body;
};

std::string standup_json(StandupReport const&, std::vector<records::ActivitySession> const& today);

} // namespace vembra::daemon
