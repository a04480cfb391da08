#include "enterprise/device/device.h"
#include "enterprise/leaving/heartbeat.h"
#include "records/record.h"
#include "storage/databases/connection.h"
#include "storage/program/device_id.h"
#include "storage/storage.h"
#include "support/control_plane_server.h"
#include "support/stopped_clock.h"
#include "support/temporary_home.h"

#include <gtest/gtest.h>
#include <random>

using namespace vembra;
using namespace vembra::enterprise;

namespace {

constexpr char const* OWN_NOTE = "what only its owner knows";

// How a control plane is today, as one device meets it.
enum class Mood {
    Right,
    Gone,
    Wrong, // its answers are nonsense, or break off
    Repeating, // it says what it has said before
    AnothersPlace, // somebody else's control plane answers
    Refusing, // this device
};

class Way final : public net::HttpClient {
public:
    Result<net::HttpResponse> send(net::HttpRequest const& request, std::stop_token stop) override
    {
        EXPECT_EQ((request.url + request.body).find(OWN_NOTE), std::string::npos);
        std::string const path = request.url.substr(request.url.find("/v1/"));
        switch (mood) {
        case Mood::Gone:
            return fail(ErrorCode::Network, "nobody is there");
        case Mood::Refusing:
            return net::HttpResponse {.status = 403};
        case Mood::Repeating:
            if (auto const earlier = m_answers.find(path); earlier != m_answers.end())
                return earlier->second;
            return fail(ErrorCode::Network, "nothing was said yet");
        case Mood::AnothersPlace: {
            net::HttpRequest elsewhere = request;
            elsewhere.url = other + path;
            return m_client->send(elsewhere, stop);
        }
        case Mood::Wrong:
        case Mood::Right:
            break;
        }
        auto answer = TRY(m_client->send(request, stop));
        if (mood == Mood::Wrong)
            answer.body.resize(answer.body.size() / 2);
        else if (!m_answers.contains(path) || ++m_asked % 7 == 0)
            m_answers[path] = answer;
        return answer;
    }

    Mood mood = Mood::Right;
    std::string other; // another organisation's control plane

private:
    std::shared_ptr<net::HttpClient> m_client = net::make_http_client();
    std::map<std::string, net::HttpResponse> m_answers;
    int m_asked = 0;
};

struct Organisation {
    Organisation(Clock const& time, std::string name)
        : server(time, std::move(name))
    {
        server.lent.max_offline_seconds = 24 * 3600;
    }
    void decide(int64_t now, bool managed_devices_only)
    {
        only_managed = managed_devices_only;
        server.set_policy({.tenant_id = server.tenant(),
            .policy_epoch = ++epoch,
            .byod_policy_mode =
                only_managed ? protocol::ByodPolicyMode::ManagedOnly : protocol::ByodPolicyMode::AttestedByod,
            .allow_personal_vault = true,
            .issued_at_unix = now,
            .expires_at_unix = now + 365 * 86400,
            .policy_json = "{}"});
    }
    test::ControlPlaneServer server;
    uint64_t epoch = 1;
    bool only_managed = false;
};

// A computer of somebody who works there, and what must be true of it.
struct Computer {
    Computer(std::filesystem::path where, Organisation& to)
        : folder(std::move(where))
        , organisation(to)
        , own_vault("org:" + to.server.tenant())
    {
    }

    void start()
    {
        device.reset();
        storage.reset();
        auto const leases = std::make_shared<KeyLeases>(nullptr);
        storage = storage::Storage::open({.database = folder / "vembra.db", .leases = leases, .clock = &clock}).value();
        device = std::make_unique<Device>(*storage, leases, way,
            DeviceSurroundings {.anchors = {authorities}, .tpm = nullptr, .management_file = "/nowhere"});
    }
    Result<int> notes(VaultId const& vault) const
    {
        return storage->read(
            vault, [](storage::Connection& db) { return db.one<int>("SELECT count(*) FROM decisions_and_notes"); });
    }
    bool add_note(VaultId const& vault, std::string const& text) const
    {
        return storage
            ->write(vault,
                [&](storage::Connection& db) {
                    return db.run("INSERT INTO decisions_and_notes (id, created_at) "
                                  "VALUES (?1 || hex(randomblob(8)), 1)",
                        text);
                })
            .has_value();
    }
    void ask(int64_t now)
    {
        setenv("VEMBRA_MDM_CONTROL_PLANE_URL", organisation.server.url().c_str(), true);
        setenv("VEMBRA_MDM_ORG_ENROLL_TOKEN", organisation.server.token().c_str(), true);
        bool const enrolled = device->load_mdm_enrollment().has_value();
        bool const heard = run_enterprise_heartbeat(*storage, *device, {}).has_value();
        unsetenv("VEMBRA_MDM_CONTROL_PLANE_URL");
        unsetenv("VEMBRA_MDM_ORG_ENROLL_TOKEN");
        if (way->mood != Mood::Right)
            return;
        EXPECT_EQ(enrolled, clock.ms == now || organisation.only_managed) << "at a wrong time no key is taken";
        EXPECT_EQ(heard, !organisation.only_managed);
        last_word = now;
        may_read = heard;
        epoch = organisation.epoch;
    }

