#include "platform/hardware_keychain.h"

#include "platform/files.h"
#include "support/temporary_home.h"

#include <gtest/gtest.h>
#include <map>
#include <mutex>
#include <thread>

using namespace vembra;
using namespace vembra::platform;

// What the desktop's key ring holds, and whether it answers.
struct KeyRing {
    std::mutex mutex;
    bool reachable = true;
    std::map<std::string, SecretBytes, std::less<>> secrets;
};

class FakeLocker : public CredentialLocker {
public:
    explicit FakeLocker(KeyRing& ring)
        : m_ring(ring)
    {
    }
    Result<std::optional<SecretBytes>> find(std::string_view name) override
    {
        std::scoped_lock const lock(m_ring.mutex);
        if (!m_ring.reachable)
            return fail(ErrorCode::Locked, "no bus");
        auto const found = m_ring.secrets.find(name);
        return found == m_ring.secrets.end() ? std::nullopt : std::optional(found->second.copy());
    }
    Result<void> store(std::string_view name, ByteView secret) override
    {
        std::scoped_lock const lock(m_ring.mutex);
        if (!m_ring.reachable)
            return fail(ErrorCode::Locked, "no bus");
        m_ring.secrets.insert_or_assign(std::string(name), SecretBytes(secret));
        return {};
    }

private:
    KeyRing& m_ring;
};

class HardwareKeychainTest : public testing::Test {
protected:
    HardwareKeychain start() { return HardwareKeychain(folder, std::make_unique<FakeLocker>(ring)); }
    std::string opened(Bytes const& blob)
    {
        auto const secret = start().unprotect(blob);
        return secret ? std::string(text_of(secret->view())) : "error " + std::to_string(int(secret.error().code));
    }
    static std::string error(ErrorCode code) { return "error " + std::to_string(int(code)); }

    test::TemporaryHome home;
    std::filesystem::path folder = home.path() / "secrets";
    KeyRing ring;
};

TEST_F(HardwareKeychainTest, programs_that_start_together_end_with_one_set_of_secrets)
{
    for (bool const reachable : {true, false}) {
        ring.reachable = reachable;
        for (int round = 0; round < 20; ++round) {
            std::filesystem::remove_all(folder);
            ring.secrets.clear();
            std::vector<Bytes> blobs(4);
            {
                std::vector<std::jthread> programs;
                for (Bytes& blob : blobs)
                    programs.emplace_back([&] { blob = start().protect(bytes_of("key")).value(); });
            }
            for (Bytes const& blob : blobs)
                ASSERT_EQ(opened(blob), "key");
        }
    }
}

TEST_F(HardwareKeychainTest, without_the_key_ring_that_holds_the_secrets_it_is_locked)
{
    Bytes const blob = start().protect(bytes_of("key")).value();
    ring.reachable = false;
    EXPECT_EQ(opened(blob), error(ErrorCode::Locked));
    EXPECT_EQ(start().protect(bytes_of("other")).error().code, ErrorCode::Locked);
    ring.reachable = true;
    EXPECT_EQ(opened(blob), "key");
    ring.secrets.clear();
    EXPECT_EQ(start().protect(bytes_of("other")).error().code, ErrorCode::Unreadable);
}

TEST_F(HardwareKeychainTest, secrets_in_files_stay_there_when_a_key_ring_appears)
{
    ring.reachable = false;
    Bytes const blob = start().protect(bytes_of("key")).value();
    for (auto const& entry : std::filesystem::directory_iterator(folder))
        EXPECT_EQ(entry.status().permissions(), std::filesystem::perms(0600)) << entry.path();
    ring.reachable = true;
    EXPECT_EQ(opened(blob), "key");
    EXPECT_TRUE(ring.secrets.empty());
}

// A backup may leave out a file of five bytes.
TEST_F(HardwareKeychainTest, secrets_are_found_without_the_note_of_where_they_are)
{
    for (bool const reachable : {true, false}) {
        ring.reachable = reachable;
        std::filesystem::remove_all(folder);
        Bytes const blob = start().protect(bytes_of("key")).value();
        ASSERT_TRUE(replace_file(folder / "vembra_workstream.db.key", blob));
        std::filesystem::remove(folder / ".secrets_home");
        EXPECT_EQ(opened(blob), "key") << reachable;
        EXPECT_EQ(start().unprotect(start().protect(bytes_of("more")).value()).value(), SecretBytes(bytes_of("more")));
    }
}

TEST_F(HardwareKeychainTest, lost_secrets_are_never_replaced_while_something_depends_on_them)
{
    ring.reachable = false;
    Bytes const blob = start().protect(bytes_of("key")).value();
    ASSERT_TRUE(replace_file(folder / "vembra_workstream.db.key", blob));
    std::filesystem::remove(folder / ".install_entropy");
    EXPECT_EQ(start().protect(bytes_of("other")).error().code, ErrorCode::Unreadable);
    std::filesystem::remove(folder / ".secrets_home");
    std::filesystem::remove(folder / ".master_key");
    EXPECT_EQ(start().protect(bytes_of("other")).error().code, ErrorCode::Unreadable);
    EXPECT_FALSE(std::filesystem::exists(folder / ".master_key"));
}
