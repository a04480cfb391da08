#include "rules/privacy_rule.h"

#include "base/text.h"
#include "records/record.h"

namespace vembra::rules {

namespace {

struct Spelling {
    std::string_view text;
    PrivacyRuleKind kind;
};
constexpr Spelling SPELLINGS[] = {
    {"executable", PrivacyRuleKind::Executable},
    {"exe", PrivacyRuleKind::Executable},
    {"app", PrivacyRuleKind::Executable},
    {"titlekeyword", PrivacyRuleKind::TitleKeyword},
    {"title_keyword", PrivacyRuleKind::TitleKeyword},
    {"title", PrivacyRuleKind::TitleKeyword},
    {"keyword", PrivacyRuleKind::TitleKeyword},
    {"urldomain", PrivacyRuleKind::UrlDomain},
    {"url_domain", PrivacyRuleKind::UrlDomain},
    {"domain", PrivacyRuleKind::UrlDomain},
    {"url", PrivacyRuleKind::UrlDomain},
};

} // namespace

records::EnumTexts const& texts_of(PrivacyRuleKind)
{
    static records::EnumTexts const texts {.names = {"executable", "titleKeyword", "urlDomain"}};
    return texts;
}

std::string_view name_of(PrivacyRuleKind kind)
{
    return texts_of(kind).names[size_t(kind)];
}

std::optional<PrivacyRuleKind> privacy_rule_kind_named(std::string_view name)
{
    for (Spelling const& spelling : SPELLINGS) {
        if (text::equals_ignoring_ascii_case(text::trim(name), spelling.text))
            return spelling.kind;
    }
    return std::nullopt;
}

records::RecordTable const& PrivacyRule::record()
{
    using R = PrivacyRule;
    using records::field;
    static records::RecordTable const table("PrivacyRule", "privacy_rules",
        {
            field(&R::id, "id"),
            field(&R::kind, "rule_kind").as("kind"),
            field(&R::pattern, "pattern"),
            field(&R::is_builtin, "is_builtin").without_column(),
            field(&R::created_at_ms, "created_at_ms"),
        });
    return table;
}

} // namespace vembra::rules
