#pragma once

#include "base/time.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace vembra::rag {

// What a question restricts the search to: its "@" directives, the documents it names, the time it speaks of.
struct ScopeDirectives {
    std::optional<int64_t> start_ms;
    std::optional<int64_t> end_ms;
    std::string clean_query; // the question without its directives
    std::vector<std::string> doc_scopes;
    std::vector<std::string> file_scopes;
    std::vector<std::string> project_scopes;
    std::vector<std::string> workspace_scopes; // names or folders
    std::vector<std::string> branch_scopes;
    bool active_window = false;
    bool current_workspace = false;
    bool docs_only = false;
    bool code_only = false;
    bool web_only = false;
    bool activity_only = false;
    bool decisions_only = false;

    bool is_given() const; // whether it restricts anything
    bool operator==(ScopeDirectives const&) const = default;
};

ScopeDirectives parse_scope_directives(std::string_view question, int64_t now_ms, TimeZone const& zone);

// The directives as they were written that hold for each part of a question too: all but those that name a document.
std::string carried_directives(std::string_view question);

} // namespace vembra::rag
