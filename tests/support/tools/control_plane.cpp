// An organisation's control plane to try the program against. It prints how the program is set up with it, and serves
// until its standard input ends. A policy document can be given: control-plane '{"organizationName": "Acme Ltd"}'
// Each line that it reads names a team space, whose key it lends from then on; "mast viewer" is one that the user only
// reads. "erase" orders everything of the organisation to be erased.
#include "support/control_plane_server.h"

#include <iostream>

using namespace vembra;

int main(int count, char** arguments)
{
    test::ControlPlaneServer server;
    int64_t const now = now_ms() / SECOND_MS;
    server.set_policy({.tenant_id = server.tenant(),
        .policy_epoch = uint64_t(now),
        .allow_personal_vault = true,
        .issued_at_unix = now,
        .expires_at_unix = now + 30 * 24 * 3600,
        .policy_json = count > 1 ? arguments[1] : "{}"});
    std::cout << "VEMBRA_MDM_CONTROL_PLANE_URL=" << server.url() << "\nVEMBRA_MDM_ORG_ENROLL_TOKEN=" << server.token()
              << "\nAUTHORITY=" << server.authority_key_hex() << std::endl;
    for (std::string space; std::cin >> space;) {
        std::string role;
        std::getline(std::cin, role);
        if (space == "erase")
            server.order({.command_id = "erase", .tenant_id = server.tenant(), .issued_at_unix = now_ms() / SECOND_MS});
        else
            server.lend({.id = space, .role = protocol::parse_space_role(role)});
    }
}
