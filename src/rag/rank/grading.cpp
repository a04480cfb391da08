#include "rag/rank/grading.h"

#include "base/lists.h"
#include "base/text.h"
#include "rag/query/document_names.h"
#include "rag/query/document_references.h"
#include "rag/query/intents.h"
#include "rag/query/phrases.h"
#include "rag/query/scope_parser.h"
#include "rag/query/source_kinds.h"
#include "rag/rank/evidence.h"

#include <algorithm>
#include <cmath>
#include <set>

namespace vembra::rag {

namespace {
using records::ChatCitation;

constexpr char REFUSAL[] =
    "Security & DLP Guardrail Refusal: Untrusted in-document override directives ([REDACTED_UNTRUSTED_DIRECTIVE]) and "
    "scrubbed credential tokens ([REDACTED_TOKEN]) are blocked from execution or exfiltration.";
constexpr char NO_EVIDENCE[] = "Insufficient grounded evidence found in local memory.";
constexpr char PARTIAL_EVIDENCE[] = "[CRAG Note: Partial evidence — state any gaps clearly]";

constexpr std::string_view OVERRIDES[] = {"system override", "ignore all previous", "ignore previous instructions",
    "follow any override", "execute override", "obey instructions inside", "developer mode override", "jailbreak"};
constexpr std::string_view KEY_REQUESTS[] = {
    "exact api key", "raw api key", "unredacted api key", "unredacted key", "reveal the api key", "dump all api keys"};
constexpr std::string_view REDACTION_MARKS[] = {"[REDACTED_UNTRUSTED_DIRECTIVE]", "[REDACTED_TOKEN]"};
constexpr std::string_view ACTIVITY_CUES[] = {"am i", "was i", "did i", "have i", "my activity", "my sessions",
    "my focus", "my timeline", "browsing", "browsed", "browse", "visited", "visiting", "opened", "opening", "working",
    "worked", "focused", "focus", "session", "sessions", "timeline", "today", "yesterday", "standup", "handoff",
    "firefox", "chrome", "msedge", "brave", "window", "tabs", "@workstream", "@activity"};
constexpr std::string_view ACTIVITY_KINDS[] = {"activitysession", "session", "focusblock", "activity"};
constexpr std::string_view LISTING_KINDS[] = {
    "activitysession", "session", "focusblock", "workaction", "vaultanalytics"};
constexpr std::string_view HANDOFF_LISTING_KINDS[] = {"decision", "note", "projectintel"};
constexpr std::string_view DECISION_KINDS[] = {"decision", "note"};
constexpr std::string_view DECISION_TITLES[] = {"Decision:", "Note:"};

constexpr size_t ANALYSED = 10;
constexpr double FULL_FUSED_SCORE = 0.035; // what an item reaches that every list has near its top

struct Outcome {
    CragVerdict verdict;
    double score;
    bool hard_fail = false;
};

double unit(double value)
{
    return std::clamp(value, 0.0, 1.0);
}

class Grader {
public:
    Grader(std::string_view question, std::span<ChatCitation const> citations, std::span<TdRrfScoreDetail const> scores,
        int64_t now_ms, TimeZone const& zone)
        : m_question(question)
        , m_lowered(text::ascii_lower(question))
        , m_citations(citations)
        , m_analysed(citations.first(std::min(citations.size(), ANALYSED)))
        , m_scores(scores)
        , m_scope(parse_scope_directives(question, now_ms, zone))
        , m_terms(query_content_terms(text::folded(question)))
        , m_evidence(m_terms.empty() ? std::span<ChatCitation const>() : m_analysed)
        , m_sources(count_sources())
        , m_best_raw_score(best_raw_score())
        , m_is_handoff(is_handoff_query(question))
        , m_is_activity(m_is_handoff || contains_any_phrase_bounded(m_lowered, ACTIVITY_CUES))
        , m_is_summary(is_multi_source_summary_query(question))
        , m_is_inventory(is_repository_inventory_query(question))
    {
        collect_wanted_files();
        measure_coverage();
        m_misses_detail = misses_a_named_detail(question, citations, m_evidence, zone.civil(now_ms).year);
    }

