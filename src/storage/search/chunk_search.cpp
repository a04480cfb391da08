#include "storage/search/chunk_search.h"

#include "base/log.h"
#include "base/text.h"
#include "records/record.h"
#include "storage/databases/record_rows.h"
#include "storage/search/query_terms.h"
#include "storage/search/quoted_text.h"
#include "storage/search/snippet.h"

#include <algorithm>
#include <cmath>
#include <fmt/format.h>

namespace vembra::storage::documents {

namespace {

// One run of the full-text index, from strict to loose. It is made only while there are no more hits than `only_up_to`.
struct Step {
    std::optional<std::string> expression;
    double weight;
    size_t only_up_to;
    std::string long_words = {}; // what matches it matches this too, which is settled sooner
};

struct ChunkSearchPlan {
    ChunkSearchPlan(std::string_view question, size_t limit, Match, std::span<QuestionWord const> weighed);

    std::string_view question;
    Match match;
    std::span<QuestionWord const> weighed;
    size_t limit;
    size_t fetch; // more than the limit when a quoted phrase will remove some
    bool has_quoted_phrase;
    std::string focus_phrase; // in lower case
    bool has_terms = false;
    std::vector<Step> steps; // for close matches
    std::vector<std::string> plain_terms; // for the search without the index
    Highlighter highlighter;
};

// A hit whose snippet is still the passage's whole text, sealed or open.
struct Found {
    DocumentSearchHit hit;
    bool is_open;
    bool mentions_phrase = false;
};

// The statements over one generation of the passage tables.
struct Tables {
    explicit Tables(bool is_sealed);

