#pragma once

#include "rag/retrieval.h"

namespace vembra::rag {

// Whether a question wants an item at all: it lies within its scopes and is of the kind that it asks for.
class SourceRules {
public:
    explicit SourceRules(Retrieval const&);
    bool admit(RetrievalCandidate const&) const;

private:
    bool is_in_scope(RetrievalCandidate const&) const;
    bool is_of_wanted_type(RetrievalCandidate const&) const;
    bool fits_intent(RetrievalCandidate const&) const;

    Retrieval const& m_retrieval;
    bool m_has_project_overview;
};

bool is_sign_in_page(std::string_view url);

} // namespace vembra::rag
