#include "rag/rank/fusion.h"

#include "base/text.h"
#include "base/time.h"
#include "rag/query/phrases.h"

#include <algorithm>
#include <cmath>

namespace vembra::rag {

namespace {
// The kind of source that somebody looks for who says such words.
struct PreferredKind {
    std::vector<std::string_view> cues;
    std::vector<std::string_view> kinds; // parts of a candidate's kind
    std::vector<std::string_view> path_endings;
    std::string_view path_beginning = {};
};
PreferredKind const PREFERRED_KINDS[] = {
    {{"function", "helper", "method", "struct", "script", "code", "rust", "python", "typescript"},
        {"code", "workaction", "gitdiff"}, {".rs", ".ts", ".tsx", ".js", ".py", ".go", ".java", ".cpp", ".cs", ".sql"}},
    {{"contract", "clause", "indemnity", "liability", "deposition", "redline", "msa", "nda"},
        {"legal", "docx", "pdf", "rtf"}, {".docx", ".pdf", ".dat", ".ptx"}},
    {{"patient", "fhir", "hl7", "dicom", "clinical", "lab", "x12"}, {"clinical", "medicalimaging", "edi"},
        {".hl7", ".ccda", ".dcm"}},
    {{"invoice", "ledger", "bank", "wire", "ofx", "mt940", "camt"}, {"financial", "xlsx", "csv"},
        {".ofx", ".mt940", ".qif", ".xlsx"}},
    {{"diagram", "flowchart", "drawio", "excalidraw", "svg", "schematic", "cad"}, {"diagram", "cadbim"},
        {".drawio", ".svg", ".excalidraw", ".dxf", ".kicad_sch"}},
    {{"meeting", "transcript", "call", "email", "mbox", "invite"}, {"email", "transcript", "contactcalendar"},
        {".eml", ".mbox", ".vtt", ".ics"}},
    {{"tab", "tabs", "website", "browser", "article", "blog"}, {"session", "html"}, {}, "http"},
};

constexpr double RECALL_DECAY = 0.005;
constexpr double PREFERRED_KIND_FACTOR = 1.25;
constexpr double NEAR_FOCUS_FACTOR = 1.18;
constexpr int64_t FOCUS_WINDOW_MS = 30 * MINUTE_MS;
constexpr double ANCHOR_FACTOR = 1.35;

constexpr bool RetrievalCandidate::*FLAGS[] = {&RetrievalCandidate::matches_active_window,
    &RetrievalCandidate::matches_document_scope, &RetrievalCandidate::in_time_window,
    &RetrievalCandidate::matches_project, &RetrievalCandidate::matches_workspace,
    &RetrievalCandidate::matches_filter_tokens, &RetrievalCandidate::is_working_memory_anchor};

double reciprocal(double weight, double k, std::optional<uint64_t> rank)
{
    return rank ? weight / (k + double(*rank)) : 0;
}

TdRrfScoreDetail score(
    RetrievalFusionConfig const& config, FusionQuestion const& question, RetrievalCandidate const& candidate)
{
    std::string const kind = text::ascii_lower(candidate.source_kind);
    double const unit = kind == "workaction" || kind == "decision" ? 7.0 * DAY_MS : config.recency_unit_ms;
    int64_t const time = candidate.timestamp_ms;
    double const age = time > 0 && time < question.now_ms ? double(question.now_ms - time) : 0;

    TdRrfScoreDetail row {.item_id = candidate.item_id,
        .title = candidate.title,
        .fts_rank = candidate.fts_rank,
        .vector_rank = candidate.vector_rank,
        .graph_rank = candidate.graph_rank,
        .fts_reciprocal = reciprocal(config.fts_weight, config.rrf_k, candidate.fts_rank),
        .vector_reciprocal = reciprocal(config.vector_weight, config.rrf_k, candidate.vector_rank),
        .graph_reciprocal = reciprocal(config.graph_weight, config.rrf_k, candidate.graph_rank),
        .recency_decay = std::exp(-(age / unit) * question.decay_rate),
        .is_working_memory_anchor = candidate.is_working_memory_anchor};
    row.rrf_base_score = row.fts_reciprocal + row.vector_reciprocal + row.graph_reciprocal;
    for (size_t i = 0; i < std::size(FLAGS); ++i)
        row.scope_multiplier *= candidate.*FLAGS[i] ? 1 + config.flag_boosts[i] : 1;
    row.scope_multiplier *= candidate.anchor_boost ? ANCHOR_FACTOR : 1;
    row.final_score = row.recency_decay * row.rrf_base_score * row.scope_multiplier;
    return row;
}

void sort_by_score(std::vector<TdRrfScoreDetail>& rows)
{
    std::ranges::stable_sort(rows, [](auto const& a, auto const& b) { return a.final_score > b.final_score; });
}

// What the user was busy with when they came across the thing that they half remember.
struct FocusWindow {
    int64_t start_ms;
    int64_t end_ms;
    std::string_view project;

