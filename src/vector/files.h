#pragma once

#include <filesystem>
#include <string>
#include <string_view>

namespace vembra::vector {

// A name as one component of a file name. Whatever had to be changed gets a digest of the whole name behind it, so that
// two names never share a file.
std::string file_safe_component(std::string_view name);

// Overwrites a file with zeros, then deletes it. Best effort: a caller can't do anything about a failure.
void secure_delete_file(std::filesystem::path const&);

// Tells whether a text has been embedded before: 64 hexadecimal digits, stored beside its vector.
std::string embedded_text_digest(std::string_view text);

} // namespace vembra::vector
