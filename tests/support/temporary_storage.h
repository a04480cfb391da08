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
    TemporaryStorage() { open(); }

    storage::Storage& operator*() const { return *m_storage; }
    storage::Storage* operator->() const { return m_storage.get(); }
    std::shared_ptr<storage::Storage> const& shared() const { return m_storage; }

    std::filesystem::path const& home() const { return m_home.path(); }
    std::filesystem::path database_path() const { return home() / "data" / "vembra_workstream.db"; }

    // As after a restart of the program; what shared() gave before must be gone.
    void reopen()
    {
        m_storage.reset();
        open();
    }

private:
    void open() { m_storage = storage::Storage::open({.database = database_path()}).value(); }

    TemporaryHome m_home;
    std::shared_ptr<storage::Storage> m_storage;
};

} // namespace vembra::test