    bool is_sealed;
    std::string has_match; // ?1 expression
    std::string by_expression; // ?1 expression, ?2 limit: ranks without looking at the vaults, which is faster
    std::string by_expression_and_vault; // ?1 expression, ?2 limit, ?3 vault
    std::string by_title; // ?1 vault, ?2 pattern, ?3 pattern without separators, ?4 limit
    std::string in_vault; // ?1 vault; its passages, to which more conditions are added
    std::string latest; // ?1 vault; for sealed ones
};

} // namespace

// For each two of the terms, so that a passage that lacks the others is still found.
static std::string pairs_of(std::vector<std::string> const& terms)
{
    std::vector<std::string> pairs;
    for (size_t i = 0; i < terms.size(); ++i) {
        for (size_t j = i + 1; j < terms.size(); ++j)
            pairs.push_back(fmt::format("({} AND {})", terms[i], terms[j]));
    }
    return text::join(pairs, " OR ");
}

// A word of up to three letters begins many others, and to gather all passages that hold one of those takes longer than
// to see that none holds the longer words. Empty where that would save nothing.
static std::string all_long_words(std::string_view question)
{
    constexpr size_t SHORTEST_TERM = std::string_view("\"word\"*").size();
    std::vector<std::string> terms = fts_query_terms(question);
    bool const has_short =
        std::erase_if(terms, [](std::string const& term) { return term.size() < SHORTEST_TERM; }) > 0;
    return has_short && terms.size() > 1 ? text::join(terms, " AND ") : "";
}

ChunkSearchPlan::ChunkSearchPlan(
    std::string_view question, size_t wanted, Match match, std::span<QuestionWord const> weighed)
    : question(question)
    , match(match)
    , weighed(weighed)
    , limit(std::clamp<size_t>(wanted, 1, 50))
    , fetch(limit)
    , has_quoted_phrase(!split_quoted_phrases(question).phrases.empty())
    , focus_phrase(text::ascii_lower(query_focus_phrase(question)))
    , highlighter(question)
{
    if (has_quoted_phrase)
        fetch = std::clamp<size_t>(2 * limit, 20, 60);
    auto const all_terms = fts_and_expression(question);
    if (!all_terms)
        return;
    has_terms = true;
    steps.push_back({all_terms, 1.0, SIZE_MAX, all_long_words(question)});
    if (std::string const words = text::join(fts_word_terms(question, 2, 3), " AND ");
        !words.empty() && words != *all_terms)
        steps.push_back({words, 0.9, 2});
    if (auto const terms = fts_word_terms(question, 3, 5); terms.size() > 2)
        steps.push_back({pairs_of(terms), 0.87, 0});
    plain_terms = has_quoted_phrase ? std::vector {focus_phrase} : like_search_terms(question);
    constexpr size_t LONGEST_PLAIN_TERM = 1000; // the engine refuses very long patterns
    std::erase_if(plain_terms,
        [](std::string const& term) { return text::char_len(term) < 2 || term.size() > LONGEST_PLAIN_TERM; });
}

Tables::Tables(bool is_sealed)
    : is_sealed(is_sealed)
{
    std::string const table = is_sealed ? "document_chunks_v2" : "document_chunks";
    std::string const index = is_sealed ? "document_chunks_fts_v2" : "document_chunks_fts";
    std::string const text = is_sealed ? "c.raw_text" : "c.text_content";
    // The columns of DocumentSearchHit.
    auto const select = [&](std::string_view rank, std::string_view from) {
        return fmt::format("SELECT c.artifact_id, c.chunk_id, c.vault_id, a.source_kind, a.title, a.file_path_or_url, "
                           "a.project_name, {}, {}, {}, a.last_accessed_ms, {} FROM {} "
                           "JOIN document_artifacts a ON a.artifact_id = c.artifact_id ",
            is_sealed ? "COALESCE(c.section_heading, 'Page ' || c.page_number)" : "c.locator_label", text, rank,
            is_sealed ? "c.byte_start, c.byte_end" : "NULL, NULL", from);
    };
    std::string const ranked =
        select("t.relevance", "top t JOIN " + table + " c ON c.rowid = t.id") + "ORDER BY t.relevance ASC";
    has_match = fmt::format("SELECT EXISTS(SELECT 1 FROM {0} WHERE {0} MATCH ?1)", index);
    // The engine's own "rank" column is the same number, but sorts every match with all places of its words.
    by_expression = fmt::format("WITH top AS (SELECT rowid AS id, bm25({0}) AS relevance FROM {0} WHERE {0} MATCH ?1 "
                                "ORDER BY relevance ASC LIMIT ?2) {1}",
        index, ranked);
    by_expression_and_vault = fmt::format(
        "WITH top AS (SELECT f.rowid AS id, bm25({0}) AS relevance FROM {0} f CROSS JOIN {1} c ON c.rowid = f.rowid "
        "WHERE {0} MATCH ?1 AND c.vault_id = ?3 ORDER BY relevance ASC LIMIT ?2) {2}",
        index, table, ranked);
    in_vault = select("0.95", table + " c") + "WHERE c.vault_id = ?1 ";
    constexpr std::string_view WITHOUT_SEPARATORS =
        "LOWER(REPLACE(REPLACE(REPLACE(REPLACE({}, ' ', ''), '-', ''), '_', ''), '.', '')) LIKE ?3 ESCAPE '\\'";
    // The documents first: there are far fewer of them than of passages. The plus sign keeps the engine to that
    // order.
    by_title = select("0.95", table + " c")
        + "WHERE +c.vault_id = ?1 AND c.chunk_index = 0 AND c.artifact_id IN (SELECT a.artifact_id "
          "FROM document_artifacts a WHERE LOWER(a.title) LIKE ?2 ESCAPE '\\' "
          "OR LOWER(a.file_path_or_url) LIKE ?2 ESCAPE '\\' OR "
        + fmt::format(WITHOUT_SEPARATORS, "a.title") + " OR " + fmt::format(WITHOUT_SEPARATORS, "a.file_path_or_url")
        + ") LIMIT ?4";
    latest = in_vault + "ORDER BY c.created_at_ms DESC, c.chunk_index ASC LIMIT 400";
}

template <typename... Args>
static Result<std::vector<Found>> run(
    Connection& db, Tables const& tables, double weight, std::string const& sql, Args const&... args)
{
    std::vector<Found> found;
    TRY(db.each(
        sql,
        [&](Row const& row) {
            auto hit = read_record<DocumentSearchHit>(row);
            if (!hit)
                return;
            // The engine's rank is negative, and lower is better.
            double const relevance = std::abs(double(hit->score));
            hit->score = float(weight * relevance / (1 + relevance));
            found.push_back({std::move(*hit), !tables.is_sealed});
        },
        args...));
    return found;
}

static void merge(std::vector<Found>& found, std::vector<Found> more, size_t limit)
{
    for (Found& next : more) {
        bool const is_known =
            std::ranges::any_of(found, [&](Found const& known) { return known.hit.chunk_id == next.hit.chunk_id; });
        if (!is_known && found.size() < limit)
            found.push_back(std::move(next));
    }
}

static Result<std::vector<Found>> run_step(
    Connection& db, Tables const& tables, ChunkSearchPlan const& plan, Step const& step, std::string const& vault)
{
    auto found = TRY(run(db, tables, step.weight, tables.by_expression, *step.expression, plan.fetch));
    size_t const fetched = found.size();
    std::erase_if(found, [&](Found const& one) { return one.hit.vault_id != vault; });
    if (fetched < plan.fetch || found.size() == fetched)
        return found;
    // Other vaults in the same file have crowded this one out.
    return run(db, tables, step.weight, tables.by_expression_and_vault, *step.expression, plan.fetch, vault);
}

// Matches passages that hold any of the terms, but not for the sake of words that stand nearly everywhere: to rank all
// those passages takes long and changes little.
static Result<Step> loosest_step(Connection& db, Tables const& tables, ChunkSearchPlan const& plan)
{
    std::optional<std::string> any_term = fts_or_expression(plan.question); // none for a single term
    if (tables.is_sealed && !plan.has_quoted_phrase && (any_term || plan.match == Match::Loose)) {
        std::vector<QuestionWord> words(plan.weighed.begin(), plan.weighed.end());
        if (words.empty())
            words = TRY(weigh_question_words(db, plan.question));
        if (std::string expression = any_word_expression(words); !expression.empty())
            any_term = std::move(expression);
    }
    return Step {std::move(any_term), 0.85, 0};
}

static Result<std::vector<Found>> find_by_index(
    Connection& db, Tables const& tables, ChunkSearchPlan const& plan, std::string const& vault)
{
    std::vector<Found> found;
    for (Step const& step : plan.steps) {
        if (plan.match == Match::Loose || !step.expression || found.size() > step.only_up_to)
            continue;
        if (step.long_words.empty() || TRY(db.one<bool>(tables.has_match, step.long_words)))
            merge(found, TRY(run_step(db, tables, plan, step, vault)), plan.fetch);
    }
    if (!found.empty() || plan.match == Match::Close)
        return found;
    Step const loosest = TRY(loosest_step(db, tables, plan));
    return loosest.expression ? run_step(db, tables, plan, loosest, vault) : found;
}

static Result<void> open_text(ColumnCipher const& cipher, Found& found)
{
    if (!found.is_open)
        found.hit.snippet = TRY(cipher.open(found.hit.chunk_id, found.hit.snippet));
    found.is_open = true;
    return {};
}

// Sealed texts can't be searched by the engine, so the newest are opened, as far as is needed.
static Result<std::vector<Found>> scan_latest(
    Connection& db, ColumnCipher const& cipher, Tables const& tables, ChunkSearchPlan const& plan)
{
    auto latest = TRY(run(db, tables, 0.9, tables.latest, cipher.vault().text()));
    std::vector<Found> found;
    for (std::string const& term : plan.plain_terms) {
        for (size_t i = 0; i < latest.size() && found.size() < plan.limit; ++i) {
            TRY(open_text(cipher, latest[i]));
            if (text::contains_ignoring_ascii_case(latest[i].hit.snippet, term))
                merge(found, {latest[i]}, plan.limit);
        }
    }
    return found;
}

// Reads every open text once, whatever the number of terms: what holds the first of them comes first.
static Result<std::vector<Found>> scan_all(
    Connection& db, Tables const& tables, ChunkSearchPlan const& plan, std::string const& vault)
{
    if (plan.plain_terms.empty())
        return std::vector<Found>();
    std::vector<std::string> patterns;
    std::vector<std::string> conditions;
    std::string order;
    for (std::string const& term : plan.plain_terms) {
        patterns.push_back(like_pattern(term));
        conditions.push_back(fmt::format("c.text_content LIKE ?{} ESCAPE '\\'", patterns.size() + 2));
        order += fmt::format("WHEN {} THEN {} ", conditions.back(), patterns.size());
    }
    return run(db, tables, 0.9,
        fmt::format("{}AND ({}) ORDER BY CASE {}END, c.chunk_index LIMIT ?2", tables.in_vault,
            text::join(conditions, " OR "), order),
        vault, plan.limit, patterns);
}

static Result<std::vector<Found>> find_without_index(
    Connection& db, ColumnCipher const& cipher, Tables const& tables, ChunkSearchPlan const& plan)
{
    std::string const& vault = cipher.vault().text();
    std::vector<Found> found;
    for (std::string const& term : plan.plain_terms) {
        std::string compact = term;
        if (!term.starts_with('.'))
            std::erase_if(compact, [](char c) { return text::contains(" -_.", c); });
        // A term of separators alone would match every document.
        std::string const pattern = like_pattern(term);
        std::string const compact_pattern = compact.empty() ? pattern : like_pattern(compact);
        if (found.size() < plan.limit)
            merge(found, TRY(run(db, tables, 0.95, tables.by_title, vault, pattern, compact_pattern, plan.limit)),
                plan.limit);
    }
    if (!found.empty())
        return found;
    return tables.is_sealed ? scan_latest(db, cipher, tables, plan) : scan_all(db, tables, plan, vault);
}

static Result<std::vector<DocumentSearchHit>> finish(
    ColumnCipher const& cipher, ChunkSearchPlan const& plan, std::vector<Found> found)
{
    for (Found& one : found) {
        TRY(open_text(cipher, one));
        auto const mentions = [&](std::string const& text) {
            return contains_whole_word(text::ascii_lower(text), plan.focus_phrase);
        };
        one.mentions_phrase =
            mentions(one.hit.title) || mentions(one.hit.file_path_or_url) || mentions(one.hit.snippet);
        one.hit.score += one.mentions_phrase ? 2.0F : 0.0F;
    }
    if (plan.has_quoted_phrase)
        std::erase_if(found, [](Found const& one) { return !one.mentions_phrase; });
    std::ranges::stable_sort(found, [](Found const& a, Found const& b) { return a.hit.score > b.hit.score; });
    std::vector<DocumentSearchHit> hits;
    for (size_t i = 0; i < std::min(found.size(), plan.limit); ++i) {
        found[i].hit.snippet = plan.highlighter.snippet(found[i].hit.snippet);
        hits.push_back(std::move(found[i].hit));
    }
    return hits;
}

Result<std::vector<DocumentSearchHit>> search_chunks_fts(Storage& storage, VaultId const& vault,
    std::string_view question, size_t limit, Match match, std::span<QuestionWord const> weighed)
{
    static Tables const current(true);
    static Tables const legacy(false);
    ChunkSearchPlan const plan(question, limit, match, weighed);
    if (!plan.has_terms)
        return std::vector<DocumentSearchHit>();
    return storage.read(
        vault, [&](Connection& db, ColumnCipher const& cipher) -> Result<std::vector<DocumentSearchHit>> {
            for (Tables const* tables : {&current, &legacy}) {
                auto found = find_by_index(db, *tables, plan, vault.text());
                if (!found && tables == &legacy)
                    return fail(std::move(found).error());
                // A damaged index of the newer passages leaves the older ones to search.
                if (!found) {
                    log::warn("vembra_storage", "[FTS5 v2 prepare error]: {}", found.error().message);
                    continue;
                }
                if (found->empty() && match != Match::Close)
                    found = TRY(find_without_index(db, cipher, *tables, plan));
                auto hits = TRY(finish(cipher, plan, std::move(*found)));
                if (!hits.empty())
                    return hits;
            }
            return std::vector<DocumentSearchHit>();
        });
}

} // namespace vembra::storage::documents
