#pragma once

#include <string_view>

// Paths that are no documents of a person: caches, logs, editor storage, lock files.
namespace vembra::resolver {

bool is_ignored_path(std::string_view lower_case_path);
bool is_document_path(std::string_view path); // neither ignored nor a log or picture

} // namespace vembra::resolver
