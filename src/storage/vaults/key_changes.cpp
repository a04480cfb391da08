#include "storage/vaults/key_changes.h"

#include "storage/databases/connection.h"

#include <fmt/format.h>

namespace vembra::storage {

// A number in the file's header, which is there without a table and is free for any use.
Result<int32_t> last_key_change(Connection& db)
{
    return db.one<int32_t>("PRAGMA application_id");
}

Result<void> note_key_change(Connection& db)
{
    auto const number = TRY(db.one<int32_t>("SELECT 1 + abs(random() % 2147483646)"));
    return db.execute(fmt::format("PRAGMA application_id = {}", number));
}

} // namespace vembra::storage
