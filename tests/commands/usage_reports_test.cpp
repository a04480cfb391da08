#include "storage/program/enterprise_state.h"
#include "storage/program/settings.h"
#include "storage/vaults/vault_profiles.h"
#include "support/command_test.h"

using namespace vembra;
using Json = nlohmann::json;

struct UsageReports : test::CommandTest {
    Json status() { return call("get_anonymous_telemetry_status", Json::object()); }
    Json allow(bool enabled) { return call("set_anonymous_telemetry_opt_in", {{"enabled", enabled}}); }
    void store(std::string_view value)
    {
        ASSERT_TRUE(storage::set_setting(daemon->storage(), "anonymous_telemetry_opt_in", value));
    }
    void change(auto const& work) { ASSERT_TRUE(daemon->storage().write_system(work)); }
};

static Json const OFF {{"enabled", false}, {"policyBlocked", false}, {"blockReason", nullptr}};
static Json const ON {{"enabled", true}, {"policyBlocked", false}, {"blockReason", nullptr}};
static Json blocked(std::string_view reason)
{
    return {{"enabled", false}, {"policyBlocked", true}, {"blockReason", reason}};
}

TEST_F(UsageReports, are_off_until_the_user_asks_for_them)
{
    EXPECT_EQ(status(), OFF);
    EXPECT_EQ(allow(true), ON);
    EXPECT_EQ(status(), ON);
    EXPECT_EQ(allow(false), OFF);
    for (auto const& [stored, expected] :
        std::map<std::string, Json> {{" true\n", ON}, {"1", ON}, {"True", OFF}, {"yes", OFF}}) {
        store(stored);
        EXPECT_EQ(status(), expected) << stored;
    }
}

TEST_F(UsageReports, are_blocked_by_whoever_may_forbid_them)
{
    store("true");
    ASSERT_TRUE(storage::set_setting(daemon->storage(), "enterprise_byod_policy_mode", " Zero_Disk_BYOD "));
    EXPECT_EQ(status(), blocked("ZeroDiskByod policy disables telemetry."));
    ASSERT_TRUE(storage::set_setting(daemon->storage(), "enterprise_byod_policy_mode", ""));
    EXPECT_EQ(status(), ON);
    change([](storage::Connection& system) -> Result<void> {
        TRY(storage::ensure_local_enterprise_state_table(system));
        return system.execute("INSERT INTO local_enterprise_state (tenant_id, policy_epoch, byod_policy_mode) "
                              "VALUES ('acme', 1, 'zero_disk_byod')");
    });
    EXPECT_EQ(status(), blocked("ZeroDiskByod policy disables telemetry."));

    change([](storage::Connection& system) {
        return system.execute("INSERT INTO org_policy_manifests "
                              "VALUES ('m', 'acme', 'Acme', '[]', 0, 0, 0, 0, '[]', '[]', 'key', 'signature', 1)");
    });
    EXPECT_EQ(status(), blocked("Enrolled organization policy disables telemetry."));

    ASSERT_TRUE(storage::upsert_vault_profile(
        daemon->storage(), {.vault_id = "space:ward", .compliance_mode = ComplianceMode::HipaaStrict}));
    EXPECT_EQ(status(), blocked("HipaaStrict compliance mode permanently blocks telemetry."));

    ::setenv("VEMBRA_OFFLINE_VPC_MODE", "1", true);
    EXPECT_EQ(allow(true), "Air-gapped VPC mode disables all outbound telemetry.");
    EXPECT_EQ(storage::get_setting(daemon->storage(), "anonymous_telemetry_opt_in").value(), "true");
    EXPECT_EQ(allow(false), blocked("Air-gapped VPC mode disables all outbound telemetry."));
    EXPECT_EQ(storage::get_setting(daemon->storage(), "anonymous_telemetry_opt_in").value(), "false");
    ::setenv("VEMBRA_OFFLINE_VPC_MODE", " 1", true);
    EXPECT_EQ(status(), blocked("HipaaStrict compliance mode permanently blocks telemetry."));
    ::unsetenv("VEMBRA_OFFLINE_VPC_MODE");
}

TEST_F(UsageReports, are_off_while_nobody_can_tell_who_forbids_them)
{
    store("true");
    for (std::string const table : {"vault_profiles", "org_policy_manifests"}) {
        change([&](storage::Connection& system) {
            return system.execute("ALTER TABLE " + table + " RENAME TO elsewhere");
        });
        EXPECT_EQ(status(), blocked("Whether a policy disables telemetry can't be read.")) << table;
        change([&](storage::Connection& system) { return system.execute("ALTER TABLE elsewhere RENAME TO " + table); });
    }
    EXPECT_EQ(status(), ON);
}
