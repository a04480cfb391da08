#pragma once

namespace vembra::storage {

// Databases are locked in the order of this list, and a thread holds one vault at a time. Threads that keep to it never
// wait for each other for ever.
enum class LockRank : int { SystemWriter, SystemReader, VaultWriter, VaultReader };

#ifdef VEMBRA_CHECK_LOCK_ORDER
// Ends the program when its thread breaks the order.
void note_lock(void const* lock, void const* database, LockRank);
void note_unlock(void const* lock);
#else
inline void note_lock(void const*, void const*, LockRank) { }
inline void note_unlock(void const*) { }
#endif

} // namespace vembra::storage
