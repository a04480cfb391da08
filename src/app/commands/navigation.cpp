#include "app/commands/navigation.h"

#include "app/shell/main_thread.h"
#include "app/shell/shell.h"
#include "base/work_pool.h"
#include "commands/account_commands.h"
#include "commands/deep_link_route.h"
#include "daemon/runtime/runtime_state.h"
#include "records/record.h"

#include <fmt/format.h>

namespace vembra::app {

namespace links = commands::links;

records::RecordTable const& VembraNavigationPayload::record()
{
    using P = VembraNavigationPayload;
    using records::field;
    static records::RecordTable const table("VembraNavigationPayload", "",
        {
            field(&P::uri, "uri"),
            field(&P::route, "route"),
            field(&P::vault_id, "vault_id").or_left_out(),
            field(&P::decision_id, "decision_id").or_left_out(),
            field(&P::meeting_id, "meeting_id").or_left_out(),
            field(&P::project_name, "project_name").or_left_out(),
            field(&P::title, "title").or_left_out(),
            field(&P::category, "category").or_left_out(),
        });
    return table;
}

records::RecordTable const& ConnectedService::record()
{
    using S = ConnectedService;
    using records::field;
    static records::RecordTable const table("ConnectedService", "",
        {field(&S::kind, "kind"), field(&S::provider, "provider"), field(&S::configured, "configured")});
    return table;
}

namespace {
// Where each kind of link leads.
struct Navigation {
    std::string const& link;

    Result<VembraNavigationPayload> to(std::string_view route) const
    {
        return VembraNavigationPayload {.uri = link, .route = std::string(route)};
    }
    Result<VembraNavigationPayload> operator()(links::VaultImportByok const& asked) const
    {
        VembraNavigationPayload payload = TRY(to("import-byok"));
        payload.title = asked.bundle;
        return payload;
    }
    Result<VembraNavigationPayload> operator()(links::VaultDecision const& asked) const
    {
        VembraNavigationPayload payload = TRY(to("decision"));
        payload.vault_id = asked.vault_id;
        payload.decision_id = asked.decision_id;
        return payload;
    }
    Result<VembraNavigationPayload> operator()(links::VaultMeeting const& asked) const
    {
        VembraNavigationPayload payload = TRY(to("meeting"));
        payload.vault_id = asked.vault_id;
        payload.meeting_id = asked.meeting_id;
        payload.category = "meeting";
        return payload;
    }
    Result<VembraNavigationPayload> operator()(links::Tab const& asked) const
    {
        VembraNavigationPayload payload = TRY(to("tab"));
        payload.title = asked.tab;
        return payload;
    }
    Result<VembraNavigationPayload> operator()(links::Project const& asked) const
    {
        VembraNavigationPayload payload = TRY(to("project"));
        payload.project_name = asked.project_name;
        return payload;
    }
    Result<VembraNavigationPayload> operator()(links::Decisions const&) const { return to("decisions"); }
    Result<VembraNavigationPayload> operator()(links::Documents const&) const { return to("documents"); }
    Result<VembraNavigationPayload> operator()(links::Workstream const&) const { return to("workstream"); }
    Result<VembraNavigationPayload> operator()(links::Unknown const& asked) const
    {
        return unsupported(asked.host + asked.path);
    }
    // They lead nowhere, but complete a sign-in.
    Result<VembraNavigationPayload> operator()(links::AuthVerify const&) const { return unsupported("auth/verify"); }
    Result<VembraNavigationPayload> operator()(links::AuthCallback const&) const
    {
        return unsupported("auth/callback");
    }

    static Failure unsupported(std::string const& route)
    {
        return fail(ErrorCode::Invalid, "Unsupported vembra:// route: " + route);
    }
};
} // namespace

// The browser comes back from a sign-in to a service. Which one that was, the settings show by themselves.
static void finish_sign_in(daemon::DaemonRuntimeState& daemon, links::AuthCallback const& callback)
{
    WorkPool::shared().post(
        [&daemon, answer = connectors::SignIns::Answer {*callback.state, callback.code, callback.error}] {
            auto const connected = daemon.sign_ins().finish(daemon.connectors(), answer);
            if (!connected)
                return daemon.events().emit("connector-oauth-error", records::serialize(connected.error().message));
            daemon.events().emit(
                "connector-oauth-complete", records::serialize(ConnectedService {*connected, *connected, true}));
        });
}

Result<void> follow_link(daemon::DaemonRuntimeState& daemon, Shell& shell, std::string const& link)
{
    commands::DeepLinkRoute const route = TRY(commands::route_deep_link(link));
    auto const* const callback = std::get_if<links::AuthCallback>(&route);
    bool const is_for_service = callback && connectors::SignIns::is_for_services(callback->state.value_or(""));
    if (is_for_service)
        finish_sign_in(daemon, *callback);
    if (std::holds_alternative<links::AuthVerify>(route) || (callback && !is_for_service)) {
        run_on_main([&shell] { shell.show_main_window(); });
        return commands::follow_auth_link(daemon, link);
    }
    VembraNavigationPayload const payload = is_for_service
        ? VembraNavigationPayload {.uri = std::string(commands::link_for_log(link)),
            .route = "settings",
            .title = "connectors"}
        : TRY(std::visit(Navigation {link}, route));
    run_on_main([&shell] { shell.show_main_window(); });
    shell.tell_dashboard(std::string(NAVIGATE), records::serialize(payload));
    return {};
}

} // namespace vembra::app
