#include "storage/activity/statistics.h"

#include "base/lists.h"
#include "base/text.h"
#include "storage/activity/app_labels.h"
#include "storage/activity/stored_times.h"

#include <cmath>
#include <nlohmann/json.hpp>
#include <unordered_map>

namespace vembra::storage {

using Json = nlohmann::json;
using Counts = std::unordered_map<std::string, int64_t>;

static Totals greatest(Counts const& counts, size_t most)
{
    Totals totals(counts.begin(), counts.end());
    std::ranges::sort(totals, [](auto const& a, auto const& b) {
        return std::pair(-a.second, std::string_view(a.first)) < std::pair(-b.second, std::string_view(b.first));
    });
    totals.resize(std::min(totals.size(), most));
    return totals;
}

// What the reader of a document noted about it, where it has the type that is asked for.
template <typename T> static std::optional<T> noted(Json const& metadata, char const* pointer)
{
    Json::json_pointer const at(pointer);
    if (!metadata.contains(at))
        return std::nullopt;
    Json const& value = metadata[at];
    bool fits = false;
    if constexpr (std::is_same_v<T, bool>)
        fits = value.is_boolean();
    else if constexpr (std::is_same_v<T, uint64_t>)
        fits = value.is_number_unsigned();
    else
        fits = value.is_string();
    return fits ? std::optional(value.get<T>()) : std::nullopt;
}

static bool is_password_locked(Json const& metadata, std::string_view text)
{
    auto const locked = noted<bool>(metadata, "/extractionTelemetry/passwordLocked");
    if (locked)
        return *locked;
    auto const status = noted<std::string>(metadata, "/extractionTelemetry/status");
    return (status && text::equals_ignoring_ascii_case(*status, "PasswordLocked"))
        || text::contains_ignoring_ascii_case(text, "passwordlocked");
}

static void add_notes(VaultActivityStats& stats, std::string_view title, std::string_view text)
{
    Json const metadata = Json::parse(text, nullptr, false);
    if (metadata.is_discarded())
        return;
    if (is_password_locked(metadata, text))
        add_new(stats.password_locked_titles, title);
    auto scrubbed = noted<uint64_t>(metadata, "/extractionTelemetry/phiScrubbedCount");
    if (!scrubbed)
        scrubbed = noted<uint64_t>(metadata, "/phiScrubbedCount");
    if (scrubbed.value_or(0) > 0) {
        stats.phi_scrubbed_total += *scrubbed;
        add_new(stats.phi_scrubbed_titles, title);
    }
    auto privileged = noted<bool>(metadata, "/extractionTelemetry/privilegeFlag");
    if (!privileged)
        privileged = noted<bool>(metadata, "/privilegeFlag");
    if (privileged.value_or(false))
        add_new(stats.privileged_titles, title);
    for (char const* const key : {"/extractionTelemetry/ocrFallbackUsed", "/extractionTelemetry/usedOcr"}) {
        if (noted<bool>(metadata, key).value_or(false))
            add_new(stats.ocr_fallback_titles, title);
    }
}

std::optional<int64_t> seconds_within(
    std::optional<int64_t> from_ms, std::optional<int64_t> until_ms, int64_t start_ms, int64_t end_ms, int64_t seconds)
{
    int64_t const begin = std::max(start_ms, from_ms.value_or(start_ms));
    int64_t const end = std::min(end_ms, until_ms.value_or(end_ms));
    if (start_ms >= end_ms) // it began and ended at once
        return begin == start_ms && start_ms <= until_ms.value_or(start_ms) ? std::optional(seconds) : std::nullopt;
    if (begin >= end)
        return std::nullopt;
    return std::llround(double(seconds) * double(end - begin) / double(end_ms - start_ms));
}

Result<VaultActivityStats> load_vault_activity_stats(
    Connection& db, VaultId const& vault, std::optional<int64_t> from_ms, std::optional<int64_t> until_ms)
{
    constexpr size_t MOST_NAMED = 10;
    VaultActivityStats stats;
    constexpr int64_t GREATEST_SECONDS = 9'999'999'999;
    auto const is_wanted = [&](int64_t stored) {
        int64_t const time = stored_ms(stored, GREATEST_SECONDS);
        return time >= from_ms.value_or(INT64_MIN) && time <= until_ms.value_or(INT64_MAX);
    };
    auto const positive = [](Row const& row, int column) { return std::max<int64_t>(row.integer(column), 0); };
    auto const wanted_seconds = [&](Row const& row) { // of one whose start, end and seconds come first
        return seconds_within(from_ms, until_ms, stored_ms(row.integer(0), GREATEST_SECONDS),
            stored_ms(row.integer(1), GREATEST_SECONDS), positive(row, 2));
    };

    Counts apps;
    Counts projects;
    TRY(db.each(
        "SELECT start_time, end_time, duration_seconds, app_name, project_name FROM activity_sessions "
        "WHERE vault_id = ?1",
        [&](Row const& row) {
            auto const seconds = wanted_seconds(row);
            if (!seconds)
                return;
            stats.active_seconds += *seconds;
            apps[row.get<std::string>(3)] += *seconds;
            if (std::string_view const project = text::trim(row.text(4)); !project.empty() && project != "-")
                projects[std::string(project)] += *seconds;
        },
        vault.text()));
    Counts labels;
    for (auto const& [app, seconds] : apps)
        labels[activity_label_for_app(app)] += seconds;
    stats.top_apps = greatest(labels, MOST_NAMED);
    stats.top_projects = greatest(projects, MOST_NAMED);

    TRY(db.each(
        "SELECT start_time, end_time, duration_seconds FROM focus_blocks WHERE vault_id = ?1",
        [&](Row const& row) {
            auto const seconds = wanted_seconds(row);
            stats.focus_block_count += seconds.has_value();
            stats.focus_seconds += seconds.value_or(0);
        },
        vault.text()));

    Counts kinds;
    TRY(db.each(
        "SELECT last_accessed_ms, source_kind, title, metadata_json FROM document_artifacts WHERE vault_id = ?1",
        [&](Row const& row) {
            if (!is_wanted(row.integer(0)))
                return;
            ++stats.artifact_count;
            ++kinds[row.get<std::string>(1)];
            if (!row.is_null(3))
                add_notes(stats, row.text(2), row.text(3));
        },
        vault.text()));
    stats.artifacts_by_kind = greatest(kinds, kinds.size());

    TRY(db.each(
        "SELECT timestamp_ms, lines_added, lines_removed FROM work_actions WHERE vault_id = ?1",
        [&](Row const& row) {
            if (!is_wanted(row.integer(0)))
                return;
            ++stats.work_action_count;
            stats.lines_added += positive(row, 1);
            stats.lines_removed += positive(row, 2);
        },
        vault.text()));
    TRY(db.each(
        "SELECT created_at FROM decisions_and_notes WHERE vault_id = ?1",
        [&](Row const& row) { stats.decision_count += is_wanted(row.integer(0)); }, vault.text()));
    return stats;
}

} // namespace vembra::storage
