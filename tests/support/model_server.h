#pragma once

#include "llm/local/model_files.h"
#include "llm/local/runner.h"
#include "places.h"
#include "support/program.h"

#include <filesystem>
#include <fmt/format.h>
#include <optional>
#include <string>

namespace vembra::test {

// Installs a real llama-server and a tiny model where the program keeps its own, and gives the model's name. Nothing
// when this machine has none, which a test should say and skip.
inline std::optional<std::string> install_model_server(platform::SecretProtector& protector)
{
    std::string const said = output_of(fmt::format("HOME=$(getent passwd \"$(id -u)\" | cut -d: -f6) python3 "
                                                   "{}/tests/support/model_server.py",
        VEMBRA_SOURCE_DIR));
    if (!said.ends_with("\nexit 0"))
        return std::nullopt;
    std::filesystem::path const folder = said.substr(0, said.find('\n'));
    // What is installed stands alone; this one leads to the real one. Several threads would wait for each other on a
    // machine that runs other tests.
    std::filesystem::path const archive = llm::runner_dir() / "release.tar.gz";
    output_of(fmt::format("cd {} && printf '#!/bin/sh\\nexec {}/server/llama-server \"$@\" --threads 1 --threads-batch "
                          "1\\n' > llama-server && tar -czf {} "
                          "llama-server && rm llama-server",
        llm::runner_dir().string(), folder.string(), archive.string()));
    if (auto const installed = llm::install_runner(protector, archive, llm::runner_dir()); !installed)
        throw std::runtime_error(installed.error().message);
    std::filesystem::copy_file(folder / "tiny.gguf", llm::models_dir() / "tiny.gguf");
    return "tiny.gguf";
}

} // namespace vembra::test
