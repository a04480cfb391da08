#include "base/text.h"
#include "rag/heads/heads.h"
#include "rag/heads/passage_hits.h"
#include "rag/retrieval.h"
#include "storage/documents/documents.h"

#include <algorithm>

namespace vembra::rag::heads {

namespace {
using records::DocumentArtifact;
using records::DocumentSourceKind;

bool is_from_web(DocumentArtifact const& document)
{
    return document.source_kind == DocumentSourceKind::UiaViewport || document.source_kind == DocumentSourceKind::Html
        || document.source_kind == DocumentSourceKind::Mhtml || document.file_path_or_url.starts_with("http://")
        || document.file_path_or_url.starts_with("https://");
}
} // namespace

void scan_scoped_documents(Retrieval& retrieval)
{
    std::vector<std::string> const& scopes = retrieval.scope.doc_scopes;
    if (scopes.empty())
        return;
    DocumentNames const names = retrieval.vault.document_names(scopes);
    for (DocumentArtifact const& document : retrieval.vault.documents()) {
        if (names.match(document.file_path_or_url, document.title)
            || std::ranges::any_of(scopes, [&](std::string const& scope) {
                   return text::equals_ignoring_ascii_case(scope, document.artifact_id);
               }))
            std::ranges::move(new_first_hits(retrieval, document, std::max<size_t>(retrieval.top_k, 6), 0.96F),
                std::back_inserter(retrieval.passages));
    }
}

void scan_overviews(Retrieval& retrieval)
{
    if (retrieval.archetype != TaskArchetype::SummaryGlobal || retrieval.names_documents()
        || retrieval.scope.active_window || retrieval.is_file_edit || retrieval.is_decision_listing)
        return;
    size_t const wanted = std::max<size_t>(retrieval.top_k, 8);
    auto const overviews = retrieval.vault.read_rows([&](storage::Connection& db, storage::ColumnCipher const& cipher) {
        return storage::documents::load_artifacts_with_chunks(db, cipher, int64_t(4 * wanted), wanted);
    });
    for (auto const& [document, passage] : overviews) {
        if (contains_passage(retrieval.passages, passage.chunk_id))
            continue;
        retrieval.passages.push_back(
            hit_of(document, passage, text::first_chars(passage.raw_text, SNIPPET_CHARACTERS), 0.9F));
        if (!passage.section_heading)
            retrieval.passages.back().locator_label = "Overview";
    }
}

void scan_recent_documents(Retrieval& retrieval)
{
    constexpr size_t MOST_LOOKED_AT = 12;
    constexpr size_t MOST_DOCUMENTS = 3;
    constexpr size_t SHORT_SNIPPET = 350;
    constexpr std::string_view CUES[] = {"document", "paper"};
    ScopeDirectives const& scope = retrieval.scope;
    if (!retrieval.passages.empty()
        || !(scope.docs_only || scope.code_only || scope.web_only || retrieval.is_cross_source
            || text::contains_any(retrieval.lowered_search_text, CUES)))
        return;
    std::vector<DocumentArtifact> const& documents = retrieval.vault.documents();
    size_t taken = 0;
    for (size_t i = 0; i < std::min(documents.size(), MOST_LOOKED_AT) && taken < MOST_DOCUMENTS; ++i) {
        if ((scope.code_only && documents[i].source_kind != DocumentSourceKind::Code)
            || (scope.web_only && !is_from_web(documents[i])))
            continue;
        auto hits = new_first_hits(retrieval, documents[i], 2, 0.95F, SHORT_SNIPPET);
        taken += !hits.empty();
        std::ranges::move(hits, std::back_inserter(retrieval.passages));
    }
}

} // namespace vembra::rag::heads
