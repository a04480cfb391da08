#include "commands/connector_commands.h"

#include "base/secret_bytes.h"
#include "base/text.h"
#include "commands/registry.h"
#include "daemon/capture/connected_services.h"
#include "daemon/runtime/runtime_state.h"
#include "storage/erasure/forgetting.h"

namespace vembra::commands {

using connectors::ConnectorKind;
using Statuses = std::vector<connectors::ConnectorStatus>;

static Result<Statuses> list_connectors_status(Context const& context)
{
    return context.daemon.connectors().statuses(daemon::vault_of_services(context.daemon));
}

static Result<Statuses> configure_connector(Context const& context, ConnectorKind kind, std::string secret)
{
    WipedText const text(std::move(secret));
    TRY(context.daemon.connectors().connect(kind, text.text()));
    return list_connectors_status(context);
}

static Result<Statuses> choose_connector_workspace(Context const& context, ConnectorKind kind, std::string workspace)
{
    TRY(context.daemon.connectors().choose_workspace(kind, text::trim(workspace)));
    return list_connectors_status(context);
}

static Result<Statuses> disconnect_connector(Context const& context, ConnectorKind kind)
{
    TRY(context.daemon.connectors().disconnect(kind));
    return list_connectors_status(context);
}

static Result<storage::ErasurePreview> preview_connector_items(Context const& context, ConnectorKind kind)
{
    storage::ErasurePreview preview;
    TRY(context.daemon.open_vault());
    TRY(context.daemon.connectors().forget(kind, daemon::vault_of_services(context.daemon), &preview));
    return preview;
}

static Result<Statuses> forget_connector_items(Context const& context, ConnectorKind kind)
{
    TRY(context.daemon.open_vault());
    TRY(context.daemon.connectors().forget(kind, daemon::vault_of_services(context.daemon)));
    return list_connectors_status(context);
}

static Result<uint64_t> sync_connector(
    Context const& context, ConnectorKind kind, std::optional<std::string> target_override)
{
    return daemon::fetch_from_service(context.daemon, kind, target_override, context.stop);
}

static Result<daemon::WriteBackResponse> execute_writeback(Context const& context, daemon::WriteBackRequest request)
{
    return context.daemon.write_backs().run(context.daemon, std::move(request), context.stop);
}

void add_connector_commands(CommandRegistry& commands)
{
    commands.add("list_connectors_status", "List connectors", {}, list_connectors_status);
    commands.add("configure_connector", "Configure connector", {"kind", "secret"}, configure_connector);
    commands.add(
        "choose_connector_workspace", "Choose connector workspace", {"kind", "workspace"}, choose_connector_workspace);
    commands.add("disconnect_connector", "Disconnect connector", {"kind"}, disconnect_connector);
    commands.add("preview_connector_items", "Connector items preview", {"kind"}, preview_connector_items);
    commands.add("forget_connector_items", "Forget connector items", {"kind"}, forget_connector_items);
    commands.add("sync_connector", "Sync connector", {"kind", "targetOverride"}, sync_connector);
    commands.add("execute_writeback", "Write back", {"req"}, execute_writeback);
}

} // namespace vembra::commands
