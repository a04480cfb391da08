#pragma once

#include "rag/candidate.h"
#include "rag/question.h"

#include <span>
#include <string>
#include <string_view>

// Whether something found lies within what the question restricts the search to.
namespace vembra::rag {

// Notes on a candidate how it matches what the question names.
void note_matches(Question const&, VaultReader&, RetrievalCandidate&);

bool restricts_documents(Question const&); // to some of them
bool is_of_time(Question const&, records::DocumentArtifact const&); // known then, and not left alone since before
bool is_wanted(Question const&, RetrievalCandidate const&); // once its matches are noted

// Where an item belongs, as far as its head knows; what it doesn't know is empty.
struct ItemPlace {
    std::string_view root; // of its workspace
    std::string_view project;
    std::string_view path;
    std::string_view title;

    ItemPlace(std::string_view root, std::string_view project, std::string_view path, std::string_view title);
    explicit ItemPlace(RetrievalCandidate const&);
};

// Scopes are folders or names.
bool matches_workspace_scope(ItemPlace const&, std::span<std::string const> scopes);

// Whether the item is what the user's window shows.
bool matches_active_window(ForegroundSample const*, ItemPlace const&);

// Whether it belongs to one of the git branches: by what is recorded with it, or by what its repository has checked
// out.
bool matches_branch_scope(RetrievalCandidate const&, std::span<std::string const> branches);

// The project is one of the scopes, which may be parts of names, or the question speaks of "the … project".
bool matches_project_scope(std::string_view project, std::span<std::string const> scopes);
bool names_project(std::string_view lowered_question, std::string_view project);

bool path_within(std::string_view path, std::string_view outer);

} // namespace vembra::rag
