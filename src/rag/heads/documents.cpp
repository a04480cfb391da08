#include "storage/documents/documents.h"
#include "base/lists.h"
#include "base/text.h"
#include "rag/heads/heads.h"
#include "rag/heads/records.h"
#include "rag/query/document_names.h"
#include "rag/query/phrases.h"
#include "rag/query/source_kinds.h"
#include "rag/scope_checks.h"
#include "rag/search.h"

#include <algorithm>
#include <iterator>

namespace vembra::rag::heads {

namespace {
using records::DocumentArtifact;
using records::DocumentSearchHit;
using DocumentIds = std::vector<std::string>;

constexpr size_t PASSAGES_OF_DOCUMENT = 3; // where a question tells no more than which document

template <typename Predicate> DocumentIds documents_that(Search& search, Predicate const& predicate)
{
    DocumentIds ids;
    for (DocumentArtifact const& document : search.vault.documents()) {
        if (predicate(document))
            ids.push_back(document.artifact_id);
    }
    return ids;
}

std::vector<RetrievalCandidate> candidates_of(std::vector<DocumentSearchHit> const& hits)
{
    std::vector<RetrievalCandidate> candidates;
    for (DocumentSearchHit const& hit : hits)
        candidates.push_back(candidate_of(hit));
    return candidates;
}

void add_best_passages(Search& search, storage::QuestionWords const& words, std::optional<DocumentIds> documents)
{
    search.add(candidates_of(search.vault.rank_passages({.words = words, .documents = std::move(documents)})));
}

// What a document says of itself: its opening, then what it calls its abstract or summary, then what follows.
std::vector<records::DocumentChunkV2> first_to_read(Search& search, std::string const& document)
{
    constexpr size_t MOST_READ = 200;
    constexpr std::string_view SUMMARIES[] = {
        "abstract", "summary", "overview", "zusammenfassung", "überblick", "résumé", "resumen"};
    std::vector<records::DocumentChunkV2> passages = search.vault.first_passages_of(document, MOST_READ);
    std::erase_if(passages, [](auto const& passage) { return storage::is_written_overview(passage.chunk_id); });
    std::ranges::stable_sort(passages, {}, [&](records::DocumentChunkV2 const& passage) {
        bool const is_summary = text::contains_any(text::lower(passage.section_heading.value_or("")), SUMMARIES);
        return passage.chunk_index == 0 ? 0 : is_summary ? 1 : 2;
    });
    passages.resize(std::min(passages.size(), PASSAGES_OF_DOCUMENT));
    return passages;
}

void add_first_passages(Search& search, DocumentIds const& documents)
{
    std::vector<RetrievalCandidate> first;
    for (DocumentArtifact const& document : search.vault.documents()) {
        if (first.size() >= search.top_k || !is_one_of(document.artifact_id, documents))
            continue;
        for (records::DocumentChunkV2 const& passage : first_to_read(search, document.artifact_id))
            first.push_back(candidate_of(document, passage));
    }
    search.add(std::move(first));
}

// Empty when nothing restricts the search.
std::optional<DocumentIds> documents_in_scope(Search& search)
{
    if (!restricts_documents(search.question))
        return std::nullopt;
    return documents_that(search, [&](DocumentArtifact const& document) {
        RetrievalCandidate candidate = candidate_of(document);
        note_matches(search.question, search.vault, candidate);
        return is_of_time(search.question, document) && is_wanted(search.question, candidate);
    });
}
} // namespace

void find_passages(Search& search)
{
    if (search.question.lists && !search.candidates.empty())
        return; // the list of what was asked for is the answer
    std::optional<DocumentIds> const documents = documents_in_scope(search);
    std::vector<RetrievalCandidate> found =
        candidates_of(search.vault.rank_passages({.words = search.question.words, .documents = documents}));
    // Nothing but directives was said, or their documents say it in other words.
    if (documents && !documents->empty() && found.empty() && search.candidates.empty())
        add_first_passages(search, *documents);
    std::ranges::move(records_about(search), std::back_inserter(found));
    std::ranges::stable_sort(found, std::greater(), &RetrievalCandidate::prior_score);
    search.add(std::move(found));
}

void find_in_named_documents(Search& search)
{
    Question const& question = search.question;
    if (question.names.empty())
        return;
    DocumentIds const documents = documents_that(search, [&](DocumentArtifact const& document) {
        return question.named.match(document.file_path_or_url, document.title)
            || is_one_of(document.artifact_id, question.scope.doc_scopes);
    });
    if (documents.empty())
        return;
    // "Summarize this document": the whole of it is asked for.
    if (question.task.archetype == TaskArchetype::SummaryGlobal)
        add_first_passages(search, documents);
    size_t const before = search.candidates.size();
    if (!question.lists)
        add_best_passages(search, question.subject(), documents);
    if (search.candidates.size() == before)
        add_first_passages(search, documents);
}

// What somebody wrote goes before what speaks of them.
void find_by_author(Search& search)
{
    constexpr std::string_view CUES[] = {"by", "wrote", "author", "authors", "von"};
    if (!contains_any_phrase_bounded(search.question.text, CUES))
        return;
    DocumentIds written;
    for (auto const& [id, author] : search.vault.authors()) {
        storage::QuestionWord const family_name = storage::phrase_word(author.substr(author.rfind(' ') + 1));
        if (!storage::find_words({&family_name, 1}, search.question.search_text).empty())
            add_new(written, id);
    }
    std::vector<RetrievalCandidate> openings;
    for (DocumentArtifact const& document : search.vault.documents()) {
        if (openings.size() == search.top_k || !is_one_of(document.artifact_id, written))
            continue;
        for (records::DocumentChunkV2 const& passage : search.vault.first_passages_of(document.artifact_id, 1))
            openings.push_back(candidate_of(document, passage));
    }
    search.add(std::move(openings));
}

void find_documents_of_kind(Search& search)
{
    SourceKindCues const cues = infer_scope_source_kinds(search.question.search_text);
    if ((cues.extensions.empty() && cues.kinds.empty()) || !search.question.named.empty())
        return;
    DocumentIds const documents = documents_that(search, [&](DocumentArtifact const& document) {
        return text::ends_with_any(slashed(document.file_path_or_url), cues.extensions)
            || is_one_of(document.source_kind, cues.kinds);
    });
    if (!documents.empty())
        add_best_passages(search, search.question.words, documents);
}

void find_overviews(Search& search)
{
    Question const& question = search.question;
    if (question.task.archetype != TaskArchetype::SummaryGlobal || !question.named.empty()
        || question.scope.active_window)
        return;
    auto const overviews = search.vault.read_rows([&](storage::Connection& db, storage::ColumnCipher const& cipher) {
        return storage::load_artifacts_with_chunks(db, cipher, int64_t(4 * search.top_k), search.top_k);
    });
    std::vector<RetrievalCandidate> found;
    for (auto const& [document, passage] : overviews)
        found.push_back(candidate_of(document, passage));
    search.add(std::move(found));
}

} // namespace vembra::rag::heads
