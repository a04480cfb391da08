#include "daemon/reports/adaptive_card.h"

#include "records/record.h"
#include "resolver/display_title.h"

#include <nlohmann/json.hpp>

namespace vembra::daemon {

using nlohmann::json;

using nlohmann::ordered_json;

template <typename Json> static std::string indented(Json const& value)
{
    return value.dump(2, ' ', false, Json::error_handler_t::replace);
}

struct AdaptiveCard::Body {
    ordered_json elements = ordered_json::array();
};

AdaptiveCard::AdaptiveCard(std::string_view title, std::string_view subtitle)
    : m_body(std::make_unique<Body>())
{
    m_body->elements.push_back({{"type", "TextBlock"}, {"size", "Medium"}, {"weight", "Bolder"}, {"text", title}});
    m_body->elements.push_back({{"type", "TextBlock"}, {"spacing", "None"}, {"isSubtle", true}, {"text", subtitle}});
}
AdaptiveCard::~AdaptiveCard() = default;

void AdaptiveCard::add(std::string_view heading, Facts const& facts, Accent accent)
{
    ordered_json block {{"type", "TextBlock"}, {"weight", "Bolder"}, {"text", heading}};
    if (accent == Accent::Yes)
        block["color"] = "Accent";
    ordered_json list = ordered_json::array();
    for (auto const& [title, value] : facts)
        list.push_back({{"title", title}, {"value", value}});
    m_body->elements.push_back(std::move(block));
    m_body->elements.push_back({{"type", "FactSet"}, {"facts", std::move(list)}});
}

std::string AdaptiveCard::text(Keys keys) const
{
    ordered_json const card {{"type", "AdaptiveCard"},
        {"$schema", "http://adaptivecards.io/schemas/adaptive-card.json"}, {"version", "1.4"},
        {"body", m_body->elements}};
    return keys == Keys::Sorted ? indented(json(card)) : indented(card);
}

std::string standup_json(StandupReport const& report, std::vector<records::ActivitySession> const& today)
{
    json document {
        {"date", report.date},
        {"totalFocusSeconds", report.total_focus_seconds},
        {"projectSummaries", json::parse(records::serialize(report.project_summaries))},
        {"markdownContent", report.markdown_content},
        {"slackContent", report.slack_content},
        {"teamsContent", report.teams_content},
        {"linearContent", report.linear_content},
        {"temporalLookbackMode", report.temporal_lookback_mode},
    };
    for (records::ActivitySession const& session : today) {
        document["todayInProgress"].push_back({
            {"windowTitle", resolver::window_parser::strip_title_markers(session.window_title)},
            {"appName", session.app_name},
            {"projectName", session.project_name ? json(*session.project_name) : json()},
            {"durationSeconds", session.duration_seconds},
        });
    }
    return indented(document);
}

} // namespace vembra::daemon
