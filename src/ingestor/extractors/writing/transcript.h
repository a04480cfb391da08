#pragma once

#include "base/hex.h"
#include "ingestor/extraction.h"

namespace vembra::ingestor::extractors::crm_comms {

// What was said in a meeting or film, with times and speakers: captions (WebVTT, SRT) or what recording services export
// as JSON.
Sections read_transcript(ByteView);

} // namespace vembra::ingestor::extractors::crm_comms
