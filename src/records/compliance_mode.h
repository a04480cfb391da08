#pragma once

#include <cstdint>
#include <string_view>

namespace vembra::records {
struct EnumTexts;
}

namespace vembra {

// The regime that a vault or a team space is kept under.
enum class ComplianceMode : uint8_t { Standard, HipaaStrict, GdprStrict, Soc2Audit };
std::string_view name_of(ComplianceMode); // "hipaaStrict"
bool keeps_personal_data_strictly(ComplianceMode); // names, dates and places are taken out too
ComplianceMode parse_compliance_mode(std::string_view); // Standard for every unknown text
records::EnumTexts const& texts_of(ComplianceMode);

} // namespace vembra
