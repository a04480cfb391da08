#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <variant>

namespace vembra::app {

struct TryAgain { };
struct Quit { };
struct UseFolder {
    std::filesystem::path folder;
};
using StorageAnswer = std::variant<TryAgain, UseFolder, Quit>;

// The memory can't be opened: the user decides. Only before the program's own windows are there.
StorageAnswer ask_about_storage(std::filesystem::path const& database, std::string const& reason);

} // namespace vembra::app
