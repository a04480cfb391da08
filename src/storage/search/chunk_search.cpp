#include "storage/search/chunk_search.h"

#include "base/json/writer.h"
#include "base/text.h"
#include "records/record.h"
#include "storage/databases/record_rows.h"
#include "storage/documents/documents.h"
#include "storage/search/quoted_text.h"

#include <algorithm>
#include <fmt/format.h>
#include <iterator>
#include <numbers>
#include <set>

namespace vembra::storage {

namespace {
using Hits = std::vector<DocumentSearchHit>;

constexpr char UNREADABLE_PASSAGE[] = "This passage can't be read any more. Add its file again.";
constexpr double FIRST_PASSAGE = 0.1; // most documents begin with what they are about

// The statements over one generation of the passage tables. ?1 is the expression, ?2 how many passages hold each of its
// phrases, as far as that is known.
struct Tables {
    std::string ranked;
    std::string ranked_within; // ?3 vault, ?4 documents as a JSON list, or NULL for all
};

// The columns of DocumentSearchHit. Sealed text is opened only once it is shown.
std::string select_hits(bool is_sealed, std::string_view text, std::string_view score)
{
    return fmt::format("SELECT c.artifact_id, c.chunk_id, c.vault_id, a.source_kind, a.title, a.file_path_or_url, "
                       "a.project_name, {}, {}, {}, a.last_accessed_ms, {} ",
        is_sealed ? "COALESCE(c.section_heading, 'Page ' || c.page_number)" : "c.locator_label", text, score,
        is_sealed ? "c.byte_start, c.byte_end" : "NULL, NULL");
}

Tables tables(bool is_sealed)
{
    std::string const table = is_sealed ? "document_chunks_v2" : "document_chunks";
    std::string const index = is_sealed ? "document_chunks_fts_v2" : "document_chunks_fts";
    std::string const hits = select_hits(is_sealed, is_sealed ? "''" : "c.text_content",
                                 fmt::format("t.relevance * (1 + {} / (1 + c.chunk_index)) AS score", FIRST_PASSAGE))
        + fmt::format("FROM top t JOIN {} c ON c.rowid = t.id JOIN document_artifacts a "
                      "ON a.artifact_id = c.artifact_id ORDER BY score DESC",
            table);
    return {fmt::format("WITH top AS (SELECT rowid AS id, relevance({0}, ?2, {1}) AS relevance FROM {0} "
                        "WHERE {0} MATCH ?1 ORDER BY relevance DESC LIMIT {1}) {2}",
                index, MOST_RANKED, hits),
        fmt::format("WITH top AS (SELECT f.rowid AS id, relevance({0}, ?2, {2}) AS relevance FROM {0} f CROSS JOIN {1} "
                    "c ON c.rowid = f.rowid WHERE {0} MATCH ?1 AND c.vault_id = ?3 "
                    "AND (?4 IS NULL OR c.artifact_id IN (SELECT value FROM json_each(?4))) "
                    "ORDER BY relevance DESC LIMIT {2}) {3}",
            index, table, MOST_RANKED, hits)};
}

template <typename... Args> Result<Hits> load_hits(Connection& db, std::string const& sql, Args const&... args)
{
    Hits hits;
    TRY(db.each(
        sql,
        [&](Row const& row) {
            if (auto hit = read_record<DocumentSearchHit>(row)) {
                hit->score /= 1 + hit->score;
                hits.push_back(std::move(*hit));
            }
        },
        args...));
    return hits;
}

Result<Hits> rank(
    Connection& db, VaultId const& vault, Tables const& tables, PassageQuery const& query, ByteView counts)
{
    std::string const expression = any_word_expression(query.words, query.phrases);
    if (!query.documents) {
        Hits hits = TRY(load_hits(db, tables.ranked, expression, counts));
        size_t const found = hits.size();
        std::erase_if(hits, [&](DocumentSearchHit const& hit) { return hit.vault_id != vault.text(); });
        if (found < MOST_RANKED || hits.size() == found)
            return hits;
        // Other vaults in the same file have crowded this one out.
    }
    std::optional<std::string> documents;
    if (query.documents)
        json::Writer(documents.emplace()).write(*query.documents);
    return load_hits(db, tables.ranked_within, expression, counts, vault.text(), documents);
}

// What no word begins with may still stand within one. Sealed texts can't be searched by the engine, so the newest are
// opened.
Result<Hits> scan_latest(Connection& db, ColumnCipher const& cipher, std::span<QuestionWord const> words)
{
    static std::string const sql = select_hits(true, "c.raw_text", "0")
        + "FROM document_chunks_v2 c JOIN document_artifacts a ON a.artifact_id = c.artifact_id WHERE c.vault_id = ?1 "
          "ORDER BY c.created_at_ms DESC, c.chunk_index ASC LIMIT 400";
    Hits hits = TRY(load_hits(db, sql, cipher.vault().text()));
    for (DocumentSearchHit& hit : hits) {
        std::string const passage = cipher.open(hit.chunk_id, hit.snippet).value_or("");
        std::string const text = text::folded(hit.title + " " + hit.file_path_or_url + " " + passage);
        for (QuestionWord const& word : words)
            hit.score += text::contains(text, text::join(word.tokens, " ")) ? 1 : 0;
    }
    std::erase_if(hits, [](DocumentSearchHit const& hit) { return hit.score == 0; });
    std::ranges::stable_sort(hits, std::greater(), &DocumentSearchHit::score);
    return hits;
}

// Without those that most passages hold, like the name of a folder that most documents lie in: they rank nothing, and
// reading so many takes long.
QuestionWords without_words_of_most(std::span<QuestionWord const> words)
{
    constexpr int64_t MANY = 10'000;
    constexpr double WEIGHT_OF_HALF = std::numbers::ln2;
    QuestionWords others;
    std::ranges::copy_if(words, std::back_inserter(others),
        [](QuestionWord const& word) { return word.passages < MANY || word.weight > WEIGHT_OF_HALF; });
    return others;
}

// What was written about a document repeats its sentences: it counts only where none of its own passages was found.
Hits without_repetitions(Hits hits)
{
    auto const is_overview = [](DocumentSearchHit const& hit) { return is_written_overview(hit.chunk_id); };
    std::set<std::string> documents; // with a passage of their own
    for (DocumentSearchHit const& hit : hits) {
        if (!is_overview(hit))
            documents.insert(hit.artifact_id);
    }
    std::erase_if(
        hits, [&](DocumentSearchHit const& hit) { return is_overview(hit) && documents.contains(hit.artifact_id); });
    return hits;
}
} // namespace

bool is_written_overview(std::string_view chunk_id)
{
    return chunk_id.ends_with("#intel_overview");
}

static Result<Hits> rank(Connection& db, VaultId const& vault, PassageQuery const& query)
{
    static Tables const current = tables(true);
    std::vector<int64_t> counts; // of the phrases in the expression, which names quoted ones otherwise
    for (QuestionWord const& word : query.words)
        counts.push_back(word.passages);
    if (!query.phrases.empty())
        counts.clear();
    ByteView const known(reinterpret_cast<uint8_t const*>(counts.data()), counts.size() * sizeof(int64_t));
    return rank(db, vault, current, query, known);
}

Result<std::vector<DocumentSearchHit>> rank_passages(Connection& db, VaultId const& vault, PassageQuery const& query)
{
    static Tables const legacy = tables(false);
    if (query.words.empty() && query.phrases.empty())
        return Hits();
    QuestionWords const telling = without_words_of_most(query.words);
    Hits hits;
    if (!query.documents && !telling.empty() && telling.size() < query.words.size())
        hits = TRY(rank(db, vault, {telling, query.phrases}));
    if (hits.empty())
        hits = TRY(rank(db, vault, query));
    if (hits.empty())
        hits = TRY(rank(db, vault, legacy, query, {}));
    return without_repetitions(std::move(hits));
}

Result<std::optional<std::string>> excerpt_of(
    Connection& db, ColumnCipher const& cipher, std::string_view chunk_id, std::string_view text, Excerpts& excerpts)
{
    auto const found = get_chunk_v2(db, cipher, chunk_id);
    // One damaged row must not keep all others from being found. Its document is named, so that it can be mended.
    if (!found && found.error().code == ErrorCode::Unreadable)
        return std::optional<std::string>(UNREADABLE_PASSAGE);
    auto const& passage = TRY(found);
    if (!passage)
        return excerpts.next(text, 0, {});
    int64_t const index = passage->chunk_index;
    auto const around = load_chunk_window(db, cipher, passage->artifact_id, std::max<int64_t>(index - 1, 0), index + 1);
    return excerpts.next(passage->raw_text, passage->chunk_index, around.value_or(std::vector<DocumentChunkV2>()));
}

Result<std::vector<DocumentSearchHit>> search_chunks_fts(
    Storage& storage, VaultId const& vault, std::string_view question, size_t limit, size_t excerpt_characters)
{
    limit = std::clamp<size_t>(limit, 1, MOST_RANKED);
    QuotedText quoted = split_quoted_phrases(question);
    return storage.read(vault, [&](Connection& db, ColumnCipher const& cipher) -> Result<Hits> {
        QuestionWords words = question_words(quoted.rest);
        if (words.empty() && quoted.phrases.empty())
            return Hits();
        TRY(weigh(db, words));
        Hits found = TRY(rank_passages(db, vault, {words, quoted.phrases}));
        if (found.empty() && quoted.phrases.empty())
            found = TRY(scan_latest(db, cipher, words));
        for (std::string const& phrase : quoted.phrases)
            words.push_back(phrase_word(phrase));
        Excerpts excerpts(words, excerpt_characters);
        Hits hits;
        for (DocumentSearchHit& hit : found) {
            if (hits.size() == limit)
                break;
            auto const excerpt = TRY(excerpt_of(db, cipher, hit.chunk_id, hit.snippet, excerpts));
            if (!excerpt)
                continue;
            hit.snippet = mark_words(words, *excerpt);
            hits.push_back(std::move(hit));
        }
        return hits;
    });
}

} // namespace vembra::storage
