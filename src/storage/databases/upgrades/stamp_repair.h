#pragma once

#include "base/result.h"

#include <cstdint>
#include <map>
#include <string>
#include <utility>

namespace vembra::storage {

class Connection;
class Storage;

namespace sync {

// Gives rows of one moment and device stamps that differ, whatever tables and vaults they lie in.
using RepairCounters = std::map<std::pair<uint64_t, std::string>, uint16_t>;

// Earlier versions stamped rows with dates, with fragments or with nothing. Such rows get a clock stamp of the time
// that they tell, so that they sort among the others. Gives their number. With `every_row` it also looks for what the
// indexes don't show.
Result<uint64_t> repair_legacy_hlc_stamps(Connection&, RepairCounters&, int64_t now_ms, bool every_row);

Result<void> repair_stamps_of_earlier_versions(Storage&);

} // namespace sync
} // namespace vembra::storage
