#pragma once

#include "base/result.h"

#include <functional>
#include <string>
#include <vector>

namespace vembra::storage {

class Storage;

// Work on what is stored that is due at every start, on files of any age. What a step did stays when it fails: the log
// says so, and the start goes on with the next.
struct UpkeepStep {
    std::string failure; // the log's text, before the cause
    std::function<Result<void>(Storage&)> run;
};

std::vector<UpkeepStep> startup_upkeep(); // in the order in which they run

} // namespace vembra::storage
