#pragma once

#include "storage/storage.h"
#include "support/temporary_home.h"

namespace vembra::test {

// A fresh, real, encrypted store in a home of its own:
//
//     test::TemporaryStorage storage;
//     ASSERT_TRUE(storage->write(vault, [&](Connection& db) { ... }));
class TemporaryStorage {
public:
    explicit TemporaryStorage(storage::StorageOptions options = {})
        : m_options(std::move(options))
    {
        m_options.database = home() / "data" / "vembra_workstream.db";
        open();
    }

    storage::Storage& operator*() const { return *m_storage; }
    storage::Storage* operator->() const { return m_storage.get(); }
    std::shared_ptr<storage::Storage> const& shared() const { return m_storage; }

    std::filesystem::path const& home() const { return m_home.path(); }
    std::filesystem::path const& database_path() const { return m_options.database; }

    // As after a restart of the program; what shared() gave before must be gone.
    void reopen()
    {
        close();
        open();
    }
    void close() { m_storage.reset(); }

private:
    void open() { m_storage = storage::Storage::open(m_options).value(); }

    TemporaryHome m_home;
    storage::StorageOptions m_options;
    std::shared_ptr<storage::Storage> m_storage;
};

} // namespace vembra::test
