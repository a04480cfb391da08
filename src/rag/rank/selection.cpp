#include "rag/rank/selection.h"

#include "base/lists.h"
#include "base/text.h"
#include "rag/rank/excerpt.h"
#include "rag/rank/source_rules.h"

#include <algorithm>
#include <map>
#include <set>

namespace vembra::rag {

namespace {
using records::ChatCitation;
using records::DocumentChunkV2;

constexpr size_t MOST_NAMED_PASSAGES = 12;
constexpr size_t MOST_DECISIONS = 3; // beside other sources
constexpr size_t MOST_RESERVED = 2; // for each document that the question names
constexpr std::string_view WITHOUT_CONTEXT[] = {"WorkAction", "Decision", "ProjectIntel"};

struct Entry {
    ChatCitation passage;
    TdRrfScoreDetail detail;
    bool is_decision = false;
};

class Selector {
public:
    explicit Selector(Retrieval& retrieval)
        : m_retrieval(retrieval)
        , m_rules(retrieval)
    {
        for (std::string const& name : retrieval.named_documents())
            m_named.push_back(retrieval.vault.document_names({&name, 1}));
        m_reserved.resize(m_named.size());
        size_t const named = m_named.size();
        m_limit = retrieval.top_k;
        if (named >= 2) {
            m_limit = std::min(std::max(2 * named, retrieval.top_k), MOST_NAMED_PASSAGES);
            m_most_of_source = std::max<size_t>(m_limit / named, 2);
        }
        m_caps_sources = named >= 2 || (named == 0 && retrieval.archetype == TaskArchetype::SummaryGlobal);
    }

    SelectedPassages select(std::vector<TdRrfScoreDetail> const& ranking)
    {
        for (TdRrfScoreDetail const& row : ranking) {
            if (m_selected.size() >= m_limit && m_named.empty())
                break;
            RetrievalCandidate const* const candidate = m_retrieval.candidates.lookup(row.item_id);
            if (candidate && m_rules.admit(*candidate))
                consider(*candidate, row);
        }
        represent_named_documents();
        fill_up();
        return without_repetitions();
    }

private:
    void consider(RetrievalCandidate const& candidate, TdRrfScoreDetail const& row)
    {
        bool const is_full = m_selected.size() >= m_limit;
        if (is_full && !candidate.matches_document_scope)
            return;
        Entry entry {citation_of(candidate, float(row.final_score)), row};
        if (!add_context(candidate, entry.passage))
            return;
        constexpr std::string_view DECISION_TITLES[] = {"Decision:", "Note:"};
        entry.is_decision = m_retrieval.is_cross_source
            && (candidate.source_kind == "Decision" || text::starts_with_any(candidate.title, DECISION_TITLES));
        if (entry.is_decision && !candidate.matches_document_scope && m_decisions >= MOST_DECISIONS) {
            m_spare.push_back(std::move(entry));
            return;
        }
        m_decisions += entry.is_decision;
        if (m_caps_sources) {
            size_t& taken = m_of_source[candidate.artifact_id.value_or(text::ascii_lower(candidate.title))];
            if (taken >= m_most_of_source) {
                m_spare.push_back(std::move(entry));
                return;
            }
            ++taken;
        }
        if (!is_full)
            m_selected.push_back(std::move(entry));
        else
            reserve(std::move(entry));
    }

    // A passage is read with its neighbours, which then need no place of their own. False when it was read already.
    bool add_context(RetrievalCandidate const& candidate, ChatCitation& passage)
    {
        if (!candidate.chunk_id || !candidate.artifact_id || is_one_of(candidate.source_kind, WITHOUT_CONTEXT))
            return true;
        std::optional<DocumentChunkV2> const found = m_retrieval.vault.passage(*candidate.chunk_id);
        if (!found)
            return true;
        std::string const& document = *candidate.artifact_id;
        if (m_read.contains({document, found->chunk_index}) && !m_selected.empty() && candidate.vector_rank != 1U)
            return false;
        auto const around = m_retrieval.vault.passages_around(document, found->chunk_index);
        m_read.emplace(document, found->chunk_index);
        for (DocumentChunkV2 const& read : around)
            m_read.emplace(document, read.chunk_index);
        if (std::string text = excerpt_of(around, *found, m_retrieval.words); !text.empty())
            passage.snippet = std::move(text);
        return true;
    }

    bool matches(size_t name, ChatCitation const& passage) const
    {
        return m_named[name].match(passage.file_path_or_url, passage.title);
    }

