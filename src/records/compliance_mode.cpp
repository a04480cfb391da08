#include "records/compliance_mode.h"

#include "base/text.h"
#include "records/record.h"

namespace vembra {

namespace {

struct Word {
    std::string_view text;
    ComplianceMode mode;
};
constexpr Word WORDS[] = {
    {"standard", ComplianceMode::Standard},
    {"hipaaStrict", ComplianceMode::HipaaStrict},
    {"gdprStrict", ComplianceMode::GdprStrict},
    {"soc2Audit", ComplianceMode::Soc2Audit},
    {"hipaa_strict", ComplianceMode::HipaaStrict},
    {"hipaa", ComplianceMode::HipaaStrict},
    {"gdpr_strict", ComplianceMode::GdprStrict},
    {"gdpr", ComplianceMode::GdprStrict},
    {"soc2_audit", ComplianceMode::Soc2Audit},
    {"soc2", ComplianceMode::Soc2Audit},
};

} // namespace

std::string_view name_of(ComplianceMode mode)
{
    return WORDS[size_t(mode)].text;
}

ComplianceMode parse_compliance_mode(std::string_view text)
{
    for (Word const& word : WORDS) {
        if (text::equals_ignoring_ascii_case(text::trim(text), word.text))
            return word.mode;
    }
    return ComplianceMode::Standard;
}

bool keeps_personal_data_strictly(ComplianceMode mode)
{
    return mode == ComplianceMode::HipaaStrict || mode == ComplianceMode::GdprStrict;
}

records::EnumTexts const& texts_of(ComplianceMode)
{
    static records::EnumTexts const texts {
        .names = {"standard", "hipaaStrict", "gdprStrict", "soc2Audit"},
        .from_column = [](std::string_view text) { return int(parse_compliance_mode(text)); },
    };
    return texts;
}

} // namespace vembra
