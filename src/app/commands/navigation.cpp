#include "app/commands/navigation.h"

#include "app/shell/main_thread.h"
#include "app/shell/shell.h"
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
    // Nobody signs in to this program yet.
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

Result<void> follow_link(daemon::DaemonRuntimeState&, Shell& shell, std::string const& link)
{
    VembraNavigationPayload const payload = TRY(std::visit(Navigation {link}, TRY(commands::route_deep_link(link))));
    run_on_main([&shell] { shell.show_main_window(); });
    shell.tell_dashboard(std::string(NAVIGATE), records::serialize(payload));
    return {};
}

} // namespace vembra::app
