#include "storage/program/privacy_rules.h"

#include "base/identifiers.h"
#include "base/path_text.h"
#include "platform/file_mark.h"
#include "rules/places.h"
#include "storage/databases/connection.h"
#include "storage/program/settings.h"

namespace vembra::storage {

using rules::PrivacyRule;

static constexpr std::string_view PLACE_OF_RULE = "privacy_rule_place:";

Result<std::vector<PrivacyRule>> list_privacy_rules(Storage& storage)
{
    return storage.read_system([](Connection& db) -> Result<std::vector<PrivacyRule>> {
        std::vector<PrivacyRule> rules;
        TRY(db.each(
            "SELECT id, rule_kind, pattern, created_at_ms, COALESCE(setting_value, '') FROM privacy_rules "
            "LEFT JOIN daemon_kv_settings ON setting_key = ?1 || id ORDER BY created_at_ms DESC",
            [&](Row const& row) {
                if (auto const kind = rules::privacy_rule_kind_named(row.text(1)))
                    rules.push_back({row.get<std::string>(0), *kind, row.get<std::string>(2), false, row.integer(3),
                        row.get<std::string>(4)});
            },
            PLACE_OF_RULE));
        return rules;
    });
}

Result<PrivacyRule> add_privacy_rule(
    Storage& storage, rules::PrivacyRuleKind kind, std::string_view pattern, int64_t now_ms)
{
    bool const is_place = kind == rules::PrivacyRuleKind::TitleKeyword && rules::is_place(pattern);
    std::string const mark = is_place ? platform::lasting_mark(path_of_text(pattern)) : "";
    return storage.write_system([&](Connection& db) -> Result<PrivacyRule> {
        TRY(db.run("INSERT INTO privacy_rules (id, rule_kind, pattern, created_at_ms) VALUES (?1, ?2, ?3, ?4) "
                   "ON CONFLICT(rule_kind, pattern) DO NOTHING",
            random_uuid(), rules::name_of(kind), pattern, now_ms));
        PrivacyRule rule {.kind = kind, .pattern = std::string(pattern)};
        TRY(db.each(
            "SELECT id, created_at_ms FROM privacy_rules WHERE rule_kind = ?1 AND pattern = ?2",
            [&](Row const& row) {
                rule.id = row.text(0);
                rule.created_at_ms = row.integer(1);
            },
            rules::name_of(kind), pattern));
        if (!mark.empty())
            TRY(set_setting(db, std::string(PLACE_OF_RULE) + rule.id, mark));
        return rule;
    });
}

Result<bool> remove_privacy_rule(Storage& storage, std::string_view id)
{
    return storage.write_system([&](Connection& db) -> Result<bool> {
        TRY(db.run("DELETE FROM daemon_kv_settings WHERE setting_key = ?1 || ?2", PLACE_OF_RULE, id));
        return TRY(db.run("DELETE FROM privacy_rules WHERE id = ?1", id)) > 0;
    });
}

} // namespace vembra::storage