    bool is_near(RetrievalCandidate const& candidate) const
    {
        std::string_view const own = candidate.project_name ? std::string_view(*candidate.project_name) : "";
        return (candidate.timestamp_ms > 0 && candidate.timestamp_ms >= start_ms - FOCUS_WINDOW_MS
                   && candidate.timestamp_ms <= end_ms + FOCUS_WINDOW_MS)
            || (!text::trim(own).empty() && own == project);
    }
};

bool is_of_kind(RetrievalCandidate const& candidate, PreferredKind const& preferred)
{
    std::string const path = text::ascii_lower(candidate.file_path_or_url);
    return text::contains_any(text::ascii_lower(candidate.source_kind), preferred.kinds)
        || text::ends_with_any(path, preferred.path_endings)
        || (!preferred.path_beginning.empty() && path.starts_with(preferred.path_beginning));
}

void favour_half_remembered(
    std::string_view lowered_question, CandidateSet const& candidates, std::vector<TdRrfScoreDetail>& rows)
{
    auto const preferred = std::ranges::find_if(PREFERRED_KINDS,
        [&](PreferredKind const& kind) { return contains_any_phrase_bounded(lowered_question, kind.cues); });
    std::vector<FocusWindow> windows;
    for (RetrievalCandidate const& candidate : candidates) {
        if (candidate.source_kind == "FocusBlock")
            windows.push_back({candidate.timestamp_ms - FOCUS_WINDOW_MS, candidate.timestamp_ms,
                candidate.project_name ? text::trim(*candidate.project_name) : std::string_view()});
    }
    for (TdRrfScoreDetail& row : rows) {
        RetrievalCandidate const& candidate = *candidates.lookup(row.item_id);
        if (preferred != std::end(PREFERRED_KINDS) && is_of_kind(candidate, *preferred))
            row.final_score *= PREFERRED_KIND_FACTOR;
        if (candidate.source_kind != "FocusBlock"
            && std::ranges::any_of(windows, [&](FocusWindow const& window) { return window.is_near(candidate); }))
            row.final_score *= NEAR_FOCUS_FACTOR;
    }
    sort_by_score(rows);
}
} // namespace

double decay_rate(RetrievalFusionConfig const& config, bool has_start, bool has_end, bool looks_back)
{
    if (has_start)
        return has_end ? 0 : RECALL_DECAY;
    return looks_back ? RECALL_DECAY : config.recency_decay_per_unit;
}

std::vector<TdRrfScoreDetail> fuse(
    RetrievalFusionConfig const& config, FusionQuestion const& question, CandidateSet const& candidates)
{
    std::vector<TdRrfScoreDetail> rows;
    rows.reserve(candidates.size());
    for (RetrievalCandidate const& candidate : candidates)
        rows.push_back(score(config, question, candidate));
    sort_by_score(rows);
    if (question.is_vague_recall)
        favour_half_remembered(question.lowered, candidates, rows);
    return rows;
}

} // namespace vembra::rag
