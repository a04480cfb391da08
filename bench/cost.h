#pragma once

#include <ctime>
#include <fstream>
#include <string>

// What this program has cost the machine so far.
namespace vembra::bench {

inline double processor_ms()
{
    timespec time {};
    clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &time);
    return double(time.tv_sec) * 1e3 + double(time.tv_nsec) / 1e6;
}

inline std::string memory_of_this_program()
{
    std::ifstream status("/proc/self/status");
    for (std::string line; std::getline(status, line);) {
        if (line.starts_with("RssAnon:"))
            return line.substr(line.find_first_of("0123456789"));
    }
    return "unknown";
}

} // namespace vembra::bench