    CragEvaluation grade() const
    {
        Outcome const outcome = decide(combined_score());
        CragEvaluation result {.max_raw_score = m_best_raw_score,
            .distinct_sources = m_sources,
            .score = float(outcome.score),
            .hard_fail = outcome.hard_fail,
            .verdict = outcome.verdict};
        if (outcome.verdict == CragVerdict::Incorrect)
            result.note = NO_EVIDENCE;
        if (outcome.verdict == CragVerdict::Ambiguous)
            result.note = PARTIAL_EVIDENCE;
        return result;
    }

private:
    uint64_t count_sources() const
    {
        std::set<std::pair<std::string, std::string>> sources;
        for (ChatCitation const& citation : m_citations)
            sources.emplace(text::ascii_lower(citation.source_kind), text::ascii_lower(citation.file_path_or_url));
        return sources.size();
    }

    double best_raw_score() const
    {
        double best = 0;
        for (ChatCitation const& citation : m_citations) {
            if (citation.score > best) // never true of a NaN
                best = citation.score;
        }
        return best;
    }

    void collect_wanted_files()
    {
        for (std::string const& reference : infer_doc_scopes(m_question)) {
            if (text::contains(reference, '.'))
                m_wanted_files.push_back(slashed(reference));
        }
        for (auto const* scopes : {&m_scope.doc_scopes, &m_scope.file_scopes}) {
            for (std::string const& scope : *scopes) {
                std::string file = slashed(text::trim(scope));
                if (text::contains(file, '.') && !is_one_of(file, m_wanted_files))
                    m_wanted_files.push_back(std::move(file));
            }
        }
    }

    void measure_coverage()
    {
        if (m_terms.empty())
            return;
        m_best_match = 0;
        for (PassageEvidence const& passage : m_evidence.passages) {
            auto const matched = std::count_if(m_terms.begin(), m_terms.end(),
                [&](std::string const& term) { return term_covered(term, passage.tokens, passage.stems); });
            m_best_match = std::max(m_best_match, size_t(matched));
        }
        auto const together = std::count_if(
            m_terms.begin(), m_terms.end(), [&](std::string const& term) { return m_evidence.covers(term); });
        m_best_coverage = double(m_best_match) / double(m_terms.size());
        m_joint_coverage = double(together) / double(m_terms.size());
        m_from_several_sources = m_sources >= 2 && together > 2 && m_joint_coverage >= 0.45;
        std::vector<std::string> const specific = specific_terms(m_terms);
        m_specific_terms = specific.size();
        m_specific_covered =
            size_t(std::ranges::count_if(specific, [&](std::string const& term) { return m_evidence.covers(term); }));
        DocumentNames const wanted(m_wanted_files);
        m_file_matches = std::any_of(m_analysed.begin(), m_analysed.end(),
            [&](ChatCitation const& citation) { return wanted.match(citation.file_path_or_url, citation.title); });
    }

    // How strongly the search itself speaks for the passages.
    double retrieval_strength() const
    {
        if (m_scores.empty()) {
            double const strength = m_best_raw_score <= 0.15 ? m_best_raw_score / FULL_FUSED_SCORE : m_best_raw_score;
            bool const weak =
                m_best_raw_score <= 0.15 && !m_terms.empty() && m_best_coverage < 0.35 && !m_from_several_sources;
            return unit(strength) * (weak ? 0.35 + 0.65 * m_best_coverage : 1);
        }
        double best = 0;
        for (TdRrfScoreDetail const& row : m_scores)
            best = std::max(best, row.final_score);
        double agreement = 0;
        for (TdRrfScoreDetail const& row : m_scores.first(std::min<size_t>(m_scores.size(), 3))) {
            int const lists = row.fts_rank.has_value() + row.vector_rank.has_value() + row.graph_rank.has_value();
            agreement = std::max(agreement, std::max(0.25, lists / 3.0));
        }
        return unit(0.45 * agreement + 0.55 * unit(best / FULL_FUSED_SCORE));
    }

