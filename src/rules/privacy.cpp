#include "rules/privacy.h"

#include "base/lists.h"
#include "base/lru_cache.h"
#include "base/text.h"
#include "base/time.h"
#include "base/words.h"
#include "platform/processes.h"
#include "rules/places.h"
#include "rules/program_names.h"
#include "rules/visible_words.h"
#include "rules/web_address.h"
#include "rules/window_text.h"

#include <algorithm>
#include <atomic>
#include <fmt/format.h>
#include <map>
#include <memory>
#include <mutex>

namespace vembra::rules {

namespace {
constexpr std::string_view SENSITIVE_PROGRAMS[] = {"1password", "bitwarden", "keepass", "keepass2", "keepassxc",
    "lastpass", "dashlane", "protonpass", "nordpass", "enpass", "roboform", "authy", "authy desktop",
    "yubico-authenticator", "winauth", "veracrypt", "credentialuibroker", "consent"};

constexpr std::string_view SENSITIVE_TITLES[] = {"incognito", "inprivate", "private browsing", "private window",
    "tor browser", "mullvad browser", "1password", "bitwarden", "keepass", "keepassxc", "lastpass vault", "proton pass",
    "nordpass"};

constexpr std::string_view SENSITIVE_ADDRESSES[] = {"chrome://settings/passwords", "chrome://password-manager",
    "edge://wallet/passwords", "edge://settings/passwords", "brave://password-manager", "opera://settings/passwords",
    "vivaldi://settings/privacy", "about:logins", "chrome-extension://", "edge-extension://", "moz-extension://",
    "vault.bitwarden.com", "vault.bitwarden.eu", "my.1password.com", "my.1password.eu", "my.1password.ca",
    "lastpass.com/vault", "app.dashlane.com", "pass.proton.me", "app.nordpass.com"};

constexpr std::string_view PATIENT_RECORDS[] = {"epic.com", "mychart", "cerner.com", "powerchart", "athenahealth.com",
    "athenanet", "eclinicalworks", "simplepractice.com", "jane.app", "drchrono.com", "kareo.com", "tebra.com",
    "doxy.me", "nextgen.com", "allscripts", "meditech.com", "pointclickcare.com", "therapynotes.com"};

struct Rules {
    std::vector<PublishedPrivacyRule> rules;
    std::vector<std::filesystem::path> places; // as they are written on the disk

    bool operator==(Rules const&) const = default;
};

// Whoever compares something with the rules may have to read a disk for that, and keeps nobody waiting meanwhile.
class PublishedRules {
public:
    std::shared_ptr<Rules const> get()
    {
        std::lock_guard const lock(m_mutex);
        return m_rules;
    }
    void replace(Rules rules)
    {
        auto now = std::make_shared<Rules const>(std::move(rules));
        std::lock_guard const lock(m_mutex);
        if (*now == *m_rules)
            return;
        m_rules.swap(now);
        ++generation;
    }

