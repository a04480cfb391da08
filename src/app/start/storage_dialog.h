#pragma once

#include "base/result.h"

#include <filesystem>
#include <optional>
#include <string>
#include <variant>

namespace vembra::app {

struct TryAgain { };
struct Quit { };
struct StartEmpty { }; // what can't be read is set aside
struct UseFolder {
    std::filesystem::path folder;
};
using StorageAnswer = std::variant<TryAgain, UseFolder, StartEmpty, Quit>;

// The memory can't be opened: the user decides. Only before the program's own windows are there.
StorageAnswer ask_about_storage(std::filesystem::path const& database, Error const& reason);

} // namespace vembra::app
