#include "base/lists.h"
#include "base/text.h"
#include "rag/heads/heads.h"
#include "rag/query/phrases.h"
#include "rag/retrieval.h"

#include <unordered_set>

namespace vembra::rag::heads {

namespace {
using records::DocumentSearchHit;

// What a question is asked with, and not what it is about.
constexpr std::string_view QUESTION_WORDS[] = {"what", "which", "where", "when", "who", "whom", "whose", "why", "how",
    "is", "are", "was", "were", "do", "does", "did", "can", "could", "would", "should", "the", "a", "an", "in", "on",
    "at", "of", "for", "from", "to", "with", "by", "about", "into", "text", "appears", "appear", "saying", "says",
    "said", "listed", "shown", "mentioned", "written", "printed", "read", "reads", "explain", "summarize", "summary",
    "describe", "detail", "details", "file", "files", "document", "documents", "pdf", "image", "scanned", "scan",
    "page", "pages", "please", "find", "show", "tell", "give", "list"};

// They keep their case and punctuation, which the search looks at itself.
std::vector<std::string_view> content_words(std::string_view text)
{
    std::vector<std::string_view> words = text::words(text);
    std::erase_if(words, [](std::string_view word) {
        std::string_view const core = text::trim_unless(word, is_hyphenated_word_char);
        return core.empty() || is_one_of(text::ascii_lower(core), QUESTION_WORDS);
    });
    return words;
}

void append_new(std::vector<DocumentSearchHit>& hits, std::vector<DocumentSearchHit> more)
{
    std::unordered_set<std::string> known;
    for (DocumentSearchHit const& hit : hits)
        known.insert(hit.chunk_id);
    for (DocumentSearchHit& hit : more) {
        if (known.insert(hit.chunk_id).second)
            hits.push_back(std::move(hit));
    }
}
} // namespace

void search_passages(Retrieval& retrieval)
{
    using storage::documents::Match;
    VaultReader& vault = retrieval.vault;
    std::string const& asked = retrieval.search_text;
    size_t const limit = 3 * retrieval.top_k;
    std::vector<std::string_view> const words = content_words(asked);
    std::string const query = text::join(words, " ");
    if (words.size() >= 2 && query != asked)
        retrieval.passages = vault.search_passages(query, retrieval.top_k, Match::Close);
    append_new(retrieval.passages, vault.search_passages(asked, limit, Match::Close));
    // Always these too: a long passage that holds all words by chance is worse than a short one that answers.
    append_new(retrieval.passages, vault.search_passages(asked, limit, Match::Loose, retrieval.words));
}

void search_recalled_passages(Retrieval& retrieval)
{
    RecallCue const& recall = retrieval.recall;
    if (recall.has_recall_phrase && !recall.key_terms.empty() && !retrieval.scope.active_window)
        append_new(retrieval.passages, retrieval.vault.search_passages(recall.key_terms, 2 * retrieval.top_k));
}

} // namespace vembra::rag::heads
