#include "enterprise/device/device.h"

#include "storage/program/settings.h"
#include "storage/storage.h"
#include "support/control_plane_server.h"
#include "support/stopped_clock.h"
#include "support/temporary_home.h"

#include <gtest/gtest.h>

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
        auto const leases = std::make_shared<KeyLeases>(nullptr);
        storage =
            storage::Storage::open({.database = home.path() / "data/vembra.db", .leases = leases, .clock = &clock})
                .value();
        device = std::make_unique<Device>(*storage, leases, net::make_http_client(),
            DeviceSurroundings {.anchors = {{server.authority_key_hex(), server.authority_key_hex()}}, .tpm = nullptr});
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

    test::TemporaryHome home;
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

    // What the organisation lends next opens it again, whichever key that is.
    server.lent.organisation_key = SecretBytes::random(32);
    ASSERT_TRUE(device->load_mdm_enrollment().value());
    EXPECT_EQ(server.last_enrolment().device_pubkey_ed25519_hex, request.device_pubkey_ed25519_hex);
    EXPECT_EQ(notes().value(), 1);
}
