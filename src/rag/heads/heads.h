#pragma once

namespace vembra::rag {
struct Search;
}

// The ways of finding something. Each acts when its own cue stands in the question, and adds what it finds; one that
// fails adds nothing.
namespace vembra::rag::heads {

void find_passages(Search&); // and records that hold the words of the question
void find_in_named_documents(Search&);
void find_by_author(Search&); // "papers by Tolkien"
void find_documents_of_kind(Search&); // "the spreadsheet"
void find_overviews(Search&); // for a summary of everything
void find_sessions(Search&); // windows that the user had in front of them
void find_edits(Search&); // of files
void find_uncommitted_changes(Search&); // in the repositories of the user's projects
void find_focus_blocks(Search&); // pieces of work that took a while
void find_records(Search&); // decisions, notes, meetings, facts and other short records
void find_project_of_that_name(Search&); // where nothing else has it
void find_by_meaning(Search&);
void find_by_graph(Search&); // what is near to the things that the question names

} // namespace vembra::rag::heads
