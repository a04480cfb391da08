#pragma once

#include "ingestor/extraction.h"
#include "rules/personal_data.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace vembra::ingestor {

// Passages are searched and embedded together with where they come from and what they are about:
//
//     [Document: Plan | Project: vembra | Section: Money > Costs | Page: 3 | Source: /docs/plan.pdf]
//     ...the passage...
//     [Identifiers: words inside its compound names]
//     [Purpose: what it is about]
//
// One object serves all passages of a document.
class ContextualText {
public:
    ContextualText(std::string_view title, std::optional<std::string> const& project, std::string_view source,
        rules::PersonalData = rules::PersonalData::Stays);

    // `passage` is what is left of the section's text without what must not be kept.
    std::string of_passage(std::string_view passage, ExtractedSection const&) const;

private:
    std::string cleaned(std::string_view value) const;
    bool reads_as_code(std::string_view passage) const;

    rules::PersonalData m_personal_data;
    std::string m_title; // without secrets, blanks kept
    std::string m_start; // "[Document: … | Project: …"
    std::string m_end; // " | Source: …]\n"
    std::optional<std::string_view> m_language;
    bool m_is_code;
};

} // namespace vembra::ingestor
