#pragma once

#include "base/result.h"

#include <functional>
#include <string>
#include <vector>

namespace vembra::storage {

class Connection;
class Storage;

// Work on what is stored that is due at every start, on files of any age. What a step did stays when it fails: the log
// says so, and the start goes on with the next.
struct UpkeepStep {
    std::string failure; // the log's text, before the cause
    std::function<Result<void>(Storage&)> run;
};

// Some steps look through a file once. Whoever writes rows of an earlier version into it has it looked through again.
Result<void> repeat_upkeep_of_earlier_rows(Connection&);

std::vector<UpkeepStep> startup_upkeep(); // in the order in which they run

} // namespace vembra::storage
