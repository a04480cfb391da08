#pragma once

#include <atomic>
#include <cstddef>
#include <thread>
#include <vector>

namespace vembra::test {

// Calls `work` with each number below `count`, on as many threads as there are processors.
void in_parallel(size_t count, auto const& work)
{
    std::atomic<size_t> next = 0;
    std::vector<std::jthread> workers(std::thread::hardware_concurrency());
    for (std::jthread& worker : workers) {
        worker = std::jthread([&] {
            for (size_t i; (i = next++) < count;)
                work(i);
        });
    }
}

} // namespace vembra::test
