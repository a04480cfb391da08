#include "enterprise/device/device.h"

#include "crypto/hpke.h"
#include "platform/files.h"
#include "records/record.h"
#include "storage/program/settings.h"
#include "storage/storage.h"
#include "support/control_plane_server.h"
#include "support/software_tpm.h"
#include "support/stopped_clock.h"
#include "support/temporary_home.h"

#include <algorithm>
#include <functional>
#include <gmock/gmock.h>
#include <map>

using namespace vembra;
using namespace vembra::enterprise;

namespace {

// A device whose user was given an organisation's address and token.
class EnrolledDevice : public testing::Test {
protected:
    EnrolledDevice()
    {
        setenv("VEMBRA_MDM_CONTROL_PLANE_URL", server.url().c_str(), true);
        setenv("VEMBRA_MDM_ORG_ENROLL_TOKEN", server.token().c_str(), true);
        restart();
    }
    ~EnrolledDevice() override
    {
        unsetenv("VEMBRA_MDM_CONTROL_PLANE_URL");
        unsetenv("VEMBRA_MDM_ORG_ENROLL_TOKEN");
    }

    void restart()
    {
        device.reset();
        storage.reset();
        auto const leases = std::make_shared<KeyLeases>(tpm);
        storage =
            storage::Storage::open({.database = home.path() / "data/vembra.db", .leases = leases, .clock = &clock})
                .value();
        device = std::make_unique<Device>(*storage, leases, net::make_http_client(),
            DeviceSurroundings {.anchors = {{server.authority_key_hex(), server.authority_key_hex()}}, .tpm = tpm});
    }
    Result<int> notes(char const* vault = "org:acme")
    {
        return storage->read(VaultId(vault),
            [](storage::Connection& db) { return db.one<int>("SELECT count(*) FROM decisions_and_notes"); });
    }
    Result<int64_t> add_note(char const* vault = "org:acme")
    {
        return storage->write(VaultId(vault), [](storage::Connection& db) {
            return db.run("INSERT INTO decisions_and_notes (id, created_at) VALUES (lower(hex(randomblob(8))), 1)");
        });
    }
    void pass(int64_t seconds) { clock.ms += seconds * SECOND_MS; }
    protocol::SignedPolicyEnvelope policy(uint64_t epoch) const
    {
        return {.tenant_id = "acme", .policy_epoch = epoch, .expires_at_unix = INT64_MAX, .policy_json = "{}"};
    }

    test::TemporaryHome home;
    std::shared_ptr<platform::Tpm> tpm;
    test::StoppedClock clock {now_ms()};
    test::ControlPlaneServer server {clock};
    std::shared_ptr<storage::Storage> storage;
    std::unique_ptr<Device> device;
};

} // namespace

TEST_F(EnrolledDevice, opens_its_organisations_vault_with_the_key_that_it_was_lent)
{
    ASSERT_TRUE(device->load_mdm_enrollment().value());
    protocol::DeviceEnrollRequest const request = server.last_enrolment();
    EXPECT_TRUE(crypto::verify_signature(*hex_decode(request.device_pubkey_ed25519_hex),
        bytes_of("enroll:" + request.device_id + ":" + std::to_string(request.challenge_unix) + ":"
            + *request.challenge_nonce),
        *hex_decode(request.proof_of_possession_sig_hex)));
    EXPECT_FALSE(request.is_mdm_managed) << "its user can't say so";
    ASSERT_TRUE(add_note());
    EXPECT_EQ(device->leases().held_organisation_key("acme"), server.lent.organisation_key);

    restart();
    EXPECT_EQ(notes().value(), 1) << "nobody is asked";
    pass(3601);
    EXPECT_EQ(notes().error().code, ErrorCode::Locked);
    restart();
    EXPECT_EQ(notes().error().code, ErrorCode::Locked);
    EXPECT_EQ(notes().error().message, "The memory of 'acme' is closed until this computer hears from it again");

    // What the organisation lends next opens it again, whichever key that is.
    server.lent.organisation_key = SecretBytes::random(32);
    ASSERT_TRUE(device->load_mdm_enrollment().value());
    EXPECT_EQ(server.last_enrolment().device_pubkey_ed25519_hex, request.device_pubkey_ed25519_hex);
    EXPECT_EQ(notes().value(), 1);
}

