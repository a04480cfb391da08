#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace vembra::graph {

struct WorkspaceModule {
    std::string name; // as its language writes it: "graph::entities", "app.views"
    std::string path; // of its file, in the workspace
    std::vector<std::string> functions; // that others can call

    bool operator==(WorkspaceModule const&) const = default;
};

bool is_module_file(std::string_view path); // source code in a language whose modules are known here

// What a source file is as a module, and the modules that it declares to lie elsewhere.
std::vector<WorkspaceModule> modules_of(std::string_view path, std::string_view text);

} // namespace vembra::graph
