#pragma once

#include <csignal>
#include <string>
#include <sys/syscall.h>
#include <unistd.h>

// A program that includes this is killed half-way through its `last_change`-th change to the disk. Its functions stand
// in for the C library's own, in the calls of the database engine too; so only one source of a program may include it.
namespace vembra::test {

inline std::string changes; // w: written, s: synced, t: cut, r: renamed, u: removed
inline size_t last_change = 0;

inline bool dies_at(char change)
{
    changes += change;
    return changes.size() == last_change;
}

inline int die()
{
    return ::kill(::getpid(), SIGKILL);
}

} // namespace vembra::test

extern "C" {
ssize_t pwrite(int file, void const* bytes, size_t size, off_t at)
{
    if (vembra::test::dies_at('w'))
        return ::syscall(SYS_pwrite64, file, bytes, size / 2, at), vembra::test::die();
    return ::syscall(SYS_pwrite64, file, bytes, size, at);
}
ssize_t write(int file, void const* bytes, size_t size)
{
    if (vembra::test::dies_at('w'))
        return ::syscall(SYS_write, file, bytes, size / 2), vembra::test::die();
    return ::syscall(SYS_write, file, bytes, size);
}
int ftruncate(int file, off_t size)
{
    return vembra::test::dies_at('t') ? vembra::test::die() : int(::syscall(SYS_ftruncate, file, size));
}
int fsync(int) // what the system has, it keeps when a program dies
{
    return vembra::test::dies_at('s') ? vembra::test::die() : 0;
}
int rename(char const* from, char const* to)
{
    return vembra::test::dies_at('r') ? vembra::test::die() : int(::syscall(SYS_rename, from, to));
}
int remove(char const* path) // files only, in a program that is killed
{
    return vembra::test::dies_at('u') ? vembra::test::die() : int(::syscall(SYS_unlink, path));
}
int unlink(char const* path)
{
    return vembra::test::dies_at('u') ? vembra::test::die() : int(::syscall(SYS_unlink, path));
}
}
