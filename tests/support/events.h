#pragma once

#include "base/events.h"

namespace vembra::test {

// For whoever runs commands and wants only their answers.
struct NoEvents : EventSink {
    void emit(std::string_view, std::string_view) override { }
    bool send(uint32_t, std::string_view) override { return true; }
};

} // namespace vembra::test
