#include "storage/activity/timeline.h"

#include "base/lists.h"
#include "base/text.h"
#include "records/activity.h"
#include "records/documents.h"
#include "records/knowledge.h"
#include "resolver/document_path.h"
#include "rules/edited_files.h"
#include "rules/program_names.h"
#include "storage/activity/app_labels.h"
#include "storage/databases/record_rows.h"

#include <array>
#include <fmt/format.h>

namespace vembra::storage {

using records::ActivitySession;
using records::DecisionOrNote;
using records::DocumentArtifact;
using records::DocumentChunkV2;
using records::DocumentSourceKind;
using records::WorkAction;

records::EnumTexts const& texts_of(RecentActivityKind)
{
    static records::EnumTexts const texts {.names = {"document", "codeEdit", "decision"}};
    return texts;
}

records::RecordTable const& RecentActivityItem::record()
{
    using I = RecentActivityItem;
    using records::field;
    static records::RecordTable const table("RecentActivityItem", "",
        {
            field(&I::id, "id"),
            field(&I::kind, "kind"),
            field(&I::title, "title"),
            field(&I::timestamp_ms, "timestamp_ms"),
            field(&I::time_formatted, "time_formatted"),
            field(&I::app_name, "app_name"),
            field(&I::meta_badge, "meta_badge"),
            field(&I::subtitle, "subtitle"),
            field(&I::file_path, "file_path"),
            field(&I::lines_added, "lines_added"),
            field(&I::lines_removed, "lines_removed"),
            field(&I::page_number, "page_number"),
            field(&I::quote_excerpt, "quote_excerpt"),
            field(&I::project_name, "project_name"),
            field(&I::diff_text, "diff_text"),
        });
    return table;
}

std::string format_time_of_day(int64_t ms, TimeZone const& zone)
{
    constexpr int64_t LAST_MS = 253'402'300'799'999; // of the year 9999
    if (ms < -LAST_MS || ms > LAST_MS)
        return "12:00 PM";
    CivilTime const time = zone.civil(ms);
    return fmt::format("{:02}:{:02} {}", (time.hour + 11) % 12 + 1, time.minute, time.hour < 12 ? "AM" : "PM");
}

std::string truncate_with_ellipsis(std::string_view text, size_t most, size_t cut)
{
    if (text.size() <= most)
        return std::string(text);
    return std::string(text.substr(0, text::char_boundary(text, cut))) + "...";
}

static std::string focus_badge(int64_t seconds)
{
    return seconds < 60 ? fmt::format("{}s focus", std::max<int64_t>(seconds, 1))
                        : fmt::format("{}m focus", seconds / 60);
}

// Edits

namespace {

struct EditedKind {
    std::vector<std::string_view> endings;
    std::string_view app;
    std::string_view title;
};
std::vector<EditedKind> const EDITED_KINDS = {
    {{".docx", ".doc"}, "Microsoft Word", "Word Document Edited"},
    {{".pptx", ".ppt"}, "Microsoft PowerPoint", "Presentation Edited"},
    {{".xlsx", ".xls", ".csv"}, "Microsoft Excel", "Spreadsheet Edited"},
    {{".txt", ".md"}, "Notepad", "Note / Text Edited"},
};

} // namespace

static RecentActivityItem item_of(WorkAction const& action)
{
    std::string const name = rules::edited_file_name(action.summary, action.diff_patch.value_or(""));
    std::string const lowered = text::ascii_lower(name);
    auto const kind = std::ranges::find_if(
        EDITED_KINDS, [&](EditedKind const& one) { return text::ends_with_any(lowered, one.endings); });
    RecentActivityItem item {.id = "wa-" + action.action_id,
        .kind = RecentActivityKind::CodeEdit,
        .timestamp_ms = action.timestamp_ms,
        .meta_badge = fmt::format("+{} / -{} lines", action.lines_added, action.lines_removed),
        .lines_added = action.lines_added,
        .lines_removed = action.lines_removed,
        .diff_text = action.diff_patch};
    if (!name.empty())
        item.file_path = name;
    if (kind != EDITED_KINDS.end()) {
        item.app_name = kind->app;
        item.title = kind->title;
        item.subtitle = fmt::format("Tracked content changes in {} ({}).", name, action.summary);
        return item;
    }
    item.app_name = text::ends_with_any(lowered, {".rs", ".ts", ".tsx", ".py"}) ? "VS Code" : "IDE Editor";
    item.title = "Code Edit Captured";
    item.subtitle = !name.empty() && name != "code"
        ? fmt::format("Tracked working-tree changes in {} alongside decision notes.", name)
        : action.summary;
    if (item.subtitle.empty())
        item.subtitle = "Tracked working-tree changes alongside decision notes.";
    return item;
}

static Result<void> add_edits(
    Connection& db, ColumnCipher const& cipher, size_t limit, std::vector<RecentActivityItem>& items)
{
    for (WorkAction const& action : TRY(load<WorkAction>(db, &cipher,
             "WHERE vault_id = ?1 AND (action_kind = 'edited_file' OR lines_added > 0 OR lines_removed > 0) "
             "ORDER BY timestamp_ms DESC LIMIT ?2",
             cipher.vault().text(), limit))) {
        RecentActivityItem& item = items.emplace_back(item_of(action));
        TRY(db.each(
            "SELECT app_name, project_name FROM activity_sessions WHERE id = ?1",
            [&](Row const& session) {
                item.app_name = activity_label_for_app(session.text(0));
                item.project_name = session.get<std::optional<std::string>>(1);
            },
            action.session_id));
    }
    return {};
}

// Documents

namespace {

struct ReadKind {
    std::vector<DocumentSourceKind> kinds;
    std::string_view app;
    std::string_view title;
    std::string_view page = "Page";
};
std::vector<ReadKind> const READ_KINDS = {
    {{DocumentSourceKind::Pptx}, "Microsoft PowerPoint", "Presentation Reviewed", "Slide"},
    {{DocumentSourceKind::Docx}, "Microsoft Word", "Word Document Reviewed"},
    {{DocumentSourceKind::Xlsx, DocumentSourceKind::Csv}, "Microsoft Excel", "Spreadsheet Reviewed"},
    {{DocumentSourceKind::PlainText, DocumentSourceKind::Markdown}, "Notepad", "Document / Note Reviewed"},
    {{DocumentSourceKind::Pdf}, "Adobe Acrobat", "Document Passage Reviewed"},
    {{DocumentSourceKind::Code}, "Document Viewer", "Code Architecture Reviewed"},
};
ReadKind const OTHER_KIND {{}, "Document Viewer", "Document Reviewed"};

struct AppUse {
    std::string app_name;
    int64_t seconds = 0;
};

} // namespace

static std::string phrase_term(std::string_view text)
{
    return fmt::format("\"{}\"", text::replace_all(text, "\"", ""));
}

// What a path has for itself. The folders above are those of most other documents, and looking for their names in the
// index takes longer the more the user has done.
static std::string_view own_part_of(std::string_view path)
{
    std::string_view const name = text::file_name(path);
    std::string_view const stem = name.substr(0, name.rfind('.'));
    return text::alphanumeric_runs(stem).empty() ? path : stem;
}

// The program in which a document was last seen. The sessions' own columns are sealed, so their search entries tell.
// CROSS JOIN lets the engine search once; otherwise it does so for each session of the vault.
static Result<std::optional<AppUse>> find_app_use(
    Connection& db, VaultId const& vault, DocumentArtifact const& document)
{
    std::optional<AppUse> use;
    TRY(db.each(
        "SELECT s.app_name, SUM(s.duration_seconds) FROM session_fts f CROSS JOIN activity_sessions s ON s.rowid = "
        "f.rowid "
        "WHERE session_fts MATCH ?1 AND +s.vault_id = ?2 AND (f.file_path = ?3 "
        "OR (?4 <> '' AND instr(lower(f.window_title), lower(?4)))) "
        "GROUP BY s.app_name ORDER BY MAX(s.end_time) DESC LIMIT 1",
        [&](Row const& row) {
            use = {row.get<std::string>(0), row.integer(1)};
        },
        fmt::format("file_path : {} OR window_title : {}*", phrase_term(own_part_of(document.file_path_or_url)),
            phrase_term(document.title)),
        vault.text(), document.file_path_or_url, document.title));
    return use;
}

static Result<std::optional<DocumentChunkV2>> first_passage(
    Connection& db, ColumnCipher const& cipher, std::string_view artifact_id)
{
    return load_first<DocumentChunkV2>(db, &cipher,
        "WHERE artifact_id = ?1 AND +vault_id = ?2 AND (section_heading IS NULL OR section_heading NOT LIKE "
        "'%Overview%') ORDER BY chunk_index ASC LIMIT 1",
        artifact_id, cipher.vault().text());
}

static bool is_contract(std::string_view title)
{
    std::string const lowered = text::lower(title);
    return text::contains_any(lowered, {"contract", "agreement", "liability", "terms", "clause"})
        || is_one_of(std::string_view("nda"), text::alphanumeric_runs(lowered)); // not "agenda"
}

static std::string location_of(std::optional<DocumentChunkV2> const& passage, std::string_view page)
{
    if (passage && !passage->page_number && !text::trim(passage->section_heading.value_or("")).empty())
        return *passage->section_heading;
    return fmt::format("{} {}", page, passage ? passage->page_number.value_or(1) : 1);
}

static std::string short_title(std::string_view title)
{
    for (std::string_view const ending : {".pdf", ".docx", ".pptx", ".xlsx", ".txt"}) {
        if (title.ends_with(ending))
            title.remove_suffix(ending.size());
    }
    return title.empty() ? "terms" : truncate_with_ellipsis(title, 36, 33);
}

static std::optional<std::string> quote_of(DocumentChunkV2 const& passage)
{
    std::string const line = text::replace_all(passage.raw_text, "\n", " ");
    std::string quote = truncate_with_ellipsis(text::trim(line), 140, 137);
    bool const is_data = quote.starts_with("{\"") && text::contains(quote, "\":true");
    return quote.empty() || is_data ? std::nullopt : std::optional(std::move(quote));
}

static RecentActivityItem item_of(
    DocumentArtifact const& document, std::optional<DocumentChunkV2> const& passage, std::optional<AppUse> const& use)
{
    auto const known = std::ranges::find_if(
        READ_KINDS, [&](ReadKind const& one) { return is_one_of(document.source_kind, one.kinds); });
    ReadKind const& kind = known == READ_KINDS.end() ? OTHER_KIND : *known;
    std::string const location = location_of(passage, kind.page);
    RecentActivityItem item {.id = "doc-" + document.artifact_id,
        .kind = RecentActivityKind::Document,
        .title = std::string(kind.title),
        .timestamp_ms = document.last_accessed_ms,
        .app_name = use ? activity_label_for_app(use->app_name) : std::string(kind.app),
        .meta_badge = use ? focus_badge(use->seconds) : "Indexed",
        .subtitle = fmt::format("Indexed {} {} locally with exact quote match.", location, short_title(document.title)),
        .file_path = document.file_path_or_url,
        .project_name = document.project_name};
    if (is_contract(document.title)) {
        item.title = "Contract Clause Reviewed";
        item.subtitle = fmt::format("Indexed {} liability terms locally with exact quote match.", location);
    }
    if (passage) {
        item.page_number = passage->page_number;
        item.quote_excerpt = quote_of(*passage);
    }
    return item;
}

static Result<void> add_documents(
    Connection& db, ColumnCipher const& cipher, size_t limit, std::vector<RecentActivityItem>& items)
{
    for (DocumentArtifact const& document : TRY(load<DocumentArtifact>(db, nullptr,
             "WHERE vault_id = ?1 AND file_path_or_url NOT LIKE 'vembra://%' "
             "AND source_kind NOT IN ('uiaViewport', 'UiaViewport') ORDER BY last_accessed_ms DESC LIMIT ?2",
             cipher.vault().text(), limit))) {
        if (resolver::is_document_path(document.file_path_or_url))
            items.push_back(item_of(document, TRY(first_passage(db, cipher, document.artifact_id)),
                TRY(find_app_use(db, cipher.vault(), document))));
    }
    return {};
}

// Decisions

static RecentActivityItem item_of(DecisionOrNote const& decision)
{
    std::string const category = text::lower(decision.category);
    std::string subtitle = decision.summary.value_or("");
    if (subtitle.empty())
        subtitle = decision.title.empty() || decision.content.empty()
            ? decision.title + decision.content
            : fmt::format("{}: {}", decision.title, decision.content);
    return {.id = "dec-" + decision.id,
        .kind = RecentActivityKind::Decision,
        .title = text::contains(category, "arch") ? "Architecture Decision"
            : text::contains(category, "bug")     ? "Bugfix Rationale"
            : text::contains(category, "note")    ? "Developer Note"
                                                  : "Decision Recorded",
        .timestamp_ms = decision.created_at,
        .app_name = "Decision Recorded",
        .meta_badge = decision.category,
        .subtitle = truncate_with_ellipsis(subtitle, 120, 117),
        .project_name = decision.project_name};
}

static Result<void> add_decisions(
    Connection& db, ColumnCipher const& cipher, size_t limit, std::vector<RecentActivityItem>& items)
{
    for (DecisionOrNote const& decision : TRY(load<DecisionOrNote>(
             db, &cipher, "WHERE vault_id = ?1 ORDER BY created_at DESC LIMIT ?2", cipher.vault().text(), limit)))
        items.push_back(item_of(decision));
    return {};
}

// Windows with documents, as far as nothing above tells of them

namespace {

struct WindowGroup {
    ActivitySession latest; // with the time of all
    std::string app; // in lower case
    std::string shown; // the window's title without what programs add
    bool unsaved = false;
};

struct WindowWords {
    std::string_view app; // part of its name
    std::string_view edited;
    std::string_view reviewed;
};
constexpr WindowWords WINDOW_WORDS[] = {
    {"notepad", "Note / Text Edited (Unsaved)", "Note / Document Opened"},
    {"winword", "Word Document Edited", "Word Document Reviewed"},
    {"powerpnt", "Presentation Edited", "Presentation Reviewed"},
    {"excel", "Document Edited", "Spreadsheet Reviewed"},
    {"", "Document Edited", "Note / Document Opened"},
};

} // namespace

static bool shows_document(ActivitySession const& session)
{
    using enum rules::ProgramFamily;
    return is_one_of(
               rules::family_of(rules::normalize_app_name(session.app_name)), std::array {Writing, Reader, DataTool})
        || text::ends_with_any(text::ascii_lower(session.file_path.value_or("")), {".pdf", ".docx", ".pptx", ".xlsx"})
        || session.app_category == records::AppCategory::Research;
}

static void name_window(WindowGroup& group)
{
    static constexpr std::string_view ADDED_BY_PROGRAMS[] = {" - Microsoft Word", " - Word", " - Microsoft PowerPoint",
        " - PowerPoint", " - Microsoft Excel", " - Excel", " - Notepad", " - WordPad", " - Adobe Acrobat",
        " - Acrobat Reader", " - SumatraPDF", " - Foxit Reader", " - Saved", " - Mousepad", " - gedit",
        " - Text Editor", " - LibreOffice Writer", " - LibreOffice Calc", " - LibreOffice Impress", " — Okular"};
    std::string_view title = text::trim(group.latest.window_title);
    auto const ending = std::ranges::find_if(
        ADDED_BY_PROGRAMS, [&](std::string_view one) { return text::ends_with_ignoring_ascii_case(title, one); });
    if (ending != std::end(ADDED_BY_PROGRAMS))
        title = text::trim(title.substr(0, title.size() - ending->size()));
    for (bool found = true; found;) {
        found = false;
        for (std::string_view const mark : {"*", "●", "•"}) {
            if (title.starts_with(mark)) {
                title.remove_prefix(mark.size());
                group.unsaved = found = true;
            }
        }
    }
    group.shown = text::trim(title);
    if (is_one_of(text::ascii_lower(group.shown), {"code", "cmd", "cmd.exe", "powershell", "powershell.exe", "pwsh"})
        && group.latest.file_path)
        group.shown = text::file_name(*group.latest.file_path);
}

// The latest 15 windows among the last sessions that show documents, newest first.
static Result<std::vector<WindowGroup>> recent_windows(Connection& db, ColumnCipher const& cipher)
{
    constexpr size_t MOST_WINDOWS = 15;
    std::vector<WindowGroup> groups;
    for (ActivitySession& session : TRY(load<ActivitySession>(
             db, &cipher, "WHERE vault_id = ?1 ORDER BY end_time DESC LIMIT 100", cipher.vault().text()))) {
        if (!shows_document(session))
            continue;
        auto const same = std::ranges::find_if(groups, [&](WindowGroup const& group) {
            return group.latest.app_name == session.app_name && group.latest.window_title == session.window_title;
        });
        if (same != groups.end())
            same->latest.duration_seconds += session.duration_seconds;
        else
            groups.push_back({.latest = std::move(session)});
    }
    groups.resize(std::min(groups.size(), MOST_WINDOWS));
    for (WindowGroup& group : groups) {
        group.app = rules::normalize_app_name(group.latest.app_name);
        name_window(group);
    }
    return groups;
}

static bool is_told_already(std::string_view lower_title, std::vector<RecentActivityItem> const& items)
{
    return std::ranges::any_of(items, [&](RecentActivityItem const& item) {
        std::string const path = text::ascii_lower(item.file_path.value_or(""));
        return (item.file_path && (text::contains(path, lower_title) || text::contains(lower_title, path)))
            || text::contains(text::ascii_lower(item.subtitle), lower_title);
    });
}

static RecentActivityItem item_of(WindowGroup const& group)
{
    ActivitySession const& latest = group.latest;
    std::string const app = activity_label_for_app(latest.app_name);
    WindowWords const& words =
        *std::ranges::find_if(WINDOW_WORDS, [&](WindowWords const& one) { return text::contains(group.app, one.app); });
    bool const is_pdf = text::ends_with_ignoring_ascii_case(latest.file_path.value_or(""), ".pdf")
        || text::ends_with_ignoring_ascii_case(group.shown, ".pdf")
        || text::contains_any(group.app, {"acrobat", "sumatra", "foxit"});
    RecentActivityItem item {.id = "sess-" + latest.id,
        .timestamp_ms = latest.end_time,
        .app_name = app,
        .meta_badge = focus_badge(latest.duration_seconds),
        .file_path = latest.file_path.value_or(group.shown),
        .project_name = latest.project_name};
    if (group.unsaved) {
        item.kind = RecentActivityKind::CodeEdit;
        item.title = words.edited;
        item.subtitle = fmt::format("Active edits in {} ({}).", group.shown, app);
    } else {
        item.kind = RecentActivityKind::Document;
        item.title = is_pdf ? "PDF / Document Reviewed" : words.reviewed;
        item.subtitle = fmt::format("Active session on {} in {}.", group.shown, app);
    }
    return item;
}

static Result<void> add_windows(Connection& db, ColumnCipher const& cipher, std::vector<RecentActivityItem>& items)
{
    for (WindowGroup const& group : TRY(recent_windows(db, cipher))) {
        std::string const title = text::ascii_lower(group.shown);
        bool const says_nothing = title.empty()
            || is_one_of(
                title, {"word", "powerpoint", "excel", "notepad", "opening...", "saving...", "code", "cmd.exe"});
        if (!says_nothing && !is_told_already(title, items))
            items.push_back(item_of(group));
    }
    return {};
}

Result<std::vector<RecentActivityItem>> build_recent_activity_timeline(
    Connection& db, ColumnCipher const& cipher, size_t limit, TimeZone const& zone)
{
    std::vector<RecentActivityItem> items;
    TRY(add_edits(db, cipher, limit, items));
    TRY(add_documents(db, cipher, limit, items));
    TRY(add_decisions(db, cipher, limit, items));
    TRY(add_windows(db, cipher, items));
    std::ranges::stable_sort(items, std::ranges::greater(), &RecentActivityItem::timestamp_ms);
    items.resize(std::min(items.size(), limit));
    for (RecentActivityItem& item : items)
        item.time_formatted = format_time_of_day(item.timestamp_ms, zone);
    return items;
}

} // namespace vembra::storage
