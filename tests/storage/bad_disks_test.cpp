#include "storage/databases/vault_files.h"
#include "storage/storage.h"
#include "support/temporary_storage.h"

#include <fstream>
#include <future>
#include <gtest/gtest.h>
#include <sys/mount.h>
#include <thread>

using namespace vembra;
using namespace vembra::storage;

namespace fs = std::filesystem;

static Result<int64_t> add_project(Storage& storage, std::string const& name)
{
    return storage.write({},
        [&](Connection& db) { return db.run("INSERT INTO projects (id, name, created_at) VALUES (?1, ?1, 1)", name); });
}

static Result<int64_t> length_of_names(Storage& storage, std::string_view condition)
{
    return storage.read({}, [&](Connection& db) {
        return db.one<int64_t>("SELECT total(length(name)) FROM projects WHERE " + std::string(condition));
    });
}

static fs::path personal_database(fs::path const& system)
{
    return vaults_folder(system) / "personal.db";
}

TEST(BadDisk, a_damaged_page_costs_only_what_lay_there)
{
    test::TemporaryStorage storage;
    ASSERT_TRUE(add_project(*storage, "a"));
    ASSERT_TRUE(storage->write({},
        [](Connection& db) { return db.execute("CREATE TABLE large AS SELECT hex(zeroblob(4000000)) AS content"); }));
    storage.close();
    fs::path const database = personal_database(storage.database_path());
    std::fstream file(database, std::ios::in | std::ios::out | std::ios::binary);
    file.seekp(std::streamoff(fs::file_size(database) / 2)) << "damage";
    file.close();
    storage.reopen();
    for (int i = 0; i < 2; ++i) {
        EXPECT_FALSE(
            storage->read({}, [](Connection& db) { return db.one<std::string>("SELECT content FROM large"); }));
        EXPECT_EQ(length_of_names(*storage, "id = 'a'").value(), 1);
        EXPECT_FALSE(
            storage->write({}, [](Connection& db) { return db.run("UPDATE large SET content = content || 'c'"); }));
        EXPECT_TRUE(add_project(*storage, "after " + std::to_string(i)));
    }
}

TEST(BadDisk, a_lost_vault_is_not_replaced_by_an_empty_one)
{
    test::TemporaryStorage storage;
    ASSERT_TRUE(add_project(*storage, "a"));
    storage.close();
    fs::path const database = personal_database(storage.database_path());
    fs::path const elsewhere = storage.home() / "elsewhere.db";
    fs::rename(database, elsewhere);
    EXPECT_EQ(Storage::open({.database = storage.database_path()}).error().code, ErrorCode::Unreadable);
    std::ofstream(database).close();
    EXPECT_EQ(Storage::open({.database = storage.database_path()}).error().code, ErrorCode::Unreadable);
    fs::rename(elsewhere, database);
    storage.reopen();
    EXPECT_EQ(length_of_names(*storage, "TRUE").value(), 1);
}

// As when somebody restores only some of the files.
TEST(BadDisk, half_a_data_folder_tells_what_is_missing)
{
    test::TemporaryStorage storage;
    ASSERT_TRUE(add_project(*storage, "a"));
    storage.close();
    fs::path const system = storage.database_path();
    for (fs::path const& missing : {system, vaults_folder(system)}) {
        fs::path const elsewhere = storage.home() / "elsewhere";
        fs::rename(missing, elsewhere);
        auto const opened = Storage::open({.database = system});
        ASSERT_FALSE(opened);
        EXPECT_NE(opened.error().message.find(missing.string()), std::string::npos) << opened.error().message;
        fs::remove_all(missing);
        fs::rename(elsewhere, missing);
    }
    storage.reopen();
    EXPECT_EQ(length_of_names(*storage, "TRUE").value(), 1);
}

TEST(BadDisk, a_write_waits_until_another_program_has_stored_something_large)
{
    test::TemporaryHome home;
    std::string const path = home.path() / "a.db";
    auto const other = Connection::open(path).value();
    auto const own = Connection::open(path).value();
    own->set_busy_timeout(1);
    auto large = std::make_optional(other->transaction().value());
    std::jthread const storing([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        large.reset();
    });
    EXPECT_TRUE(own->transaction());
}

TEST(BadDisk, a_start_does_not_wait_for_another_programs_write)
{
    test::TemporaryStorage storage;
    ASSERT_TRUE(add_project(*storage, "a"));
    storage.reopen();
    std::future<Result<int64_t>> read;
    ASSERT_TRUE(storage->write_system([&](Connection&) {
        return storage->write({}, [&](Connection&) -> Result<void> {
            read = std::async(std::launch::async,
                [&] { return length_of_names(*Storage::open({.database = storage.database_path()}).value(), "TRUE"); });
            EXPECT_EQ(read.wait_for(std::chrono::seconds(4)), std::future_status::ready);
            return {};
        });
    }));
    EXPECT_EQ(read.get().value(), 1);
}

namespace {
// A small disk of its own, where the system lets the tests make one.
struct SmallDisk {
    SmallDisk() { fs::create_directory(path), is_there = ::mount("tmpfs", path.c_str(), "tmpfs", 0, "size=8m") == 0; }
    ~SmallDisk() { ::umount2(path.c_str(), MNT_DETACH); }
    void fill() const
    {
        std::ofstream file(path / "filling", std::ios::binary);
        while (file << std::string(4096, '.') << std::flush) { }
    }
    void protect() const { ::mount(nullptr, path.c_str(), nullptr, MS_REMOUNT | MS_RDONLY, nullptr); }

    test::TemporaryHome home;
    fs::path const path = home.path() / "disk";
    bool is_there = false;
};
} // namespace

TEST(BadDisk, a_store_without_space_is_read_and_written_again_when_there_is_some)
{
    SmallDisk const disk;
    if (!disk.is_there)
        GTEST_SKIP() << "Making a small disk isn't allowed here.";
    StorageOptions const options {.database = disk.path / "vembra_workstream.db"};
    ASSERT_TRUE(add_project(*Storage::open(options).value(), "a"));
    disk.fill();
    {
        auto const storage = Storage::open(options);
        ASSERT_TRUE(storage) << storage.error().message;
        EXPECT_EQ(length_of_names(**storage, "TRUE").value(), 1);
        EXPECT_EQ(add_project(**storage, "b").error().code, ErrorCode::ReadOnly);
        fs::remove(disk.path / "filling");
        EXPECT_TRUE(add_project(**storage, "b"));
        EXPECT_EQ(length_of_names(**storage, "TRUE").value(), 2);
    }
    disk.protect();
    auto const storage = Storage::open(options);
    ASSERT_TRUE(storage) << storage.error().message;
    EXPECT_EQ(length_of_names(**storage, "TRUE").value(), 2);
    EXPECT_FALSE(add_project(**storage, "c"));
}
