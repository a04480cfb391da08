#pragma once

#include "base/time.h"
#include "llm/projects/synthesis.h"

namespace vembra::storage {
class Storage;
}
namespace vembra::vector {
class Embedder;
}

namespace vembra::llm {

std::string workspace_markdown(records::NeuralWorkspaceIntelligence const&);

// Stores what was worked out about a project: with the project, for other devices, and as a text that is found like any
// document.
Result<void> publish_workspace_intelligence(
    storage::Storage&, vector::Embedder*, Clock const&, VaultId const&, records::NeuralWorkspaceIntelligence const&);

// The project's parts join the knowledge graph. What fails is logged; whether it was written.
bool harvest_workspace_graph(storage::Storage&, vector::Embedder*, Clock const&, VaultId const&,
    WorkspaceContextBundle const&, records::NeuralWorkspaceIntelligence const&);

} // namespace vembra::llm
