#pragma once

#include "base/result.h"
#include "records/vault_id.h"

#include <string>
#include <string_view>
#include <vector>

namespace vembra::storage {
class Connection;
} // namespace vembra::storage

namespace vembra::sync {

// Who only reads in a team's memory may still add and forget there, for themselves. That stays on their computer, also
// once they may write.
class KeptHere {
public:
    static Result<KeptHere> load(storage::Connection&, VaultId const&);
    bool has(std::string_view stamp) const;

private:
    std::string m_node; // of this computer
    std::vector<std::string> m_turns;
};

// From now on what is written in a vault leaves this computer, or doesn't any more.
Result<void> note_turn_to_writing(storage::Connection&, VaultId const&);
Result<void> note_turn_to_reading(storage::Connection&, VaultId const&);

} // namespace vembra::sync
