#include "base/lists.h"
#include "base/text.h"
#include "rag/heads/heads.h"
#include "rag/heads/passage_hits.h"
#include "rag/query/terms.h"
#include "rag/retrieval.h"

#include <algorithm>

namespace vembra::rag::heads {

namespace {
using records::DocumentArtifact;
using records::DocumentChunkV2;

constexpr size_t FEW_PASSAGES = 2;
constexpr size_t ENOUGH_PASSAGES = 6;
constexpr size_t LONG_WORD = 5;
constexpr size_t SHORTEST_SIMILAR = 6;
constexpr std::string_view FILLER_WORDS[] = {"which", "where", "about", "their", "there", "these", "those", "explain",
    "describe", "summarize", "compare", "manage"};

std::vector<std::string_view> long_words(std::string_view text)
{
    std::vector<std::string_view> words = text::alphanumeric_runs(text);
    std::erase_if(words, [](std::string_view word) { return word.size() < LONG_WORD; });
    return words;
}

// Looks only at words that begin alike, as similar ones do: thousands of passages are read for one question.
bool has_similar_word(std::string_view lowered, std::string_view keyword)
{
    for (size_t at = 0; (at = lowered.find(keyword[0], at)) != lowered.npos; ++at) {
        if (at > 0 && text::is_letter_or_number(text::character_before(lowered, at).value))
            continue;
        size_t end = at;
        while (end < lowered.size() && text::is_letter_or_number(text::character_at(lowered, end).value))
            end += text::character_at(lowered, end).length;
        if (end - at >= LONG_WORD && fuzzy_term_equal(keyword, lowered.substr(at, end - at)))
            return true;
    }
    return false;
}

// How many of the keywords a text has, also with a slip of the pen.
ptrdiff_t count_similar(std::string_view lowered, std::vector<std::string_view> const& keywords)
{
    return std::ranges::count_if(keywords, [&](std::string_view keyword) {
        return text::contains(lowered, keyword)
            || (keyword.size() >= SHORTEST_SIMILAR && has_similar_word(lowered, keyword));
    });
}
} // namespace

void inject_sparse_result_documents(Retrieval& retrieval)
{
    std::vector<std::string_view> keywords = long_words(retrieval.lowered_search_text);
    std::erase_if(keywords, [](std::string_view word) { return is_one_of(word, FILLER_WORDS); });
    if (retrieval.passages.size() > FEW_PASSAGES || retrieval.scope.active_window || retrieval.is_file_edit
        || keywords.size() < 2)
        return;
    for (DocumentArtifact const& document : retrieval.vault.documents()) {
        if (!is_retrievable_artifact(document))
            continue;
        for (DocumentChunkV2 const& passage : retrieval.vault.passages_of(document.artifact_id)) {
            if (contains_passage(retrieval.passages, passage.chunk_id))
                continue;
            std::string const lowered = text::ascii_lower(document.title + " " + passage.raw_text);
            if (count_similar(lowered, keywords) < 2)
                continue;
            retrieval.passages.push_back(
                hit_of(document, passage, text::first_chars(passage.raw_text, SNIPPET_CHARACTERS), 0.9F));
            if (retrieval.passages.size() >= ENOUGH_PASSAGES)
                return;
        }
    }
}

} // namespace vembra::rag::heads
