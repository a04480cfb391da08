#pragma once

#include "rules/privacy.h"

#include <optional>
#include <string>
#include <string_view>

namespace vembra::records {
class RecordTable;
struct EnumTexts;
} // namespace vembra::records

namespace vembra::rules {

records::EnumTexts const& texts_of(PrivacyRuleKind);
std::string_view name_of(PrivacyRuleKind); // "titleKeyword"
std::optional<PrivacyRuleKind> privacy_rule_kind_named(std::string_view); // in any spelling that was ever stored

// What the user has forbidden to record, as it is stored.
struct PrivacyRule {
    std::string id;
    PrivacyRuleKind kind = PrivacyRuleKind::Executable;
    std::string pattern;
    bool is_builtin = false;
    int64_t created_at_ms = 0;
    std::string place_mark = {}; // platform::lasting_mark() of a folder when it was forbidden; told to nobody

    static records::RecordTable const& record();
    bool operator==(PrivacyRule const&) const = default;
};

} // namespace vembra::rules