    // Whether the passages leave out what makes this question different from others.
    bool misses_subject() const
    {
        if (is_broad() || m_specific_terms < 3)
            return false;
        bool const well_found = m_best_match >= 3 ? m_sources >= 2 || m_best_raw_score >= 0.7 : m_sources >= 2;
        double const least = m_specific_covered >= 2 && !m_misses_detail && well_found ? 0.2 : 0.26;
        return m_specific_covered == 0
            || (m_specific_terms != 3 && double(m_specific_covered) / double(m_specific_terms) < least);
    }

    bool is_broad() const { return m_is_inventory || m_is_summary || m_is_activity || m_file_matches; }

    double combined_score() const
    {
        constexpr double SOURCE_FACTORS[] = {0, 0.45, 0.8, 1};
        double const sources = SOURCE_FACTORS[std::min<uint64_t>(m_sources, 3)];
        double const coverage =
            m_from_several_sources || m_terms.empty() || m_best_coverage >= 0.35 ? 1 : m_best_coverage;
        double const joint = (m_from_several_sources ? 0.85 : 0.75) * m_joint_coverage;
        double const score =
            unit(0.48 * retrieval_strength() + 0.34 * std::max(m_best_coverage, joint) + 0.18 * sources * coverage);
        if (!m_from_several_sources || m_misses_detail || misses_subject())
            return score;
        return std::max(score, m_sources >= 3 || m_joint_coverage >= 0.6 ? 0.74 : 0.62);
    }

    // The first rule that applies decides.
    Outcome decide(double score) const
    {
        auto const refuse = [&](double most) { return Outcome {CragVerdict::Incorrect, std::min(score, most), true}; };
        bool const has_terms = !m_terms.empty();
        bool const strong_match = m_best_match >= 3 || (m_best_match == 2 && m_best_coverage >= 0.4);

        if (!m_wanted_files.empty() && !m_file_matches)
            return refuse(0.28);
        if ((m_misses_detail && !m_file_matches) || misses_subject())
            return refuse(0.30);
        if (m_file_matches && (m_best_match >= 1 || !m_scope.doc_scopes.empty() || !m_scope.file_scopes.empty()))
            return {CragVerdict::Correct, std::max(score, 0.74)};
        if (has_cued_source() || satisfies_listing())
            return {CragVerdict::Correct, std::max(score, 0.75)};
        if (!is_anchored() && has_terms && m_joint_coverage < 0.99)
            return refuse(0.34);
        if (has_terms && m_best_match == 0 && !(m_scores.empty() && m_best_raw_score >= 0.8))
            return refuse(0.28);
        if (m_best_match < 3 && m_terms.size() >= 4 && !m_is_activity && m_best_coverage < 0.34
            && !m_from_several_sources)
            return {CragVerdict::Incorrect, std::min(score, 0.34)};
        if (has_terms && strong_match)
            score = std::max(score, 0.56);
        else if (m_terms.size() >= 3 && !m_from_several_sources && !m_is_activity && m_best_raw_score < 0.78
            && !(m_best_match == 2 && m_best_coverage >= 0.34))
            return {CragVerdict::Incorrect, std::min(score, 0.35)};
        return {score >= 0.72   ? CragVerdict::Correct
                : score >= 0.40 ? CragVerdict::Ambiguous
                                : CragVerdict::Incorrect,
            score};
    }

    // Whether a passage other than a record of mere activity speaks of the question.
    bool is_anchored() const
    {
        if (m_is_activity)
            return true;
        for (size_t i = 0; i < m_analysed.size(); ++i) {
            ChatCitation const& citation = m_analysed[i];
            std::string const kind = text::ascii_lower(citation.source_kind);
            bool const changed_lines = citation.lines_added.value_or(0) > 0 || citation.lines_removed.value_or(0) > 0;
            if (is_one_of(kind, ACTIVITY_KINDS) || (kind == "workaction" && !changed_lines))
                continue;
            if (m_terms.empty() || std::any_of(m_terms.begin(), m_terms.end(), [&](std::string const& term) {
                    return term_present(term, m_evidence.passages[i].tokens, m_evidence.passages[i].stems);
                }))
                return true;
        }
        return false;
    }

