#pragma once

#include "base/result.h"

#include <string>
#include <string_view>

namespace vembra::platform {
class SecretProtector;
}

namespace vembra::storage {

class Connection;

inline constexpr int SCHEMA_VERSION = 12;
extern char const* const SCHEMA_SCRIPT; // creates what is missing of every table, index and trigger

// Brings a database file up to the current schema, with the rows that every file holds. Gives the journal mode in use,
// "wal" for a file.
Result<std::string> apply_schema_and_migrations(Connection& writer, platform::SecretProtector&);
Result<void> apply_connection_settings(Connection&);

// Does nothing when the table doesn't exist: the script will create it with the column.
Result<void> add_column_if_missing(
    Connection&, std::string_view table, std::string_view column, std::string_view declaration);

} // namespace vembra::storage
