#pragma once

#include "base/result.h"

#include <optional>
#include <string>
#include <string_view>

namespace vembra::storage {

class Connection;
class Storage;

// Settings of the whole installation, by name. A value is JSON or plain text, as the owner of the name chooses; secrets
// are sealed by their owners before they come here.
Result<std::optional<std::string>> get_setting(Storage&, std::string_view key);
Result<void> set_setting(Storage&, std::string_view key, std::string_view value);

// The same inside a read or write of the system database that is under way.
Result<std::optional<std::string>> get_setting(Connection& system, std::string_view key);
Result<void> set_setting(Connection& system, std::string_view key, std::string_view value);

} // namespace vembra::storage
