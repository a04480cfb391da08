#pragma once

#include "base/time.h"

#include <cstdint>
#include <functional>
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

// A path in the question restricts it only to a folder that is known; "/v1/clip" may be something else.
using KnowsFolder = std::function<bool(std::string_view path)>;
ScopeDirectives parse_scope_directives(
    std::string_view question, int64_t now_ms, TimeZone const& zone, KnowsFolder const& = {});

} // namespace vembra::rag
