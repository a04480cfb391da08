#pragma once

#include "base/result.h"

#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace vembra::platform {

// Another program that serves this one. It ends with this object, and with this program, however that ends.
class BackgroundProcess {
public:
    // What others mustn't read is given as a variable, "NAME=value": arguments can be seen by all users of the machine.
    static Result<BackgroundProcess> start(std::filesystem::path const& program, std::vector<std::string> arguments,
        std::vector<std::string> variables = {});
    BackgroundProcess(BackgroundProcess&&) noexcept;
    BackgroundProcess& operator=(BackgroundProcess&&) noexcept;
    ~BackgroundProcess();

    int id() const;
    std::optional<std::string> ended() const; // how: "exit status: 1", "signal: 9"; nothing while it runs

private:
    struct State;
    explicit BackgroundProcess(std::unique_ptr<State>);
    std::unique_ptr<State> m_state;
};

} // namespace vembra::platform
