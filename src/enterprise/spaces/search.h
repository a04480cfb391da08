#pragma once

#include "enterprise/control_plane.h"
#include "rag/result.h"

#include <string_view>

namespace vembra::enterprise {

// Asks an organisation's control plane for what its members share, on a device that may keep none of it: in one team
// space, or in all that the user may read.
Result<rag::RetrievalResult> query_team_spaces(
    ControlPlane const&, std::string_view question, VaultId const&, size_t limit);

} // namespace vembra::enterprise
