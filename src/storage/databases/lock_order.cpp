#include "storage/databases/lock_order.h"

#ifdef VEMBRA_CHECK_LOCK_ORDER

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <vector>

namespace vembra::storage {

namespace {
struct Held {
    void const* lock;
    void const* database;
    LockRank rank;
};
thread_local std::vector<Held> s_held; // in the order in which they were taken
} // namespace

void note_lock(void const* lock, void const* database, LockRank rank)
{
    bool const is_held = std::ranges::any_of(s_held, [&](Held const& held) { return held.lock == lock; });
    bool const is_in_order = std::ranges::all_of(s_held, [&](Held const& held) {
        return held.rank < rank && (held.rank < LockRank::VaultWriter || held.database == database);
    });
    if (!is_held && !is_in_order) {
        std::fputs(
            "A database is locked out of order: see the end of Storage's comment on read() and write().\n", stderr);
        std::abort();
    }
    s_held.push_back({lock, database, rank});
}

void note_unlock(void const* lock)
{
    auto const last = std::ranges::find(s_held.rbegin(), s_held.rend(), lock, &Held::lock);
    s_held.erase(std::prev(last.base()));
}

} // namespace vembra::storage

#endif
