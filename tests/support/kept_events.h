#pragma once

#include "base/events.h"

#include <mutex>
#include <nlohmann/json.hpp>
#include <string>
#include <vector>

namespace vembra::test {

// Whoever runs commands and looks afterwards at what they told.
struct KeptEvents : EventSink {
    void emit(std::string_view event, std::string_view json) override
    {
        std::lock_guard const lock(mutex);
        emitted.emplace_back(event, nlohmann::json::parse(json));
    }
    bool send(uint32_t, std::string_view json) override
    {
        std::lock_guard const lock(mutex);
        sent.push_back(nlohmann::json::parse(json));
        return true;
    }

    std::mutex mutex;
    std::vector<std::pair<std::string, nlohmann::json>> emitted;
    std::vector<nlohmann::json> sent;
};

} // namespace vembra::test
