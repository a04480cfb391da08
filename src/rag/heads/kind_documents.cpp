#include "base/lists.h"
#include "base/text.h"
#include "rag/heads/heads.h"
#include "rag/heads/passage_hits.h"
#include "rag/query/document_names.h"
#include "rag/query/intents.h"
#include "rag/query/source_kinds.h"
#include "rag/retrieval.h"

#include <algorithm>
#include <set>

namespace vembra::rag::heads {

namespace {
using records::DocumentArtifact;
using records::DocumentSearchHit;
using records::DocumentSourceKind;

constexpr size_t MOST_REPOSITORIES = 12;
constexpr size_t ENOUGH_PASSAGES = 10;
constexpr std::string_view FINANCIAL_TITLES[] = {"1040", "tax", "financial", "bank", "xbrl", "ofx"};

bool is_of_kind(DocumentArtifact const& document, SourceKindCues const& cues)
{
    std::string const path = slashed(document.file_path_or_url);
    std::string const title = text::ascii_lower(document.title);
    auto const lists = [&](DocumentSourceKind kind) { return is_one_of(kind, cues.kinds); };
    return text::ends_with_any(path, cues.extensions) || text::ends_with_any(title, cues.extensions)
        || lists(document.source_kind)
        || (lists(DocumentSourceKind::FinancialLedger) && text::contains_any(title, FINANCIAL_TITLES));
}

std::string repository_of(DocumentArtifact const& document)
{
    constexpr std::string_view FOLDER = "/repos/";
    std::string const& path = document.file_path_or_url;
    if (size_t const at = path.find(FOLDER); at != path.npos) {
        size_t const begin = at + FOLDER.size();
        return path.substr(begin, path.find('/', begin) - begin);
    }
    return document.source_kind == DocumentSourceKind::Code ? text::ascii_lower(document.project_name.value_or(""))
                                                            : "";
}
} // namespace

void inject_kind_documents(Retrieval& retrieval)
{
    SourceKindCues const cues = infer_scope_source_kinds(retrieval.search_text);
    bool const has_cues = !cues.extensions.empty() || !cues.kinds.empty();
    bool const is_inventory = is_repository_inventory_query(retrieval.question);
    if (!is_inventory && (!has_cues || retrieval.names_documents()))
        return;
    std::set<std::string> repositories;
    std::vector<DocumentSearchHit> chosen;
    for (DocumentArtifact const& document : retrieval.vault.documents()) {
        if (!is_inventory && chosen.size() >= ENOUGH_PASSAGES)
            break;
        std::string repository = is_inventory ? repository_of(document) : "";
        bool const represents_repository = !repository.empty() && repositories.size() < MOST_REPOSITORIES
            && repositories.insert(std::move(repository)).second;
        if (!represents_repository && !is_of_kind(document, cues))
            continue;
        size_t const count = represents_repository ? 1 : 2;
        std::ranges::move(new_first_hits(retrieval, document, count, 0.95F), std::back_inserter(chosen));
    }
    put_first(std::move(chosen), retrieval.passages);
}

void inject_coverage_documents(Retrieval& retrieval)
{
    bool const is_handoff = retrieval.is_handoff;
    if ((!is_handoff && !is_multi_source_summary_query(retrieval.question)) || retrieval.scope.active_window)
        return;
    size_t const most = is_handoff ? 4 : 6;
    std::set<DocumentSourceKind> covered;
    size_t added = 0;
    for (DocumentArtifact const& document : retrieval.vault.documents()) {
        if (added == most)
            return;
        if (!is_retrievable_artifact(document) || (!is_handoff && covered.contains(document.source_kind)))
            continue;
        auto hits = new_first_hits(retrieval, document, 1, 0.93F);
        if (hits.empty())
            continue;
        retrieval.passages.push_back(std::move(hits[0]));
        covered.insert(document.source_kind);
        ++added;
    }
}

} // namespace vembra::rag::heads
