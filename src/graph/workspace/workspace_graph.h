#pragma once

#include "graph/graph_draft.h"
#include "graph/workspace/workspace_scan.h"
#include "records/intelligence.h"

namespace vembra::graph {

struct WorkspaceFacts {
    std::string root_path; // empty when it isn't known
    std::string branch; // that was worked on last
    std::vector<std::string> documents; // titles
    FileFilter filter = {};
};

// A project with its parts, what it depends on and the documents that belong to it.
GraphDraft extract_workspace_graph(
    VaultId const&, WorkspaceFacts const&, records::NeuralWorkspaceIntelligence const&, int64_t now_ms);

} // namespace vembra::graph