    std::atomic<uint64_t> generation = 0;

private:
    std::mutex m_mutex;
    std::shared_ptr<Rules const> m_rules = std::make_shared<Rules const>();
};
PublishedRules& published()
{
    static PublishedRules rules;
    return rules;
}

// One look at a window may ask several times, and a window changes its title while somebody stays in it.
class LeftOutCounts {
public:
    bool add(PublishedPrivacyRule const& rule) // always true
    {
        constexpr int64_t SAME_STAY_NS = 60'000'000'000;
        int64_t const now = system_clock().monotonic_ns();
        std::lock_guard const lock(m_mutex);
        Count& count = m_counts[{rule.kind, rule.pattern}];
        if (!count.seen_ns || now - *count.seen_ns > SAME_STAY_NS)
            ++count.times;
        count.seen_ns = now;
        return true;
    }
    std::vector<LeftOut> take()
    {
        std::vector<LeftOut> taken;
        std::lock_guard const lock(m_mutex);
        for (auto& [rule, count] : m_counts) {
            if (count.times > 0)
                taken.push_back({{rule.second, rule.first}, std::exchange(count.times, 0)});
        }
        return taken;
    }

private:
    struct Count {
        std::optional<int64_t> seen_ns;
        uint64_t times = 0; // not taken yet
    };
    std::mutex m_mutex;
    std::map<std::pair<PrivacyRuleKind, std::string>, Count> m_counts;
};
LeftOutCounts& left_out()
{
    static LeftOutCounts counts;
    return counts;
}

std::string_view without_exe(std::string_view name)
{
    return name.substr(0, name.size() - (name.ends_with(".exe") ? 4 : 0));
}

// Rules name programs, not files: a whole path is none of them.
std::string known_name(std::string_view program)
{
    return text::file_name(program) == program ? normalize_app_name(program) : std::string(program);
}
} // namespace

void publish_privacy_rules(std::vector<PublishedPrivacyRule> rules)
{
    std::vector<std::filesystem::path> places;
    for (PublishedPrivacyRule& rule : rules) {
        if (rule.kind == PrivacyRuleKind::TitleKeyword && is_place(text::trim(rule.pattern)))
            places.emplace_back(text::trim(rule.pattern));
        rule.pattern = text::lower(text::trim(rule.pattern));
    }
    std::erase_if(rules, [](PublishedPrivacyRule const& rule) { return rule.pattern.empty(); });
    published().replace({std::move(rules), std::move(places)});
}

uint64_t published_privacy_rules_generation()
{
    return published().generation;
}

bool has_published_privacy_rules()
{
    return !published().get()->rules.empty();
}

namespace {
struct Noticed {
    std::string_view executable = {};
    std::string_view title = {};
    std::string_view url = {};
    std::optional<Whereabouts> file = {};
    std::optional<std::string> words = {};
};
} // namespace

// Programs that an interpreter runs are known by what they call their windows, and people choose them from a list.
static std::string name_in_list(std::string const& program)
{
    static std::mutex mutex;
    static LruCache<std::string, std::string> known(64);
    std::lock_guard const lock(mutex);
    if (std::string const* const name = known.get(program))
        return *name;
    std::string name =
        text::ascii_lower(platform::program_with_windows_of(program).value_or(program)); // reads the list
    known.put(program, name);
    return name;
}

static bool is_program(std::string_view pattern, std::string const& program, std::string_view known_as)
{
    std::string_view const wanted = without_exe(pattern);
    std::string_view const stem = without_exe(std::string_view(program).substr(program.starts_with("./") ? 2 : 0));
    return program == pattern || is_one_of(wanted, {stem, known_as})
        || (stem.starts_with(wanted) && text::contains("-.", stem.substr(wanted.size(), 1))) // "signal-desktop"
        || (!program.empty() && name_in_list(program) == pattern);
}

// All that is told of it.
static std::string const& words_of(Noticed& noticed)
{
    if (!noticed.words) {
        noticed.words = visible_words(fmt::format(
            "{}\n{}\n{}", noticed.title, words_in_address(noticed.url), noticed.file ? noticed.file->names() : ""));
        if (!text::is_ascii(*noticed.words))
            *noticed.words += "\n" + without_articles(*noticed.words);
    }
    return *noticed.words;
}

static bool matches_title(PublishedPrivacyRule const& rule, Noticed& noticed)
{
    std::string_view const pattern = rule.pattern;
    if (is_place(pattern)) {
        bool const shows_folders =
            family_of(known_name(text::ascii_lower(noticed.executable))) == ProgramFamily::FileManager;
        return names_place(noticed.title, pattern) || (noticed.file && noticed.file->lies_in(pattern, rule.place_mark))
            || (shows_folders && begins_with_name(noticed.title, pattern));
    }
    if (is_ending(pattern))
        return names_ending(noticed.title, pattern) || names_ending(noticed.url, pattern);
    std::string const words = visible_words(pattern);
    return pattern == text::ascii_lower(text::trim(noticed.executable)) // programs have names, too
        || text::holds_words(words_of(noticed), words, text::WordPart::Beginning)
        || text::holds_words(words_of(noticed), without_articles(words), text::WordPart::Beginning);
}

static PublishedPrivacyRule const* find_matching(std::span<PublishedPrivacyRule const> rules, Noticed noticed)
{
    if (rules.empty())
        return nullptr;
    auto const& [executable, title, url, file, words] = noticed;
    if (auto path = file ? std::nullopt : path_from_file_url(url))
        noticed.file.emplace(std::move(*path));
    std::string const program = text::ascii_lower(text::trim(executable));
    std::string const known_as = known_name(program);
    std::vector<std::string> hosts = hosts_shown_by(text::trim(url));
    // While a page loads, some browsers have its address for a title, and terminals have what was typed.
    for (std::string_view const word : text::split(title, " ")) {
        if (text::contains(word, "://"))
            std::ranges::copy(hosts_shown_by(word), std::back_inserter(hosts));
    }

    auto const found = std::ranges::find_if(rules, [&](PublishedPrivacyRule const& rule) {
        std::string_view const pattern = rule.pattern;
        if (pattern.empty())
            return false;
        switch (rule.kind) {
        case PrivacyRuleKind::Executable:
            return is_program(pattern, program, known_as);
        case PrivacyRuleKind::TitleKeyword:
            return matches_title(rule, noticed);
        case PrivacyRuleKind::UrlDomain:
            return std::ranges::any_of(
                hosts, [&](std::string const& host) { return is_host_or_below(host, readable_host(pattern)); });
        }
        return true;
    });
    return found == rules.end() ? nullptr : &*found;
}

bool matches_custom_privacy_rule(std::span<PublishedPrivacyRule const> rules, std::string_view executable,
    std::string_view title, std::optional<std::string_view> url)
{
    return find_matching(rules, {executable, title, url.value_or("")}) != nullptr;
}

static bool is_left_out(Noticed const& noticed)
{
    auto const published_now = published().get();
    PublishedPrivacyRule const* const rule = find_matching(published_now->rules, noticed);
    return rule && left_out().add(*rule);
}

std::vector<LeftOut> take_left_out()
{
    return left_out().take();
}

bool is_sensitive_window(std::string_view executable, std::string_view title)
{
    return is_one_of(known_name(text::ascii_lower(text::trim(executable))), SENSITIVE_PROGRAMS)
        || text::contains_any(text::ascii_lower(title), SENSITIVE_TITLES);
}

bool is_sensitive_url(std::string_view url)
{
    return text::contains_any(text::ascii_lower(url), SENSITIVE_ADDRESSES);
}

bool is_privacy_blocked_window(std::string_view executable, std::string_view title)
{
    return is_sensitive_window(executable, title) ? left_out().add({}) : is_left_out({executable, title});
}

bool is_url_blocked(std::string_view url)
{
    return is_sensitive_url(url) ? left_out().add({}) : is_left_out({.url = url});
}

bool matches_custom_privacy_rule(std::span<PublishedPrivacyRule const> rules, std::filesystem::path const& file)
{
    return find_matching(rules, {.title = text::file_name(file.native()), .file = Whereabouts(file)}) != nullptr;
}

bool is_file_blocked(std::filesystem::path const& file)
{
    return is_left_out({.title = text::file_name(file.native()), .file = Whereabouts(file)});
}

bool is_name_blocked(std::string_view name)
{
    return is_left_out({.title = name});
}

std::optional<std::filesystem::path> blocked_file_named(std::string_view title)
{
    return find_in_places(published().get()->places, file_names_in(title));
}

std::optional<std::filesystem::path> blocked_folder_named(std::string_view title)
{
    return find_in_places(published().get()->places, folder_names_in(title));
}

bool is_ehr_portal(std::string_view executable, std::string_view title, std::string_view url)
{
    return std::ranges::any_of(std::initializer_list<std::string_view> {executable, title, url},
        [](std::string_view text) { return text::contains_any(text::ascii_lower(text), PATIENT_RECORDS); });
}

bool is_own_window(std::string_view executable, std::string_view title)
{
    title = text::trim(title);
    return is_one_of(text::ascii_lower(text::trim(executable)), {"vembra.exe", "vembra"}) || title == "Vembra"
        || text::starts_with_any(title, {"Vembra —", "Vembra -"});
}

bool is_self_activity(std::string_view executable, std::string_view title, std::optional<std::string_view> url)
{
    std::string const lowered = text::ascii_lower(title);
    return is_one_of(text::ascii_lower(executable), {"vembra.exe", "vembra"}) || lowered.starts_with("vembra")
        || text::contains_any(lowered, {"vembra |", "vembra dashboard"})
        || text::contains_any(
            text::ascii_lower(url.value_or("")), {"127.0.0.1:1420", "localhost:1420", "vembra://localhost"});
}

} // namespace vembra::rules
