#include "graph/workspace/workspace_graph.h"

#include "base/text.h"

#include <fmt/format.h>

namespace vembra::graph {

using Relation = GraphDraft::Relation;
using Thing = GraphDraft::Thing;

static bool names_function(std::string_view component)
{
    return component.ends_with("()") || text::starts_with_any(component, {"fn ", "def "})
        || text::contains(component, "::");
}

GraphDraft extract_workspace_graph(VaultId const& vault, WorkspaceFacts const& facts,
    records::NeuralWorkspaceIntelligence const& intelligence, int64_t now_ms)
{
    GraphDraft draft({vault, now_ms, now_ms, std::nullopt});
    std::string const& name = intelligence.project_name;
    Thing const project = draft.add("proj", "Project", name, intelligence.executive_summary);
    auto const add = [&](std::string_view prefix, std::string_view type, std::string_view item, std::string summary,
                         Relation const& relation, Thing const& owner) {
        if (text::trim(item).empty())
            return owner;
        Thing const thing = draft.add(prefix, type, item, std::move(summary));
        draft.relate(owner, relation, thing);
        return thing;
    };

    for (std::string const& component : intelligence.components_or_artifacts) {
        bool const is_function = names_function(text::trim(component));
        add(is_function ? "fn" : "concept", is_function ? "Function" : "Concept", component,
            fmt::format("Component/Function in {}", name),
            {"comp", is_function ? "CONTAINS_FUNCTION" : "REFERENCES", 1.2f}, project);
    }
    for (std::string const& tool : intelligence.tech_stack_and_tools)
        add("dep", "Dependency", tool, fmt::format("Dependency utilized in {}", name), {"pdep", "DEPENDS_ON", 1},
            project);
    for (std::string const& title : facts.documents)
        add("doc", "Document", title, fmt::format("Linked document for workspace {}", name),
            {"pdoc", "CONTAINS_ARTIFACT", 1.1f}, project);

    std::error_code error;
    std::string const folder(text::trim(facts.root_path));
    if (!folder.empty() && std::filesystem::is_directory(folder, error)) {
        WorkspaceScan const scan = scan_workspace(folder, facts.filter);
        for (std::string const& package : scan.dependencies)
            add("dep", "Dependency", package, fmt::format("Package dependency in {}", name),
                {"wdep", "DEPENDS_ON", 1.1f}, project);
        for (WorkspaceModule const& module : scan.modules) {
            Thing const owner =
                add("mod", "Module", module.name, fmt::format("Workspace module ({}) in {}", module.path, name),
                    {"pmod", "CONTAINS_ARTIFACT", 1.2f}, project);
            for (std::string const& function : module.functions)
                add("fn", "Function", function, fmt::format("Exported function in module '{}' ({})", module.name, name),
                    {"mfn", "CONTAINS_FUNCTION", 1.25f}, owner);
        }
    }
    add("branch", "Concept", facts.branch, fmt::format("Git branch for workspace {}", name),
        {"branch", "USES_BRANCH", 1.35f}, project);
    return draft;
}

} // namespace vembra::graph
