#include "rag/statistics.h"

#include "base/date_text.h"
#include "base/lists.h"
#include "base/pattern.h"
#include "base/text.h"
#include "rag/query/named_dates.h"
#include "rag/query/own_work.h"
#include "storage/activity/sessions.h"
#include "storage/activity/statistics.h"

#include <algorithm>
#include <filesystem>
#include <fmt/format.h>
#include <map>
#include <ranges>
#include <span>
#include <tuple>

namespace vembra::rag {

namespace {
using records::ActivitySession;
using storage::Totals;
using storage::VaultActivityStats;

constexpr std::string_view TIME_CUES[] = {"how many hours", "how many minutes", "how much time", "time spent"};
constexpr std::string_view ASKING[] = {"long", "lange", "sit", "reading", "writing", "total", "altogether", "stunden",
    "zeit", "temps", "combien", "tiempo", "cuanto", "tempo", "quanto"};
constexpr std::string_view CUES[] = {"top apps", "which apps", "which projects did i", "what projects did i",
    "welche projekte habe ich", "welchen projekten habe ich", "how many files", "how many documents", "how many pdf",
    "password locked", "password-locked", "phi scrubbed", "hipaa scrubbed", "privilege flagged", "privileged files",
    "ocr files", "used ocr", "how many decisions", "how many edits", "vault stats", "vault summary", "focus time",
    "most focus", "make up my workstream", "workstream today", "browsing and coding sessions"};

// "How long did I work on the roof?", but not "How long did I wait for the roofer?"
bool asks_how_long_at_work(std::string_view lowered)
{
    static Pattern const ASKED(
        R"(\bhow long (?:did|have|was) i (?:been )?(?:sit|spen[dt]|work|busy|writ|read)|)"
        R"(\bwie (?:lange|viele stunden|viel zeit) .*(?:gearbeitet|gesessen|verbracht|geschrieben|gelesen)|)"
        R"(\bcombien de temps .*(?:travaillé|passé)|\bcu[aá]nto tiempo .*(?:trabaj|pas)|\bquanto tempo .*lavorato)");
    return ASKED.found_in(lowered);
}

std::string duration(int64_t seconds)
{
    return seconds < 3600 ? fmt::format("{} min ({}s)", seconds / 60, seconds)
                          : fmt::format("{}h {}m ({} min)", seconds / 3600, seconds / 60 % 60, seconds / 60);
}

template <typename Write>
std::string listed(Totals const& totals, size_t most, std::string_view joiner, Write const& write)
{
    std::vector<std::string> entries;
    for (auto const& [name, total] : totals) {
        if (entries.size() < most)
            entries.push_back(fmt::format("{}: {}", name, write(total)));
    }
    return entries.empty() ? "none" : text::join(entries, joiner);
}

std::string titles(std::vector<std::string> const& names)
{
    return names.empty() ? "none" : text::join(names, ", ");
}

std::string describe(VaultActivityStats const& stats)
{
    std::string text = fmt::format("- **Activity Time**: {} total across {} focus episodes ({} focus time)",
        duration(stats.active_seconds), stats.focus_block_count, duration(stats.focus_seconds));
    if (!stats.top_apps.empty())
        text += "\n- **Top Apps**: " + listed(stats.top_apps, 5, " | ", duration);
    if (!stats.top_projects.empty())
        text += "\n- **Top Projects**: " + listed(stats.top_projects, 5, " | ", duration);
    text += fmt::format("\n- **Documents**: {} total ({})", stats.artifact_count,
        listed(stats.artifacts_by_kind, 6, ", ", [](int64_t count) { return count; }));
    text += fmt::format("\n- **Vault Audit Telemetry**: Password-Locked: {} ({}) | HIPAA PHI Scrubbed Files: {} ({} "
                        "redactions, {}) | Privilege-Flagged: {} ({}) | OCR Fallback: {} ({})",
        stats.password_locked_titles.size(), titles(stats.password_locked_titles), stats.phi_scrubbed_titles.size(),
        stats.phi_scrubbed_total, titles(stats.phi_scrubbed_titles), stats.privileged_titles.size(),
        titles(stats.privileged_titles), stats.ocr_fallback_titles.size(), titles(stats.ocr_fallback_titles));
    return text
        + fmt::format("\n - **Work Actions & Decisions**: {} edits (+{} / -{} lines) | {} recorded decisions/notes",
            stats.work_action_count, stats.lines_added, stats.lines_removed, stats.decision_count);
}

struct Span {
    std::optional<int64_t> start_ms;
    std::optional<int64_t> end_ms;

