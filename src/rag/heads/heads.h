#pragma once

namespace vembra::rag {
struct Retrieval;
}

// The ways of finding something. Each looks at the question and adds what it finds; one that fails or doesn't apply
// adds nothing.
namespace vembra::rag::heads {

// Passages of documents. They run in this order, for the later ones look at what the earlier ones found.
void search_passages(Retrieval&);
void search_recalled_passages(Retrieval&); // once more, by what the user remembers

// Passages become candidates.
void add_passage_candidates(Retrieval&);

// Numbers what was found by words, in the order in which it was found.
void assign_lexical_ranks(Retrieval&);

} // namespace vembra::rag::heads
