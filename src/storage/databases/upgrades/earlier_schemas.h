#pragma once

#include "base/result.h"

#include <optional>

namespace vembra::storage {

class Connection;

// Columns that came later are looked for whatever version a file names: programs that knew fewer have named the same.
bool lacks_later_columns(Connection&);
Result<void> add_later_columns(Connection&);

// Files of earlier versions are brought into the present shape in the transaction that runs the schema script, with
// foreign keys off.
class EarlierSchema {
public:
    static Result<std::optional<EarlierSchema>> of(Connection&); // nothing for a new or a current file

    Result<void> before_script(Connection&) const; // changes the tables that the script finds
    Result<void> after_script(Connection&) const; // fills those that it has made

private:
    int m_version = 0; // 0 when the file doesn't tell
};

} // namespace vembra::storage