TEST_F(EnrolledDevice, signs_what_it_says_of_itself)
{
    ASSERT_TRUE(device->load_mdm_enrollment().value());
    std::map<std::string, std::string> told;
    auto const request = device->control_plane()->request(operation::HEARTBEAT).value();
    for (net::HttpHeader const& header : request.headers)
        told[header.name] = header.value;
    EXPECT_EQ(told["X-Vembra-Hardware-Attested"], "false");
    EXPECT_EQ(told["X-Vembra-Device-Compliant"], "false");
    std::string signed_text = "posture:v1";
    for (char const* name : {"Device-Id", "Posture-Timestamp", "Posture-Nonce", "Device-Managed", "Hardware-Attested",
             "Disk-Encrypted", "Biometric-Lock", "Device-Compliant"})
        signed_text += ":" + told[std::string("X-Vembra-") + name];
    EXPECT_TRUE(crypto::verify_signature(*hex_decode(server.last_enrolment().device_pubkey_ed25519_hex),
        bytes_of(signed_text), *hex_decode(told["X-Vembra-Posture-Signature"])));

    std::filesystem::remove(home.path() / "data/device_identity.sealed");
    auto const unsigned_request = device->control_plane()->request(operation::HEARTBEAT).value();
    EXPECT_EQ(std::ranges::count_if(unsigned_request.headers,
                  [](net::HttpHeader const& header) { return header.name.starts_with("X-Vembra-"); }),
        6);
}

TEST_F(EnrolledDevice, opens_them_with_the_chip_that_sealed_their_keys)
{
    test::SoftwareTpm const chip;
    auto const own = chip.tpm();
    if (!own)
        GTEST_SKIP() << "there is no swtpm";
    tpm = own;
    restart();
    ASSERT_TRUE(device->load_mdm_enrollment().value());
    EXPECT_EQ(server.last_enrolment().attestation_kind, SEALED_BY_TPM);
    EXPECT_TRUE(server.last_enrolment().tpm_ek_fingerprint);
    ASSERT_TRUE(add_note());

    tpm = nullptr;
    restart();
    EXPECT_EQ(notes().error().code, ErrorCode::Locked);
    EXPECT_FALSE(device->load_mdm_enrollment()) << "it stays the same device";
    tpm = own;
    restart();
    EXPECT_EQ(notes().value(), 1);
}

TEST_F(EnrolledDevice, keeps_the_vaults_of_spaces_open_while_nobody_can_be_asked)
{
    server.lent.spaces.push_back({"mast"});
    ASSERT_TRUE(device->load_mdm_enrollment().value());
    ASSERT_TRUE(add_note("space:mast"));
    restart();
    EXPECT_EQ(notes("space:mast").value(), 1);

    // Somebody left the space, so it has another key from now on.
    server.lent.spaces.clear();
    server.lent.spaces.push_back({"mast", 2});
    pass(1);
    ASSERT_TRUE(device->load_mdm_enrollment().value());
    restart();
    EXPECT_EQ(notes("space:mast").value(), 1);
    pass(3601);
    EXPECT_EQ(notes("space:mast").error().code, ErrorCode::Locked);
}

TEST_F(EnrolledDevice, has_vaults_that_this_organisation_cant_close)
{
    for (char const* vault : {"personal", "org:other"})
        ASSERT_TRUE(add_note(vault));
    ASSERT_TRUE(device->load_mdm_enrollment().value());
    pass(3601);
    EXPECT_FALSE(add_note());
    for (char const* vault : {"personal", "org:other"})
        EXPECT_EQ(notes(vault).value(), 1) << vault;
}

TEST_F(EnrolledDevice, believes_no_answer_that_is_old_or_meant_for_others)
{
    ASSERT_TRUE(device->load_mdm_enrollment().value());
    ASSERT_TRUE(add_note());
    protocol::DeviceEnrollResponse const old = server.enrolment(server.last_enrolment());
    protocol::DeviceEnrollRequest other_device = server.last_enrolment();
    other_device.device_pubkey_x25519_hex =
        hex_encode(crypto::x25519_public_key(SecretBytes::random(32).view()).value());
    pass(60);
    using Answer = protocol::DeviceEnrollResponse;
    struct {
        char const* what;
        std::function<void(Answer&)> change;
    } const cases[] = {
        {"another organisation's",
            [](Answer& a) { a.tenant_id = a.org_lease->tenant_id = a.policy_envelope->tenant_id = "other"; }},
        {"with another one's key", [](Answer& a) { a.org_lease->tenant_id = "other"; }},
        {"with another device's name", [](Answer& a) { a.org_lease->device_id = "other"; }},
        {"sealed for another device", [&](Answer& a) { a.org_lease = server.enrolment(other_device).org_lease; }},
        {"ended", [&](Answer& a) { a.org_lease->expires_at_unix = clock.ms / SECOND_MS; }},
        {"from the future", [](Answer& a) { a.org_lease->issued_at_unix += 3600; }}, // later ones would look old
        {"with an altered policy", [](Answer& a) { a.policy_envelope->policy_epoch = 9; }},
        {"empty", [](Answer& a) { a = {}; }},
    };
    for (auto const& [what, change] : cases) {
        server.server().answer_with(
            "/v1/enterprise/devices/enroll", [&](std::string const& text) -> test::HttpServer::Answer {
                auto const request =
                    records::deserialize<protocol::DeviceEnrollRequest>(text.substr(text.find("\r\n\r\n") + 4));
                Answer answer = server.enrolment(*request);
                change(answer);
                return {.body = records::serialize(answer)};
            });
        EXPECT_FALSE(device->load_mdm_enrollment()) << what;
        EXPECT_EQ(notes().value(), 1) << what;
        EXPECT_EQ(enterprise_policy_sync_status(*storage)->tenant_id, "acme") << what;
        EXPECT_EQ(enterprise_policy_sync_status(*storage)->policy_epoch, 1u) << what;
    }

    // An answer from before opens nothing that has been closed since, even with the clock of that time.
    pass(4000);
    EXPECT_FALSE(notes());
    server.server().set("/v1/enterprise/devices/enroll", {.body = records::serialize(old)});
    for (int64_t back : {0, 4060}) {
        pass(-back);
        EXPECT_TRUE(device->load_mdm_enrollment());
        EXPECT_FALSE(notes()) << back;
    }
}

