#pragma once

#include "base/result.h"

#include <string>

namespace vembra::platform {
class SecretProtector;
}

namespace vembra::storage {

class Connection;

inline constexpr int SCHEMA_VERSION = 12;
extern char const* const SCHEMA_SCRIPT; // creates what is missing of every table, index and trigger

// Sets up the writing connection of a database file and brings the file up to the current schema, with the rows that
// every file holds. Gives the journal mode in use, "wal" for a file.
Result<std::string> apply_schema_and_migrations(Connection& writer, platform::SecretProtector&);
Result<void> apply_reader_pragmas(Connection& reader);

} // namespace vembra::storage
