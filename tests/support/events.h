#pragma once

#include "commands/registry.h"

namespace vembra::test {

// For whoever runs commands and wants only their answers.
struct NoEvents : commands::EventSink {
    void emit(std::string_view, std::string_view) override { }
    void send(uint32_t, std::string_view) override { }
};

} // namespace vembra::test
