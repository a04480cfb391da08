#pragma once

namespace vembra::rag {
struct Retrieval;
}

// The ways of finding something. Each looks at the question and adds what it finds; one that fails or doesn't apply
// adds nothing.
namespace vembra::rag::heads {

// Passages of documents. They run in this order, for the later ones look at what the earlier ones found.
void search_passages(Retrieval&);
void inject_named_documents(Retrieval&); // the best of every document that the question names
void inject_topic_documents(Retrieval&); // of documents named after what it is about
void inject_kind_documents(Retrieval&); // of documents of the kind that it speaks of, or of each repository
void inject_coverage_documents(Retrieval&); // of each kind, for a report over everything
void inject_sparse_result_documents(Retrieval&); // of documents that say it in slightly other words
void search_recalled_passages(Retrieval&); // once more, by what the user remembers
void scan_scoped_documents(Retrieval&); // the beginning of every document that a directive names
void scan_overviews(Retrieval&); // for a summary of everything
void scan_recent_documents(Retrieval&); // where nothing else was found

// Windows that the user had in front of them.
void search_sessions(Retrieval&);

// Passages become candidates.
void add_passage_candidates(Retrieval&);
void add_session_candidates(Retrieval&);

// Numbers what was found by words, in the order in which it was found.
void assign_lexical_ranks(Retrieval&);

void search_vectors(Retrieval&); // by meaning

// Whatever a head has added: with files or branches named, nothing else counts.
void remove_out_of_scope(Retrieval&);

} // namespace vembra::rag::heads
