#pragma once

#include "records/vault_id.h"

#include <string>
#include <string_view>

// Names that things and their relations have in the knowledge graph. Every device gives the same ones, so that what two
// of them learnt about one thing comes together.
namespace vembra::graph {

std::string slugify(std::string_view text); // "My Module.rs" is "my-module-rs"
std::string entity_id(VaultId const&, std::string_view prefix, std::string_view name);
std::string relation_id(VaultId const&, std::string_view prefix, std::string_view a, std::string_view b); // by names

} // namespace vembra::graph
