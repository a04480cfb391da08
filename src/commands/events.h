#pragma once

#include "records/record.h"

namespace vembra::commands {

// Everything that the program tells its page, by the event's name, and the messages that commands send over channels:
// in TypeScript, for the page. Records that they name join `met`.
std::string event_script_types(std::vector<records::RecordTable const*>& met);

} // namespace vembra::commands