    void reserve(Entry entry)
    {
        for (size_t name = 0; name < m_named.size(); ++name) {
            if (m_reserved[name] < MOST_RESERVED && matches(name, entry.passage)) {
                ++m_reserved[name];
                m_for_named.push_back(std::move(entry));
                return;
            }
        }
    }

    // Every document that the question names gets a passage, if need be in place of one that it can spare.
    void represent_named_documents()
    {
        for (size_t name = 0; name < m_named.size(); ++name) {
            auto const of_document = [&](Entry const& entry) { return matches(name, entry.passage); };
            if (std::ranges::any_of(m_selected, of_document))
                continue;
            std::optional<Entry> missing = take_first(m_for_named, of_document);
            if (!missing)
                missing = take_first(m_spare, of_document);
            Entry* const spared = missing ? find_spared() : nullptr;
            if (spared)
                *spared = std::move(*missing);
        }
    }

    template <typename Wanted> static std::optional<Entry> take_first(std::vector<Entry>& entries, Wanted const& wanted)
    {
        auto const found = std::ranges::find_if(entries, wanted);
        if (found == entries.end())
            return std::nullopt;
        Entry entry = std::move(*found);
        entries.erase(found);
        return entry;
    }

    Entry* find_spared()
    {
        std::vector<size_t> counts(m_named.size());
        for (size_t name = 0; name < m_named.size(); ++name)
            counts[name] = size_t(
                std::ranges::count_if(m_selected, [&](Entry const& entry) { return matches(name, entry.passage); }));
        // First only passages of unnamed documents are spared, then also those of named ones that keep another.
        for (size_t const least : {SIZE_MAX, size_t(2)}) {
            for (auto entry = m_selected.rbegin(); entry != m_selected.rend(); ++entry) {
                bool is_needed = false;
                for (size_t name = 0; name < m_named.size(); ++name)
                    is_needed |= matches(name, entry->passage) && counts[name] < least;
                if (!is_needed)
                    return &*entry;
            }
        }
        return nullptr;
    }

    void fill_up()
    {
        for (Entry& entry : m_spare) {
            if (m_selected.size() >= m_limit)
                return;
            if (entry.is_decision && m_decisions >= MOST_DECISIONS)
                continue;
            m_decisions += entry.is_decision;
            m_selected.push_back(std::move(entry));
        }
    }

    SelectedPassages without_repetitions()
    {
        ScopeDirectives const& scope = m_retrieval.scope;
        auto const is_activity = [](ChatCitation const& passage) {
            return passage.source_kind == "Session" || passage.source_kind == "FocusBlock";
        };
        bool const prefers_documents = scope.active_window && !scope.start_ms && !scope.end_ms
            && std::ranges::any_of(m_selected,
                [&](Entry const& entry) { return entry.passage.artifact_id && !is_activity(entry.passage); });
        SelectedPassages result;
        std::set<std::string> seen;
        for (auto& [passage, detail, is_decision] : m_selected) {
            if (prefers_documents && !passage.artifact_id
                && (is_activity(passage) || text::contains(passage.title, ']')))
                continue;
            std::string const key = text::ascii_lower(text::join(
                std::array<std::string_view, 4> {passage.source_kind, passage.title,
                    passage.locator_label ? std::string_view(*passage.locator_label) : "", passage.file_path_or_url},
                std::string_view("\0", 1)));
            if (!seen.insert(key).second)
                continue;
            passage.citation_index = result.passages.size() + 1;
            result.passages.push_back(std::move(passage));
            result.details.push_back(std::move(detail));
        }
        return result;
    }

    Retrieval& m_retrieval;
    SourceRules m_rules;
    std::vector<DocumentNames> m_named; // the documents that the question names
    size_t m_limit = 0;
    size_t m_most_of_source = 2;
    bool m_caps_sources = false;

    std::vector<Entry> m_selected;
    std::vector<Entry> m_for_named; // reserves, in the order found
    std::vector<Entry> m_spare;
    std::vector<size_t> m_reserved; // for each named document
    std::map<std::string, size_t> m_of_source;
    size_t m_decisions = 0;
    std::set<std::pair<std::string, uint32_t>> m_read; // passages of documents
};
} // namespace

SelectedPassages select_passages(Retrieval& retrieval, std::vector<TdRrfScoreDetail> const& ranking)
{
    return Selector(retrieval).select(ranking);
}

} // namespace vembra::rag
