#pragma once

#include "base/hex.h"
#include "ingestor/extraction.h"

namespace vembra::ingestor::extractors::crm_comms {

// The cards of an address book, then the events, tasks and notes of a calendar; a file may hold both.
Sections extract_vcard_ical(ByteView);

} // namespace vembra::ingestor::extractors::crm_comms
