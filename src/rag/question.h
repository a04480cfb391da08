#pragma once

#include "rag/find_passages.h"
#include "rag/query/document_names.h"
#include "rag/vault_reader.h"

#include <string>
#include <string_view>
#include <vector>

namespace vembra::rag {

// What a question asks for. It is understood once, before anything is looked for.
struct Question {
    std::string text;
    std::string lowered;
    ForegroundSample const* foreground;
    int64_t now_ms;
    int64_t today_ms; // midnight

    ScopeDirectives scope;
    bool restricts_time; // by a directive, or because it is about the user's work then
    bool is_about_own_work; // what the user did
    bool lists; // all of a time or of a kind, whatever the words
    bool lists_time; // all that the user did
    TaskClassification task;
    std::string search_text; // what is looked for
    storage::QuestionWords words; // of it, with what they weigh
    std::vector<std::string> names; // of documents; those of directives needn't exist
    DocumentNames named; // the documents that it speaks of
    DocumentNames files; // those that it is restricted to
    std::optional<std::string> this_document; // which the user has before them, and no other

    bool asks_for_something() const; // that the memory may hold
    // The words that aren't names of documents, unless there are no others: those say where to look, not what for.
    storage::QuestionWords subject() const;
};

Question understand(RagEngineContext const&, VaultReader&, std::string_view text, ForegroundSample const*);

// One of the questions that a compound one asks. The same directives hold, without the documents that they name.
Question part_of(Question const&, VaultReader&, std::string_view part);

} // namespace vembra::rag