    std::array<std::string, 2> authorities; // sign for many organisations
    std::filesystem::path const folder;
    Organisation& organisation;
    VaultId const own_vault;
    test::StoppedClock clock;
    std::shared_ptr<Way> way = std::make_shared<Way>();
    std::shared_ptr<storage::Storage> storage;
    std::unique_ptr<Device> device;

    int own_notes = 0;
    int organisation_notes = 0;
    int64_t last_word = 0;
    uint64_t epoch = 0; // of the policy that it has heard of
    bool may_read = false;
    bool is_erased = false;
};

} // namespace

// What each organisation decided holds on each device, whatever becomes of its control plane, and the user's own memory
// is never touched or sent.
TEST(Organisations, decide_over_their_own_on_ten_computers_for_a_quarter)
{
    constexpr int64_t HALF_A_DAY = 12 * HOUR_MS;
    test::TemporaryHome const home;
    test::StoppedClock time {now_ms()};
    Organisation acme(time, "acme"), brick(time, "brick");
    std::vector<std::unique_ptr<Computer>> computers;
    for (int i = 0; i < 10; ++i) {
        auto& computer =
            *computers.emplace_back(std::make_unique<Computer>(home.path() / std::to_string(i), i % 2 ? acme : brick));
        computer.authorities = {acme.server.authority_key_hex(), brick.server.authority_key_hex()};
        computer.way->other = (i % 2 ? brick : acme).server.url();
        computer.clock.ms = time.ms.load();
        computer.start();
    }

    std::mt19937 chance(1);
    for (int half_day = 0; half_day < 180; ++half_day) {
        int64_t const now = time.ms / SECOND_MS;
        if (half_day % 40 == 39)
            acme.decide(now, false);
        if (half_day == 60 || half_day == 90)
            brick.decide(now, half_day == 60);
        if (half_day == 100)
            acme.server.order({.command_id = "leave",
                .tenant_id = "acme",
                .target_device_id = storage::get_or_create_device_id(*computers[3]->storage).value(),
                .issued_at_unix = now});

        for (auto const& each : computers) {
            Computer& computer = *each;
            bool const is_set_back = half_day > 0 && chance() % 15 == 0;
            computer.clock.ms = time.ms - (is_set_back ? 2 * DAY_MS : 0);
            bool const is_away = half_day > 110 && half_day < 140 && &computer == computers[5].get();
            computer.way->mood = half_day == 0 ? Mood::Right
                : computer.is_erased           ? Mood::Refusing
                : is_away                      ? Mood::Gone
                          : std::array {Mood::Right, Mood::Right, Mood::Right, Mood::Gone, Mood::Wrong, Mood::Repeating,
                              Mood::AnothersPlace}[chance() % 7];
            if (chance() % 10 == 0)
                computer.start();
            SCOPED_TRACE(testing::Message()
                << computer.own_vault.text() << ", half-day " << half_day << ", mood " << int(computer.way->mood));
            computer.ask(time.ms);
            if (&computer == computers[3].get() && half_day >= 100 && computer.way->mood == Mood::Right)
                computer.is_erased = true;

            if (is_set_back || time.ms - computer.last_word > DAY_MS) // until it hears from its organisation again
                computer.may_read = false;
            bool const is_open = computer.may_read && !computer.is_erased;
            bool const was_added = computer.add_note(computer.own_vault, "work");
            ASSERT_EQ(was_added, is_open);
            computer.organisation_notes += was_added;
            if (is_open) {
                ASSERT_EQ(computer.notes(computer.own_vault).value(), computer.organisation_notes);
            }
            ASSERT_TRUE(computer.add_note(VaultId::personal(), OWN_NOTE));
            ASSERT_EQ(computer.notes(VaultId::personal()).value(), ++computer.own_notes);
            if (!computer.is_erased) {
                ASSERT_EQ(enterprise_policy_sync_status(*computer.storage)->policy_epoch, computer.epoch);
            }
        }
        time.ms += HALF_A_DAY;
    }
    EXPECT_TRUE(computers[3]->is_erased);
    EXPECT_FALSE(std::filesystem::exists(computers[3]->folder / "vaults/org_acme.db"));
    ASSERT_EQ(acme.server.receipts().size(), 1u);
    EXPECT_EQ(acme.server.receipts()[0].command_id, "leave");
    EXPECT_TRUE(brick.server.receipts().empty());
}
