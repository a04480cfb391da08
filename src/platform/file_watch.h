#pragma once

#include "platform/open_file.h"

#include <filesystem>
#include <functional>
#include <thread>

namespace vembra::platform {

// Calls `changed` at once, and on a thread of its own whenever a file of that name is made, replaced or removed, or
// gets other permissions, within half a second where the system can't tell. Writing into it may go untold.
class FileWatch {
public:
    FileWatch(std::filesystem::path const& file, std::function<void()> changed);
    ~FileWatch();
    FileWatch(FileWatch const&) = delete;
    FileWatch& operator=(FileWatch const&) = delete;

private:
    OpenFile m_events;
    OpenFile m_end; // written to when the thread shall end
    std::jthread m_thread; // ends first
};

} // namespace vembra::platform
