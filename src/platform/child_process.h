#pragma once

#include "base/result.h"
#include "platform/open_file.h"

#include <chrono>
#include <filesystem>
#include <stop_token>
#include <string>
#include <vector>

namespace vembra::platform {

// Bytes that other programs can read, kept in memory only. One input may serve several of them, one after the other or
// at the same time if they open it as the file "/dev/stdin".
class ChildInput {
public:
    static Result<ChildInput> from(ByteView);
    int file() const { return m_file.get(); }

private:
    explicit ChildInput(OpenFile file)
        : m_file(std::move(file))
    {
    }
    OpenFile m_file;
};

// Another program and how much it may take. No shell reads the arguments.
struct ChildCommand {
    std::vector<std::string> arguments; // the first is the program, looked up in PATH
    ChildInput const* input = nullptr; // its standard input; none is empty
    std::chrono::milliseconds time_limit = std::chrono::seconds(30);
    size_t output_limit = 64 * 1024 * 1024; // of standard output
    size_t memory_limit = 0; // in bytes; 0 is none
    bool in_background = false; // gives way to what the user does
    std::filesystem::path folder; // where it runs; empty is here
    std::vector<std::string> environment; // "NAME=value", on top of this program's own; "NAME" takes one away
};

struct ChildResult {
    int exit_code = 0; // 128 and the signal's number when a signal ended it
    std::string output;
    std::string errors; // the first of what it wrote to standard error
};

// Waits for the program. It and all that it started have ended when this returns, whatever happened.
// ErrorCode::NotFound when there is no such program, TooLarge or Cancelled when it was ended for that; a limit on time
// gives Failed.
Result<ChildResult> run_child(ChildCommand const&, std::stop_token = {});

} // namespace vembra::platform
