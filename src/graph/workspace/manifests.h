#pragma once

#include <string>
#include <string_view>
#include <vector>

// The names of the packages that a manifest's text declares, in its order. Anything may stand in the text; names can
// come twice.
namespace vembra::graph {

std::vector<std::string> parse_cargo_dependencies(std::string_view cargo_toml);
std::vector<std::string> parse_package_json_dependencies(std::string_view package_json);
std::vector<std::string> parse_pyproject_dependencies(std::string_view pyproject_toml);

// The folders that belong to a Cargo workspace, relative to it; "crates/*" stands for several.
std::vector<std::string> parse_cargo_members(std::string_view cargo_toml);

} // namespace vembra::graph