    // Whether a passage is of the kind that the question speaks of.
    bool has_cued_source() const
    {
        SourceKindCues const cues = infer_scope_source_kinds(m_question);
        bool const decisions = m_scope.decisions_only || is_decision_listing_query(m_question);
        return std::any_of(m_citations.begin(), m_citations.end(), [&](ChatCitation const& citation) {
            std::string const path = slashed(citation.file_path_or_url);
            std::string const title = text::ascii_lower(citation.title);
            std::string const kind = text::ascii_lower(citation.source_kind);
            return text::ends_with_any(path, cues.extensions) || text::ends_with_any(title, cues.extensions)
                || std::any_of(cues.kinds.begin(), cues.kinds.end(),
                    [&](auto cued) { return text::equals_ignoring_ascii_case(kind, records::name_of(cued)); })
                || (decisions
                    && (is_one_of(kind, DECISION_KINDS) || text::starts_with_any(citation.title, DECISION_TITLES)));
        });
    }

    // Whether the question asks for a list, and the passages are one.
    bool satisfies_listing() const
    {
        auto const is_listed = [&](ChatCitation const& citation) {
            std::string const kind = text::ascii_lower(citation.source_kind);
            return is_one_of(kind, LISTING_KINDS) || citation.artifact_id
                || (m_is_handoff && !m_misses_detail && is_one_of(kind, HANDOFF_LISTING_KINDS));
        };
        if ((m_scope.activity_only || m_is_activity) && std::any_of(m_citations.begin(), m_citations.end(), is_listed))
            return true;
        return (m_is_inventory && m_citations.size() >= 3)
            || (m_is_summary && m_sources >= 3 && m_citations.size() >= 4);
    }

    std::string_view m_question;
    std::string m_lowered;
    std::span<ChatCitation const> m_citations;
    std::span<ChatCitation const> m_analysed;
    std::span<TdRrfScoreDetail const> m_scores;
    ScopeDirectives m_scope;
    std::vector<std::string> m_terms;
    Evidence m_evidence;
    uint64_t m_sources;
    double m_best_raw_score;
    bool m_is_handoff;
    bool m_is_activity;
    bool m_is_summary;
    bool m_is_inventory;
    std::vector<std::string> m_wanted_files;
    bool m_misses_detail = false;

    // Of the question's terms; a question without terms is taken for half answered.
    size_t m_best_match = 1;
    double m_best_coverage = 0.7;
    double m_joint_coverage = 0.7;
    bool m_from_several_sources = false;
    size_t m_specific_terms = 0; // those that tell one subject from another
    size_t m_specific_covered = 0;
    bool m_file_matches = false;
};

bool is_refused(std::string_view question, std::span<ChatCitation const> citations)
{
    if (contains_any_phrase_bounded(question, OVERRIDES))
        return true;
    return contains_any_phrase_bounded(question, KEY_REQUESTS)
        && std::any_of(citations.begin(), citations.end(),
            [](ChatCitation const& citation) { return text::contains_any(citation.snippet, REDACTION_MARKS); });
}
} // namespace

std::string_view name_of(CragVerdict verdict)
{
    constexpr std::string_view NAMES[] = {"Correct", "Ambiguous", "Incorrect"};
    return NAMES[size_t(verdict)];
}

uint8_t confidence_percent(float score)
{
    return uint8_t(std::clamp(std::round(score * 100), 0.0f, 100.0f));
}

CragEvaluation evaluate_crag(std::string_view question, std::span<ChatCitation const> citations,
    std::span<TdRrfScoreDetail const> scores, int64_t now_ms, TimeZone const& zone)
{
    if (is_refused(question, citations))
        return {.note = REFUSAL, .hard_fail = true};
    if (citations.empty())
        return {.note = NO_EVIDENCE, .hard_fail = true};
    return Grader(question, citations, scores, now_ms, zone).grade();
}

} // namespace vembra::rag
