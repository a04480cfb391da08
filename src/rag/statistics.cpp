#include "rag/statistics.h"

#include "base/text.h"
#include "storage/activity/statistics.h"

#include <algorithm>
#include <fmt/format.h>

namespace vembra::rag {

namespace {
using storage::Totals;
using storage::VaultActivityStats;

constexpr std::string_view TIME_CUES[] = {"how many hours", "how many minutes", "how much time", "time spent"};
constexpr std::string_view CUES[] = {"top apps", "which apps", "how many files", "how many documents", "how many pdf",
    "password locked", "password-locked", "phi scrubbed", "hipaa scrubbed", "privilege flagged", "privileged files",
    "ocr files", "used ocr", "how many decisions", "how many edits", "vault stats", "vault summary", "focus time",
    "most focus", "make up my workstream", "workstream today", "browsing and coding sessions"};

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
} // namespace

std::optional<records::ChatCitation> count_up(Question const& question, VaultReader& vault)
{
    bool const asks_for_time = question.is_about_own_work && text::contains_any(question.lowered, TIME_CUES);
    if (question.scope.active_window || !(asks_for_time || text::contains_any(question.lowered, CUES)))
        return std::nullopt;
    auto const stats = vault.read_rows([&](storage::Connection& db) -> Result<std::optional<VaultActivityStats>> {
        return TRY(
            storage::load_vault_activity_stats(db, vault.vault(), question.scope.start_ms, question.scope.end_ms));
    });
    if (!stats)
        return std::nullopt;
    return records::ChatCitation {.citation_index = 1,
        .source_kind = "VaultAnalytics",
        .title = "Deterministic Vault Analytics Rollup",
        .locator_label = "SQLite Rollup",
        .file_path_or_url = fmt::format("vembra://vault/{}/analytics", vault.vault().text()),
        .snippet = describe(*stats),
        .timestamp_ms = question.now_ms,
        .score = 0.99F};
}

} // namespace vembra::rag
