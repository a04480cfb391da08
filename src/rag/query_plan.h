#pragma once

#include "base/text.h"
#include "rag/query/task_classifier.h"

#include <algorithm>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace vembra::rag {

// One of the questions that a compound question asks.
struct SubQuery {
    std::string text;
    std::optional<std::string> facet; // the aspect under which two things are compared

    bool operator==(SubQuery const&) const = default;
};

class QueryPlan {
public:
    // Empty questions and repetitions are left out.
    void add(std::string_view text, std::optional<std::string> facet = {})
    {
        text = text::trim(text);
        bool const known = std::any_of(m_queries.begin(), m_queries.end(),
            [&](SubQuery const& query) { return text::equals_ignoring_ascii_case(query.text, text); });
        if (!text.empty() && !known)
            m_queries.push_back({std::string(text), std::move(facet)});
    }
    size_t size() const { return m_queries.size(); }
    bool empty() const { return m_queries.empty(); }
    std::vector<SubQuery> const& queries() const { return m_queries; }

private:
    std::vector<SubQuery> m_queries;
};

// Splits a comparison, an enumeration or several questions in one into two to four questions; a simple question has no
// plan. `question` comes without its directives.
QueryPlan plan_sub_queries(std::string_view question, TaskArchetype);

} // namespace vembra::rag
