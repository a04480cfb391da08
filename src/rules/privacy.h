#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// Which windows and pages must never be recorded.
namespace vembra::rules {

enum class PrivacyRuleKind : uint8_t { Executable, TitleKeyword, UrlDomain };

struct PublishedPrivacyRule {
    std::string pattern;
    PrivacyRuleKind kind = PrivacyRuleKind::Executable;
    std::string place_mark = {}; // by which a folder is known that has another name by now

    bool operator==(PublishedPrivacyRule const&) const = default;
};

// The user's own rules, for all threads that look at windows. Each change of them gets a number of its own, so that
// decisions made before it can be made again.
void publish_privacy_rules(std::vector<PublishedPrivacyRule>);
uint64_t published_privacy_rules_generation();
bool has_published_privacy_rules();

// Programs by their whole names, titles by words and their beginnings, however they are written, sites with
// all below them. Among the rules for titles are also those of rules/places.h.
bool matches_custom_privacy_rule(std::span<PublishedPrivacyRule const>, std::string_view executable,
    std::string_view title, std::optional<std::string_view> url = std::nullopt);

// The lists that always hold: what keeps or asks for passwords, and private browsing.
bool is_sensitive_window(std::string_view executable, std::string_view title);
bool is_sensitive_url(std::string_view url);

// These lists and the published rules.
bool is_privacy_blocked_window(std::string_view executable, std::string_view title);
bool is_url_blocked(std::string_view url);

// What was left out since the last call, by the rule that did it: how often, where a long stay counts once. What the
// lists left out stands under no pattern.
struct LeftOut {
    PublishedPrivacyRule rule;
    uint64_t times = 0;
};
std::vector<LeftOut> take_left_out();

// What has a name of its own goes by that, whatever the window says that shows it, and a file also by where it lies; a
// folder, which ends with a slash, only by where it lies. Only the user's rules count: a file or an issue about private
// browsing is none.
bool matches_custom_privacy_rule(std::span<PublishedPrivacyRule const>, std::filesystem::path const& file);
bool is_file_blocked(std::filesystem::path const&);
bool is_name_blocked(std::string_view name);
// A file that a title names, and the folder that a file manager's title does, if it is kept out by where it lies. Many
// programs show no more of it than its name.
std::optional<std::filesystem::path> blocked_file_named(std::string_view title);
std::optional<std::filesystem::path> blocked_folder_named(std::string_view title);

// Where doctors keep their patients' records.
bool is_ehr_portal(std::string_view executable, std::string_view title, std::string_view url);

bool is_own_window(std::string_view executable, std::string_view title);
// A window or page of this program, as far as old sessions tell.
bool is_self_activity(std::string_view executable, std::string_view title, std::optional<std::string_view> url);

} // namespace vembra::rules
