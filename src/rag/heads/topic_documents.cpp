#include "base/lists.h"
#include "base/text.h"
#include "rag/heads/heads.h"
#include "rag/heads/passage_hits.h"
#include "rag/rank/overview_passage.h"
#include "rag/retrieval.h"

#include <algorithm>

namespace vembra::rag::heads {

namespace {
using records::DocumentArtifact;
using records::DocumentChunkV2;
using records::DocumentSearchHit;

constexpr size_t MOST_DOCUMENTS = 3;
constexpr size_t PASSAGES_OF_EACH = 2;
constexpr std::string_view TOKEN_PUNCTUATION = "!'(),.:;?[]\"`";
constexpr std::string_view TOPIC_STOP_WORDS[] = {"explain", "describe", "summarize", "compare", "detail", "details",
    "training", "working", "works", "work", "project", "projects", "paper", "papers", "document", "documents", "file",
    "files", "code", "script", "scripts", "function", "method", "model", "models", "system", "using", "about", "where",
    "which", "there", "their", "these", "those", "couple", "weeks", "reading", "main", "themes", "across", "authors",
    "author", "python", "rust", "javascript", "typescript", "the", "and", "for", "our", "how", "with", "from", "this",
    "that"};
constexpr std::string_view PROJECT_NOUNS[] = {
    "project", "projects", "repo", "repository", "crate", "module", "package"};
constexpr std::string_view PATH_STOP_WORDS[] = {"the", "and", "for", "src", "lib", "mod", "bin", "app", "step", "test",
    "main", "index", "init", "config", "utils", "file", "page", "part", "item", "data", "note", "notes", "doc", "docs",
    "web", "txt", "pdf"};

// Short words are topics only where they look like names: "GPT4", "the api project", "std::map".
std::vector<std::string> topic_terms(std::string_view question)
{
    std::vector<std::string_view> const tokens = text::words(question);
    std::vector<std::string> terms;
    for (size_t i = 0; i < tokens.size(); ++i) {
        std::string_view const token = text::trim_chars(tokens[i], TOKEN_PUNCTUATION);
        std::string_view const next =
            i + 1 < tokens.size() ? text::trim_unless(tokens[i + 1], text::is_letter_or_number) : "";
        bool const may_be_short = is_one_of(text::ascii_lower(next), PROJECT_NOUNS) || text::contains(token, '.')
            || text::contains(token, "::");
        for (std::string_view word : text::alphanumeric_runs(token)) {
            bool const looks_like_name =
                std::ranges::any_of(word, [](char c) { return text::is_ascii_digit(c) || text::is_ascii_upper(c); });
            std::string lowered = text::ascii_lower(word);
            size_t const shortest = may_be_short ? 3 : looks_like_name ? 4 : 5;
            if (word.size() >= shortest && !is_one_of(lowered, TOPIC_STOP_WORDS))
                terms.push_back(std::move(lowered));
        }
    }
    return terms;
}

std::vector<std::string> words_of_file_name(std::string_view path)
{
    std::string_view name = text::file_name(path);
    name = name.substr(0, name.rfind('.'));
    std::vector<std::string> words;
    for (std::string_view word : text::alphanumeric_runs(name)) {
        std::string lowered = text::ascii_lower(word);
        if (lowered.size() >= 3 && !is_one_of(lowered, PATH_STOP_WORDS))
            words.push_back(std::move(lowered));
    }
    return words;
}

struct TopicDocument {
    DocumentArtifact const* document;
    bool is_of_named_project;
    size_t hits;
};

std::vector<TopicDocument> find_documents(Retrieval& retrieval, std::vector<std::string> const& terms)
{
    std::vector<std::string_view> const question_words = text::alphanumeric_runs(retrieval.lowered_search_text);
    std::vector<TopicDocument> found;
    for (DocumentArtifact const& document : retrieval.vault.documents()) {
        if (!is_retrievable_artifact(document))
            continue;
        std::vector<std::string> const words = words_of_file_name(document.file_path_or_url);
        auto const hits = std::ranges::count_if(terms, [&](std::string const& term) { return is_one_of(term, words); });
        std::string const project = text::ascii_lower(document.project_name.value_or(""));
        bool const is_of_named_project = project.size() >= 3 && is_one_of(project, question_words);
        if (hits > 0)
            found.push_back({&document, is_of_named_project, size_t(hits)});
    }
    std::ranges::stable_sort(found, [](TopicDocument const& a, TopicDocument const& b) {
        return std::tuple(a.is_of_named_project, a.hits) > std::tuple(b.is_of_named_project, b.hits);
    });
    return found;
}

std::vector<DocumentChunkV2 const*> by_topic(
    std::vector<DocumentChunkV2> const& passages, std::vector<std::string> const& terms)
{
    using Ranked = std::tuple<bool, ptrdiff_t, size_t>; // written overview, terms missed, place
    std::vector<Ranked> ranked;
    for (DocumentChunkV2 const& passage : passages) {
        std::string const lowered = text::ascii_lower(passage.raw_text);
        auto const hits =
            std::ranges::count_if(terms, [&](std::string const& term) { return text::contains(lowered, term); });
        ranked.emplace_back(text::contains(passage.raw_text, WRITTEN_OVERVIEW_TITLE), -hits, ranked.size());
    }
    std::ranges::sort(ranked);
    std::vector<DocumentChunkV2 const*> sorted;
    for (Ranked const& one : ranked)
        sorted.push_back(&passages[std::get<2>(one)]);
    return sorted;
}
} // namespace

void inject_topic_documents(Retrieval& retrieval)
{
    if (retrieval.names_documents() || retrieval.scope.active_window || retrieval.is_file_edit
        || (retrieval.is_decision_listing && !retrieval.is_cross_source))
        return;
    std::vector<std::string> const terms = topic_terms(retrieval.search_text);
    std::vector<TopicDocument> found = find_documents(retrieval, terms);
    found.resize(std::min(found.size(), MOST_DOCUMENTS));
    std::vector<DocumentSearchHit> chosen;
    for (auto const& [document, is_of_named_project, hits] : found) {
        retrieval.topic_documents.insert(document->artifact_id);
        auto passages = by_topic(retrieval.vault.passages_of(document->artifact_id), terms);
        passages.resize(std::min(passages.size(), PASSAGES_OF_EACH));
        for (DocumentChunkV2 const* passage : passages) {
            if (!contains_passage(chosen, passage->chunk_id))
                chosen.push_back(hit_of(*document, *passage, text::first_chars(passage->raw_text, SNIPPET_CHARACTERS),
                    is_of_named_project ? 0.97F : 0.92F));
        }
    }
    put_first(std::move(chosen), retrieval.passages);
}

} // namespace vembra::rag::heads