    std::string told(int64_t now_ms, TimeZone const& zone) const
    {
        auto const day = [&](int64_t ms) { return date_text(zone.civil(ms)); };
        auto const clock = [&](int64_t ms) {
            CivilTime const time = zone.civil(ms);
            return fmt::format("{:02}:{:02}", time.hour, time.minute);
        };
        if (!start_ms)
            return "since the first record";
        std::string const first = day(*start_ms);
        std::string const last = day(std::min(end_ms.value_or(now_ms), now_ms + 1) - 1);
        if (first != last)
            return fmt::format("{} to {}", first, last);
        bool const is_whole_day =
            *start_ms == zone.start_of_day(*start_ms) && (!end_ms || *end_ms == zone.start_of_day(*start_ms, 1));
        return is_whole_day ? first
                            : fmt::format("{} {} to {}", first, clock(*start_ms), clock(end_ms.value_or(now_ms)));
    }
};

// The words by which windows are meant: as many of them as one window has; of several such sets the one with a
// project's name, else the one that fewer windows have.
std::vector<bool> meant_words(std::span<ActivitySession const> sessions, storage::QuestionWords const& words)
{
    std::map<std::vector<bool>, int64_t> sets;
    std::vector<bool> are_projects(words.size());
    for (ActivitySession const& session : sessions) {
        ++sets[named_in(session, words)];
        for (storage::WordPlace const& place : find_words(words, session.project_name.value_or("")))
            are_projects[place.word] = true;
    }
    auto const rank = [&](auto const& set) {
        bool names_project = false;
        for (size_t i = 0; i < words.size(); ++i)
            names_project |= set.first[i] && are_projects[i];
        return std::tuple(std::ranges::count(set.first, true), names_project, -set.second);
    };
    return sets.empty() ? std::vector<bool>(words.size()) : std::ranges::max_element(sets, {}, rank)->first;
}

// The time that went into what the question names, or nothing where no window ever said any of it.
std::optional<std::string> time_for(
    storage::QuestionWords const& words, Span const& span, std::string_view told, VaultReader& vault)
{
    constexpr size_t MOST = 5000;
    std::vector<std::string_view> written;
    for (storage::QuestionWord const& word : words)
        written.push_back(word.written);
    std::vector<ActivitySession> sessions = vault.read([&](storage::Storage& storage) {
        return storage::search_sessions_fts(storage, vault.vault(), text::join(written, " "), MOST, true);
    });
    auto const seconds_of = [&](ActivitySession const& session) {
        return storage::seconds_within(
            span.start_ms, span.end_ms, session.start_time, session.end_time, session.duration_seconds);
    };
    auto const others = std::ranges::stable_partition(
        sessions, [&](ActivitySession const& session) { return seconds_of(session).has_value(); });
    std::span const then(sessions.begin(), others.begin());
    std::vector<bool> const meant =
        meant_words(then.empty() ? std::span<ActivitySession const>(sessions) : then, words);
    std::vector<std::string> parts; // "choir" and "md" of "choir.md"
    for (size_t i = 0; i < words.size(); ++i) {
        if (meant[i] && words[i].tokens.size() > 1)
            parts.insert(parts.end(), words[i].tokens.begin(), words[i].tokens.end());
    }
    std::vector<std::string> names;
    for (size_t i = 0; i < words.size(); ++i) {
        if (meant[i] && !is_one_of(words[i].written, parts))
            names.push_back(fmt::format("\"{}\"", words[i].written));
    }
    if (names.empty())
        return std::nullopt;

    auto const is_of_project = [&](ActivitySession const& session) { // "mono" isn't "mono-docs"
        std::string const project = text::folded(session.project_name.value_or(""));
        return is_one_of(project, words | std::views::transform(&storage::QuestionWord::written));
    };
    bool const is_named_whole = std::ranges::any_of(then, is_of_project);
    int64_t seconds = 0;
    int64_t of_project = 0; // others may speak of it
    Totals windows;
    for (ActivitySession const& session : then) {
        std::vector<bool> const named = named_in(session, words);
        if (!std::ranges::equal(meant, named, [](bool is_meant, bool is_named) { return !is_meant || is_named; }))
            continue;
        int64_t const its = seconds_of(session).value_or(0);
        seconds += its;
        if (is_named_whole ? is_of_project(session) : !find_words(words, session.project_name.value_or("")).empty())
            of_project += its;
        auto window = std::ranges::find(windows, session.window_title, &Totals::value_type::first);
        if (window == windows.end())
            window = windows.insert(window, {session.window_title, 0});
        window->second += its;
    }
    std::ranges::stable_sort(windows, std::greater(), &Totals::value_type::second);
    std::string const project = of_project > 0 && of_project < seconds
        ? fmt::format("\n- **In The Project Itself**: {}", duration(of_project))
        : "";
    return fmt::format(
        "- **Activity Time**: {} total in windows and projects named {} (others aren't counted), {}{}\n- "
        "**Top Windows**: {}",
        duration(seconds), text::join(names, " and "), told, project, listed(windows, 5, " | ", duration));
}
} // namespace

std::vector<bool> named_in(ActivitySession const& session, storage::QuestionWords const& words)
{
    std::filesystem::path const file = session.file_path.value_or(""); // its folder tells it from others of its name
    std::vector<bool> named(words.size());
    for (storage::WordPlace const& place : find_words(words,
             fmt::format("{}\n{}\n{}\n{}\n{}", session.window_title, session.project_name.value_or(""),
                 session.browser_url.value_or(""), session.app_name,
                 (file.parent_path().filename() / file.filename()).native())))
        named[place.word] = true;
    return named;
}

std::optional<records::ChatCitation> count_up(Question const& question, TimeZone const& zone, VaultReader& vault)
{
    bool const asks_for_time = question.is_about_own_work && text::contains_any(question.lowered, TIME_CUES);
    bool const asks_how_long = question.is_about_own_work && asks_how_long_at_work(question.lowered);
    bool asks_for_figures = asks_for_time || text::contains_any(question.lowered, CUES);
    if (question.scope.active_window || (!asks_for_figures && !asks_how_long))
        return std::nullopt;

    Span span {question.scope.start_ms, question.scope.end_ms};
    std::string asked = text::ascii_lower(question.scope.clean_query);
    if (auto dates = named_dates(asked, question.now_ms, zone)) {
        if (!dates->are_days)
            span = {dates->start_ms, dates->end_ms};
        asked = std::move(dates->rest);
    }
    std::string const time = span.told(question.now_ms, zone);
    if (!span.end_ms) // the clock may have been ahead once
        span.end_ms = zone.start_of_day(question.now_ms, 1);
    std::optional<std::string> text;
    if (asks_for_time || asks_how_long) {
        storage::QuestionWords words = storage::question_words(asked);
        drop_time_and_work(true, words);
        std::erase_if(words, [](storage::QuestionWord const& word) { return is_one_of(word.written, ASKING); });
        if (!words.empty())
            text = time_for(words, span, time, vault);
        else if (span.start_ms)
            asks_for_figures = true; // "How long did I work yesterday?"
    }
    if (!text && !asks_for_figures)
        return std::nullopt;
    if (!text) {
        auto const stats = vault.read_rows([&](storage::Connection& db) -> Result<std::optional<VaultActivityStats>> {
            return TRY(storage::load_vault_activity_stats(db, vault.vault(), span.start_ms, span.end_ms));
        });
        if (!stats)
            return std::nullopt;
        text = fmt::format("{}\n- **Covers**: everything recorded, {}", describe(*stats), time);
    }
    return records::ChatCitation {.citation_index = 1,
        .source_kind = "VaultAnalytics",
        .title = "Deterministic Vault Analytics Rollup",
        .locator_label = "SQLite Rollup",
        .file_path_or_url = fmt::format("vembra://vault/{}/analytics", vault.vault().text()),
        .snippet = std::move(*text),
        .timestamp_ms = question.now_ms,
        .score = 0.99F};
}

} // namespace vembra::rag
