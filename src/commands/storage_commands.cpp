#include "commands/storage_commands.h"

#include "commands/registry.h"
#include "daemon/runtime/runtime_state.h"
#include "storage/databases/care.h"

namespace vembra::commands {

static Result<bool> retry_storage_recovery(Context const& context)
{
    TRY(storage::mend_databases(context.daemon.storage()));
    TRY(context.daemon.storage_health().write_canary());
    context.emit("storage-recovered", true);
    return true;
}

void add_storage_commands(CommandRegistry& commands)
{
    commands.add("retry_storage_recovery", "Storage recovery", {}, retry_storage_recovery);
}

} // namespace vembra::commands
