#include "commands/update_commands.h"

#include "base/path_text.h"
#include "base/version.h"
#include "commands/registry.h"
#include "daemon/care/usage_reports.h"
#include "daemon/runtime/runtime_state.h"
#include "net/account_portal.h"
#include "net/http_client.h"
#include "platform/data_folders.h"
#include "platform/trusted_file.h"
#include "updater/updater.h"

namespace vembra::commands {

namespace {
// Who brings newer versions of this installation.
enum class UpdatedBy : uint8_t { PackageManager, Maker, Nobody };
records::EnumTexts const& texts_of(UpdatedBy)
{
    static records::EnumTexts const texts {.names = {"packageManager", "maker", "nobody"}};
    return texts;
}

struct ProgramVersion {
    std::string version {VERSION};
    UpdatedBy updated_by = UpdatedBy::Nobody;

    static records::RecordTable const& record()
    {
        using records::field;
        static records::RecordTable const table("ProgramVersion", "",
            {field(&ProgramVersion::version, "version"), field(&ProgramVersion::updated_by, "updated_by")});
        return table;
    }
};

updater::UpdateSource maker()
{
    return {net::maker().update_domain, net::maker().update_key, net::account_api_base_url(net::Endpoints())};
}

updater::Installation installation(Context const& context)
{
    return {platform::program_path().value_or(""), context.daemon.storage().database_path().parent_path()};
}

Result<ProgramVersion> get_program_version(Context const& context)
{
    if (platform::is_system_program(installation(context).program))
        return ProgramVersion {.updated_by = UpdatedBy::PackageManager};
    return ProgramVersion {.updated_by = maker().domain.empty() ? UpdatedBy::Nobody : UpdatedBy::Maker};
}

Result<updater::DeltaUpdateCheckResult> check_delta_update(
    Context const& context, std::optional<std::string> endpoint_url)
{
    return updater::check_delta_update(
        *net::make_http_client(), maker(), installation(context), endpoint_url, context.stop);
}

Result<std::string> apply_delta_update(
    Context const& context, updater::DeltaUpdateCheckResult check, std::optional<std::string> public_key)
{
    auto const staged = TRY(updater::apply_delta_update(
        *net::make_http_client(), maker(), installation(context), check, public_key, context.stop));
    return text_of_path(staged);
}

Result<daemon::AnonymousTelemetryStatus> get_anonymous_telemetry_status(Context const& context)
{
    return daemon::anonymous_telemetry_allowed(context.daemon.storage());
}

Result<daemon::AnonymousTelemetryStatus> set_anonymous_telemetry_opt_in(Context const& context, bool enabled)
{
    return daemon::set_anonymous_telemetry_opt_in(context.daemon.storage(), enabled);
}
} // namespace

void add_update_commands(CommandRegistry& commands)
{
    commands.add("get_program_version", "Program version", {}, get_program_version);
    commands.add("check_delta_update", "Update check", {"endpointUrl"}, check_delta_update);
    commands.add("apply_delta_update", "Update", {"check", "ed25519PubkeyHex"}, apply_delta_update);
    commands.add("get_anonymous_telemetry_status", "Telemetry status", {}, get_anonymous_telemetry_status);
    commands.add("set_anonymous_telemetry_opt_in", "Telemetry opt-in", {"enabled"}, set_anonymous_telemetry_opt_in);
}

} // namespace vembra::commands