// With or without a policy that the organisation has signed.
class StrangeServer : public EnrolledDevice, public testing::WithParamInterface<bool> {
protected:
    static void sign_nothing(test::ControlPlaneServer& server)
    {
        server.server().answer_with(
            "/v1/enterprise/devices/enroll", [&](std::string const& text) -> test::HttpServer::Answer {
                auto answer = server.enrolment(
                    *records::deserialize<protocol::DeviceEnrollRequest>(text.substr(text.find("\r\n\r\n") + 4)));
                answer.policy_envelope.reset();
                return {.body = records::serialize(answer)};
            });
    }
};
INSTANTIATE_TEST_SUITE_P(Policy, StrangeServer, testing::Bool());

TEST_P(StrangeServer, isnt_believed_when_it_calls_itself_by_the_organisations_name)
{
    if (!GetParam())
        sign_nothing(server);
    ASSERT_TRUE(device->load_mdm_enrollment().value());
    ASSERT_TRUE(add_note());
    pass(3601);
    ASSERT_EQ(notes().error().code, ErrorCode::Locked);

    test::ControlPlaneServer stranger {clock};
    setenv("VEMBRA_MDM_CONTROL_PLANE_URL", stranger.url().c_str(), true);
    setenv("VEMBRA_MDM_ORG_ENROLL_TOKEN", stranger.token().c_str(), true);
    sign_nothing(stranger); // it can't
    auto const refused = device->load_mdm_enrollment();
    ASSERT_FALSE(refused);
    EXPECT_THAT(refused.error().message, testing::HasSubstr("another control plane"));
    EXPECT_EQ(notes().error().code, ErrorCode::Locked);
    EXPECT_EQ(enterprise_policy_sync_status(*storage)->control_plane_url, server.url());
}

TEST_F(EnrolledDevice, keeps_its_policy_and_gets_its_key_from_a_control_plane_that_forgot_the_last_one)
{
    server.set_policy(policy(9));
    ASSERT_TRUE(device->load_mdm_enrollment().value());
    ASSERT_TRUE(add_note());
    pass(3601);
    server.set_policy(policy(3));
    EXPECT_TRUE(device->load_mdm_enrollment());
    EXPECT_EQ(notes().value(), 1);
    EXPECT_EQ(enterprise_policy_sync_status(*storage)->policy_epoch, 9u);
}

TEST_F(EnrolledDevice, is_lent_nothing_where_only_the_organisations_own_devices_are_admitted)
{
    ASSERT_TRUE(device->load_mdm_enrollment().value());
    ASSERT_TRUE(add_note());
    pass(3601);
    auto only_managed = policy(2);
    only_managed.byod_policy_mode = protocol::ByodPolicyMode::ManagedOnly;
    server.set_policy(only_managed);
    EXPECT_TRUE(device->load_mdm_enrollment());
    EXPECT_EQ(notes().error().code, ErrorCode::Locked);
}

TEST_F(EnrolledDevice, isnt_kept_from_its_organisation_by_another_one_that_has_a_space_of_the_same_name)
{
    ASSERT_TRUE(storage->write_system([](storage::Connection& system) -> Result<void> {
        TRY(storage::ensure_local_enterprise_state_table(system));
        return system.execute("INSERT INTO local_team_spaces (space_id, tenant_id, slug, display_name, created_at_ms) "
                              "VALUES ('mast', 'brick', '', '', 1)");
    }));
    server.lent.spaces.push_back({"mast"});
    server.lent.spaces.push_back({"pier"});
    ASSERT_TRUE(device->load_mdm_enrollment());
    EXPECT_TRUE(add_note());
    EXPECT_TRUE(add_note("space:pier"));
    EXPECT_FALSE(device->leases().held_space_key("mast"));
}

TEST_F(EnrolledDevice, keeps_its_identity_when_that_cant_be_read)
{
    ASSERT_TRUE(device->load_mdm_enrollment().value());
    std::filesystem::path const file = home.path() / "data/device_identity.sealed";
    Bytes const whole = *platform::read_file(file).value();
    ASSERT_TRUE(platform::replace_file(file, ByteView(whole).first(whole.size() / 2)));
    EXPECT_FALSE(device->load_mdm_enrollment());
    EXPECT_EQ(platform::read_file(file).value()->size(), whole.size() / 2);
}
