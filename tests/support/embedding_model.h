#pragma once

#include "places.h"
#include "support/program.h"

#include <filesystem>
#include <fmt/format.h>
#include <string>
#include <string_view>

namespace vembra::test {

// A real model of a few hundred bytes in the folder where the engine looks for the one it prefers: texts are near each
// other when they share some of these words.
inline void make_tiny_model(
    std::filesystem::path const& models_folder, std::string_view words, std::string_view name = "All-MiniLM-L6-v2")
{
    std::string const said = output_of(fmt::format("python3 {}/tests/support/embedding_model.py tiny '{}' {}",
        VEMBRA_SOURCE_DIR, (models_folder / name).string(), words));
    if (said != "exit 0")
        throw std::runtime_error(said);
}

// A test model that reads a question with a passage, in the folder of the one that is preferred: a passage answers when
// it holds one of these words.
inline void make_cross_encoder(std::filesystem::path const& models_folder, std::string_view words)
{
    std::string const said = output_of(fmt::format("python3 {}/tests/support/embedding_model.py cross '{}' {}",
        VEMBRA_SOURCE_DIR, (models_folder / "ms-marco-MiniLM-L-6-v2").string(), words));
    if (said != "exit 0")
        throw std::runtime_error(said);
}

// The folder with a small model that knows what English words mean. The first call of all makes it, which takes a
// while.
inline std::filesystem::path trial_models()
{
    std::string const said =
        output_of(fmt::format("python3 {}/tests/support/embedding_model.py trial", VEMBRA_SOURCE_DIR));
    if (!said.ends_with("\nexit 0"))
        throw std::runtime_error(said);
    return said.substr(0, said.find('\n'));
}

} // namespace vembra::test
